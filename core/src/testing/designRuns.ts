import { EngineClient } from "../protocol/client.ts";
import { EngineError, refusalFrom } from "../protocol/engine.ts";
import type { DesignValueMap, EngineState, MessageEngine } from "../protocol/messages.ts";
import type { Reason, Refusal } from "../protocol/refusal.ts";

/** An engine that has loaded a design, for tests to step. */
export class DesignRun<Report = object> {
  readonly client: EngineClient;
  /** From the engine's last reply. */
  values: DesignValueMap;
  report: Report;

  constructor(
    engine: MessageEngine,
    design: object,
    integrator: string,
    fixedTimestep = 0.01,
    precision = "float64",
  ) {
    this.client = new EngineClient(engine);
    const payload = { design, determinism: { integrator, fixedTimestep, precision } };
    const ready = this.client.call<Required<EngineState>>("init", payload, "ready");
    this.values = ready.values;
    this.report = ready.design as Report;
  }

  step(ticks = 1): this {
    for (let left = ticks; left > 0; left -= 1000) {
      const payload = { ticks: Math.min(left, 1000) };
      const state = this.client.call<Required<EngineState>>("step", payload, "state");
      this.values = state.values;
      this.report = state.design as Report;
    }
    return this;
  }
}

/** Returns the `EngineError` that a check throws as "code | message | path", or an empty text. */
export function refusalOf(check: () => void): string {
  try {
    check();
  } catch (thrown) {
    if (!(thrown instanceof EngineError)) throw thrown;
    return [thrown.code, thrown.message, thrown.path].join(" | ");
  }
  return "";
}

/** The reason that a refusing check or run gives to pages. */
export function reasonOf(action: () => void): Reason | undefined {
  try {
    action();
  } catch (thrown) {
    return refusalFrom(thrown).why;
  }
  return undefined;
}

export const messagesOf = (refusals: readonly Refusal[]): string[] =>
  refusals.map(({ message }) => message);

/** Numbers within [0, 1) that are the same in every run. */
export function seededRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 48271) % 2147483647;
    return state / 2147483647;
  };
}
