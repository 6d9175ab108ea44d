import type { DesignRunResult } from "../../../core/src/run/designRuns.ts";
import type { DesignAnalysis } from "../../tools/design/designAnalysis.ts";

/** The runs that somebody waits for, with what each wants done at the end. */
const awaited = new Map<DesignAnalysis, Map<object, () => void>>();
let working = false;

/** The run's result if it is there; else the run goes on by itself and `done` is called at its end. */
export function resultOf(
  run: DesignAnalysis,
  owner: object,
  done: () => void,
): DesignRunResult | undefined {
  if (run.result) return run.result;
  const waiting = awaited.get(run) ?? new Map();
  awaited.set(run, waiting.set(owner, done));
  if (!working) goOn();
  return undefined;
}

/** Whether somebody still waits for a run. */
export const runsGoOn = (): boolean => awaited.size > 0;

/** The owner no longer waits for anything; runs that nobody else waits for end here. */
export function stopWaiting(owner: object): void {
  for (const [run, waiting] of [...awaited]) {
    waiting.delete(owner);
    if (waiting.size === 0) awaited.delete(run);
  }
}

function goOn(): void {
  working = true;
  setTimeout(work);
}

function work(): void {
  working = false;
  const [next] = awaited;
  if (!next) return;
  const [run, waiting] = next;
  if (run.result) {
    awaited.delete(run);
    for (const done of waiting.values()) done();
  } else {
    // a result is drawn in a turn of its own, as that takes a while too
    run.work();
  }
  if (!working) goOn();
}
