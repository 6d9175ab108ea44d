import type { ExperimentParameter } from "../documents/experiment.ts";
import type { LessonPack } from "../lesson/pack.ts";
import { refusalFrom } from "../protocol/engine.ts";
import type { Refusal } from "../protocol/refusal.ts";
import type { EngineRegistry } from "../protocol/registry.ts";
import type { Steps } from "../protocol/steps.ts";
import { RunSession } from "./session.ts";

type Range = Pick<ExperimentParameter, "default" | "min" | "max" | "step">;
/** Tries out a value and returns why it is refused, or null. */
type Trial = (value: number) => Refusal | null;

/** A range that reaches further than what is accepted. */
export interface RefusedRange {
  /** The end that is refused. */
  readonly value: number;
  readonly refusal: Refusal;
  /** How far the range may go. */
  readonly accepted: readonly [lowest: number, highest: number];
}

export interface RefusedSetting extends RefusedRange {
  readonly parameter: ExperimentParameter;
}

/**
 * The parameters whose ranges reach further than the engine can start, each with the others at their
 * defaults, which must be accepted.
 */
export function* findRefusedSettings(
  pack: LessonPack,
  registry: EngineRegistry,
): Steps<RefusedSetting[]> {
  const found: RefusedSetting[] = [];
  for (const parameter of pack.experiment.parameters) {
    const refused = yield* refusedRange(parameter, value => {
      try {
        const values = { [parameter.id]: value };
        new RunSession(pack, registry, values, { validateTraffic: false }).start();
        return null;
      } catch (thrown) {
        return refusalFrom(thrown);
      }
    });
    if (refused) found.push({ parameter, ...refused });
  }
  return found;
}

/** Tries both ends of a range; null when they are accepted. */
export function* refusedRange(range: Range, trial: Trial): Steps<RefusedRange | null> {
  const { min, max } = range;
  yield "long";
  const atMin = trial(min);
  yield "long";
  const atMax = trial(max);
  const refusal = atMin ?? atMax;
  if (!refusal) return null;
  const lowest = atMin ? yield* lastAccepted(range, "min", trial) : min;
  const highest = atMax ? yield* lastAccepted(range, "max", trial) : max;
  return { value: atMin ? min : max, refusal, accepted: [lowest, highest] };
}

/** Of the values that a slider stops at between the default and a refused end, the last accepted. */
function* lastAccepted(
  { default: initial, min, max, step }: Range,
  end: "min" | "max",
  trial: Trial,
): Steps<number> {
  const widest = step ?? 10 ** Math.floor(Math.log10((max - min) / 100));
  // steps may be so wide that not even the first is accepted
  for (const size of [widest, widest / 10, widest / 100]) {
    // without what adding up fractions leaves behind
    const value = (steps: number) => Number((min + steps * size).toPrecision(12));
    const start = (initial - min) / size;
    const first = end === "min" ? Math.ceil(start - 1e-9) : Math.floor(start + 1e-9);
    let accepted = first;
    let refused = end === "min" ? 0 : Math.ceil((max - min) / size);
    while (Math.abs(refused - accepted) > 1) {
      const middle = Math.trunc((accepted + refused) / 2);
      yield "long";
      if (trial(value(middle))) refused = middle;
      else accepted = middle;
    }
    if (accepted !== first) return value(accepted);
  }
  return initial;
}
