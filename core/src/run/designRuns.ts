import { designFault } from "../designs/check.ts";
import type { DesignDocument } from "../designs/kinds.ts";
import type { DesignChallenge, DesignGoal, DesignPatch } from "../lesson/designEditor.ts";
import type { LessonPack } from "../lesson/pack.ts";
import { entryOf } from "../protocol/entries.ts";
import { VornError } from "../protocol/error.ts";
import type { DesignReport, DesignValueMap } from "../protocol/messages.ts";
import type { Refusal } from "../protocol/refusal.ts";
import type { EngineRegistry } from "../protocol/registry.ts";
import { finish, type Steps } from "../protocol/steps.ts";
import { RecentResults } from "./recentResults.ts";
import { parameterDefaults, resolveDesignParams } from "./resolve.ts";
import { RunSession } from "./session.ts";

/** An error that ended a run, or kept it from starting. */
export type RunRefusal = Refusal & { readonly code: string };

/** How a headless run of a design ended: with the last state's report, or with a refusal. */
export interface DesignRunResult {
  values: DesignValueMap | null;
  state: DesignReport | null;
  error: RunRefusal | null;
  ticks: number;
}

export interface GoalCheckResult {
  solved: boolean;
  values: DesignValueMap | null;
  /** All goals when the run was refused. */
  failed: DesignGoal[];
  error: RunRefusal | null;
}

/** The pack's design with every parameter at its default. */
export function designWithDefaults(
  pack: Pick<LessonPack, "design" | "experiment">,
): DesignDocument {
  if (!pack.design) throw new Error("the pack has no design");
  return resolveDesignParams(pack.design, parameterDefaults(pack));
}

/** The design that the lesson's editor starts from. */
export function initialDesign(
  pack: Pick<LessonPack, "design" | "experiment" | "lesson">,
): DesignDocument {
  const start = pack.lesson?.designEditor?.start;
  const design = designWithDefaults(pack);
  return start ? mergeDesign(design, start) : design;
}

/** Returns a copy of the design with the patch's members in place of its own. */
export function mergeDesign<Design extends DesignDocument>(
  design: Design,
  patch: DesignPatch,
): Design {
  return { ...structuredClone(design), ...structuredClone(patch) };
}

export function withDesign(pack: LessonPack, design: DesignDocument): LessonPack {
  return { ...pack, design };
}

/** Whether the values meet the goal. A missing value doesn't. */
export function goalHolds(goal: DesignGoal, values: DesignValueMap): boolean {
  const value = entryOf(values, goal.key);
  if (value === undefined || !Number.isFinite(value)) return false;
  const { op, value: target, tolerance = 1e-9 } = goal;
  switch (op) {
    case "eq":
      return Math.abs(value - target) <= tolerance;
    case "ne":
      return Math.abs(value - target) > tolerance;
    case "lt":
      return value < target;
    case "le":
      return value <= target + 1e-12;
    case "gt":
      return value > target;
    case "ge":
      return value >= target - 1e-12;
    default:
      return false;
  }
}

/** Runs the pack's experiment with this design to its end. */
export function runDesign(
  pack: LessonPack,
  registry: EngineRegistry,
  design: DesignDocument,
): DesignRunResult {
  return finish(runDesignSteps(pack, registry, design));
}

/** Like `runDesign`, with a pause every few ticks. `messageOf` words the refusal of a run. */
export function* runDesignSteps(
  pack: LessonPack,
  registry: EngineRegistry,
  design: DesignDocument,
  ticksWithoutPause?: number,
  messageOf = (refusal: VornError) => refusal.message,
): Steps<DesignRunResult> {
  try {
    const session = new RunSession(
      withDesign(pack, design),
      registry,
      {},
      { validateTraffic: false },
    );
    yield* session.runSteps(ticksWithoutPause);
    const { lastState, tick } = session;
    return {
      values: lastState?.values ?? null,
      state: lastState?.design ?? null,
      error: null,
      ticks: tick,
    };
  } catch (refusal) {
    if (!(refusal instanceof VornError)) throw refusal;
    const { code, why } = refusal;
    const error = { code, message: messageOf(refusal), why };
    return { values: null, state: null, error, ticks: 0 };
  }
}

/** Enough for a lesson's start, its solutions and the design being edited. */
const keptRuns = 64;
const runs = new WeakMap<EngineRegistry, RecentResults<DesignRunResult>>();

/** Like `runDesignSteps`, but caches the results, so the caller may not change them. */
export function* keptDesignRunSteps(
  pack: LessonPack,
  registry: EngineRegistry,
  design: DesignDocument,
): Steps<DesignRunResult> {
  const known = runs.get(registry) ?? new RecentResults(keptRuns);
  runs.set(registry, known);
  const { experiment, manifest, scene, circuit, mechanism, logic } = pack;
  const { determinism, stop, parameters } = experiment;
  // everything that decides how the run ends, or whether it is refused
  const key = JSON.stringify([
    ...[design, determinism, stop, parameters, manifest.compat.requiredEngines],
    ...[scene.bodies, circuit, mechanism, logic],
  ]);
  const kept = known.get(key);
  if (kept) return kept;
  const result = yield* runDesignSteps(pack, registry, design);
  // a refusal may come from members that aren't in the key, such as a body's material
  if (!result.error) known.keep(key, result);
  return result;
}

const soundDesigns = new RecentResults<true>(keptRuns);

/** Like `designFault`, but knows the designs that have passed before. */
export function keptDesignFault(...[design, location]: Parameters<typeof designFault>) {
  const key = JSON.stringify(design);
  if (soundDesigns.get(key)) return null;
  const fault = designFault(design, location);
  if (fault === null) soundDesigns.keep(key, true);
  return fault;
}

/** Runs the design and tells which of the challenge's goals it misses. */
export function checkDesignGoals(
  pack: LessonPack,
  registry: EngineRegistry,
  design: DesignDocument,
  challenge: Pick<DesignChallenge, "goals">,
): GoalCheckResult {
  return judgeGoals(finish(keptDesignRunSteps(pack, registry, design)), challenge);
}

/** Tells which of the challenge's goals a run has missed. */
export function judgeGoals(
  { values, error }: DesignRunResult,
  challenge: Pick<DesignChallenge, "goals">,
): GoalCheckResult {
  const failed = challenge.goals.filter(goal => error || !goalHolds(goal, values ?? {}));
  return { solved: !error && failed.length === 0, values, failed, error };
}
