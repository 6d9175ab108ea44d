import type { MechanismBuilderTask, MechanismDesign } from "../../lesson/builderTasks.ts";
import { finish, type Steps } from "../../protocol/steps.ts";
import type { BuilderIssue, BuilderRunContext } from "../common.ts";
import { assembleMechanism, concerned, type MechanismAssembly } from "./assembly.ts";
import { compileMechanismDesign, type MechanismCompileResult } from "./compile.ts";
import { type MechanismMetrics, mechanismBuilderMetrics } from "./metrics.ts";
import { type MechanismMotion, sweepMotion } from "./motion.ts";
import type { MechanismOffer } from "./offer.ts";
import { TrialEngine } from "./trialEngine.ts";

/** The results of analysing a learner's mechanism. After a failed step the later ones are null. */
export interface MechanismAnalysis {
  compiled: MechanismCompileResult;
  assembly: MechanismAssembly | null;
  motion: MechanismMotion | null;
  metrics: MechanismMetrics;
  issues: BuilderIssue[];
}

/** Compiles the design, puts it together in the engine and turns its motor once. */
export const analyseMechanism = (
  ...mechanism: Parameters<typeof analyseMechanismSteps>
): MechanismAnalysis => finish(analyseMechanismSteps(...mechanism));

/** The same with pauses, since some mechanisms are hard to put together. */
export function* analyseMechanismSteps(
  context: BuilderRunContext,
  design: MechanismDesign,
  task: MechanismBuilderTask,
  offer: MechanismOffer,
): Steps<MechanismAnalysis> {
  const compiled = compileMechanismDesign(design, task, offer);
  const issues = [...compiled.issues];
  let assembly: MechanismAssembly | null = null;
  let motion: MechanismMotion | null = null;
  if (compiled.ok) {
    const trials = new TrialEngine(context, compiled);
    assembly = yield* assembleMechanism(trials, design, compiled);
    yield;
    if (assembly.issue) issues.push(assembly.issue);
    else {
      const { fixedTimestep } = context.pack.experiment.determinism;
      motion = yield* sweepMotion(trials, design, assembly, fixedTimestep);
      if (assembly.reguessed) issues.push({ severity: "info", code: "reguessed", parts: [] });
      if (!motion.fullTurn) issues.push(turnIssue(design, compiled, motion));
    }
  }
  const metrics = mechanismBuilderMetrics(readable(design, issues), compiled, assembly, motion);
  return { compiled, assembly, motion, metrics, issues };
}

const emptyDesign: MechanismDesign = {
  version: 1,
  plane: "",
  parts: [],
  joints: [],
  driver: null,
};

/**
 * Returns the design, or an empty one when it can't be measured: validation stops at the first
 * fault, so the rest of an invalid design may hold anything.
 */
function readable(design: MechanismDesign, issues: readonly BuilderIssue[]): MechanismDesign {
  const sound =
    issues.every(({ code }) => code !== "invalid_design") &&
    design.joints.every(joint => joint?.a && joint.b);
  return sound ? design : emptyDesign;
}

/**
 * Returns the issue of a motor that can't go all the way round; only a remark when its speed is 0.
 */
function turnIssue(
  design: MechanismDesign,
  compiled: MechanismCompileResult,
  { range, blocked }: MechanismMotion,
): BuilderIssue {
  const { code = "", message = "", why } = blocked ?? {};
  const issue = {
    severity: design.driver?.speedDegPerSecond === 0 ? ("info" as const) : ("error" as const),
    ...concerned(design, compiled),
    detail: message,
  };
  if (range) {
    const [lo, hi] = range;
    const stuck = code === "singular_configuration";
    return { ...issue, code: stuck ? "dead_centre_turn" : "no_full_turn", data: { lo, hi } };
  }
  return {
    ...issue,
    code: "no_full_turn_engine",
    ...(typeof why?.angle === "number" ? { data: { angle: why.angle } } : {}),
  };
}
