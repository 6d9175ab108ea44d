import type { DesignDocument } from "../../../core/src/designs/kinds.ts";
import type { LessonPack } from "../../../core/src/lesson/pack.ts";
import { plainMessage, VornError } from "../../../core/src/protocol/error.ts";
import type { EngineRegistry } from "../../../core/src/protocol/registry.ts";
import { type DesignRunResult, withDesign } from "../../../core/src/run/designRuns.ts";
import { RunSession } from "../../../core/src/run/session.ts";

/**
 * A run of a whole design that nobody watches. It can be done in pieces, so that a long one leaves
 * the page time to draw and to answer.
 */
export class DesignAnalysis {
  readonly design: DesignDocument;
  /** Set when the run has ended. */
  result: DesignRunResult | undefined;
  private readonly session: RunSession;

  constructor(pack: LessonPack, registry: EngineRegistry, design: DesignDocument) {
    this.design = design;
    this.session = new RunSession(
      withDesign(pack, design),
      registry,
      {},
      { validateTraffic: false },
    );
  }

  /** Computes for the given milliseconds, at least one step. Returns whether the run has ended. */
  work(ms: number): boolean {
    const { session } = this;
    const end = performance.now() + ms;
    try {
      if (!this.result && session.state === "idle") session.start();
      while (!this.result) {
        session.step();
        if (session.state === "stopped") this.result = resultOf(session);
        else if (performance.now() >= end) return false;
      }
    } catch (refusal) {
      if (!(refusal instanceof VornError)) throw refusal;
      const { code, why } = refusal;
      const error = { code, message: plainMessage(refusal), why };
      this.result = { values: null, state: null, error, ticks: 0 };
    }
    return true;
  }

  /** Computes the rest of the run at once and returns its result. */
  finish(): DesignRunResult {
    this.work(Number.POSITIVE_INFINITY);
    if (!this.result) throw new Error("a run that doesn't end");
    return this.result;
  }
}

function resultOf({ lastState, tick }: RunSession): DesignRunResult {
  return {
    values: lastState?.values ?? null,
    state: lastState?.design ?? null,
    error: null,
    ticks: tick,
  };
}
