import type { LogicDocument } from "../../documents/logic.ts";
import type { LogicTrialStep } from "../../lesson/builderTasks.ts";
import type { Steps } from "../../protocol/steps.ts";
import { logicSignalValue } from "../../run/logicSignals.ts";
import { RunSession } from "../../run/session.ts";
import { type BuilderRunContext, type EngineRefusal, engineRefusal } from "../common.ts";

export type EngineAnswer<Result> = { ok: true; result: Result } | ({ ok: false } & EngineRefusal);

/** Calls `use` with the circuit loaded in a fresh engine, which is disposed of afterwards. */
export function* withLogicEngine<Result>(
  { pack, registry }: BuilderRunContext,
  logic: LogicDocument<number>,
  use: (run: RunSession) => Steps<Result>,
): Steps<EngineAnswer<Result>> {
  const circuitAlone = {
    ...pack,
    logic,
    circuit: null,
    mechanism: null,
    design: null,
    scene: { ...pack.scene, bodies: [] },
    // the caller decides when the run ends
    experiment: { ...pack.experiment, parameters: [], measurements: [], stop: [], expected: [] },
  };
  const run = new RunSession(circuitAlone, registry, {}, { validateTraffic: false });
  try {
    run.start();
    return { ok: true, result: yield* use(run) };
  } catch (refusal) {
    return { ok: false, ...engineRefusal(refusal) };
  } finally {
    try {
      run.reset();
    } catch {
      // an engine that fails to shut down doesn't change the result
    }
  }
}

/** The current bit of a part or port, or NaN when there is no such signal. */
export function signalNow(run: RunSession, signal: string): number {
  return logicSignalValue(run.pack.logic, run.logicState(), signal);
}

const ticksWithoutPause = 100;

/**
 * Plays one step of a trial, whose inputs change with the first of its ticks. `afterChange` is
 * called after each tick that changed something and can ask which signals went from 0 to 1 in it.
 */
export function* playStep(
  run: RunSession,
  { set = {}, wait }: Pick<LogicTrialStep, "set" | "wait">,
  partsOf: (item: string) => readonly string[],
  afterChange: (rose: (signal: string) => boolean) => void,
): Steps<void> {
  for (const [item, value] of Object.entries(set)) {
    for (const part of partsOf(item)) run.setInput(part, value);
  }
  const { logic } = run.pack;
  const ticks = Math.max(1, Math.round(wait / run.timeStep));
  let before = run.logicState();
  for (let i = 0; i < ticks; i++) {
    run.step();
    if (run.tick % ticksWithoutPause === 0) yield;
    const now = run.logicState();
    // the engine answers with the same report as long as nothing changes
    if (now === before) continue;
    const earlier = before;
    afterChange(
      signal =>
        logicSignalValue(logic, earlier, signal) === 0 &&
        logicSignalValue(logic, now, signal) === 1,
    );
    before = now;
  }
}
