import { designKindNames, designKinds } from "../../designs/installed.ts";
import type { DesignDocument } from "../../designs/kinds.ts";
import type { DesignKindRules } from "../../engines/designKind.ts";
import type { DesignChallenge, DesignGoal, DesignPatch } from "../../lesson/designEditor.ts";
import { entryOf } from "../../protocol/entries.ts";
import type { DesignValueMap } from "../../protocol/messages.ts";
import type { EngineRegistry } from "../../protocol/registry.ts";
import type { Steps } from "../../protocol/steps.ts";
import { bindingValue, collectParamRefs } from "../../run/bindings.ts";
import {
  type DesignRunResult,
  designWithDefaults,
  goalHolds,
  judgeGoals,
  keptDesignFault,
  keptDesignRunSteps,
  mergeDesign,
} from "../../run/designRuns.ts";
import { createEngineRegistry } from "../../run/engines.ts";
import { parameterDefaults } from "../../run/resolve.ts";
import { EditorOptionsReview } from "./editorOptions.ts";
import type { PackReview } from "./review.ts";

const base = "lesson#/designEditor";

/** The parts of the task that the check of its challenges uses. */
interface Editor {
  rules: DesignKindRules<DesignDocument>;
  options: object;
  start: DesignDocument;
  /** The result of running the start without any edit. */
  started: DesignRunResult;
  registry: EngineRegistry;
}

/**
 * Kept because design runs are cached by registry, and the Studio checks its pack after every edit.
 */
let registry: EngineRegistry | undefined;

/**
 * The most steps of a run that is played for the check and again after a learner's edits: an hour,
 * the longest run of most engines, at the usual hundredth of a second.
 */
const maxTicks = 360000;

/** Every challenge must be solvable by the edits that the lesson allows, and not be solved yet. */
export function* checkDesignEditor(review: PackReview): Steps<void> {
  const { lesson, design } = review.pack;
  const task = lesson?.designEditor;
  if (!task) return;
  if (!design) {
    const message = "a design editor needs a design document (entry.design)";
    review.report("EDITOR_NO_DESIGN", message, base);
    return;
  }
  const { kind } = task;
  if (kind !== design.kind) {
    const message = `the editor is for '${kind}' but the design is a '${design.kind}'`;
    review.report("EDITOR_KIND", message, `${base}/kind`);
    return;
  }
  const rules = designKinds.get(kind);
  if (!rules) return;
  const options = task[kind];
  if (!options) {
    review.report("EDITOR_OPTIONS", `the editor needs its '${kind}' options`, base);
    return;
  }
  for (const other of designKindNames) {
    if (other === kind || !task[other]) continue;
    const message = `options for '${other}' do not belong to a '${kind}' editor`;
    review.report("EDITOR_OPTIONS", message, `${base}/${other}`);
  }

  // undeclared parameters were already reported, and the start can't be resolved without them
  const bound = collectParamRefs(design, "design#");
  if (bound.some(({ binding }) => !review.parameters.has(binding.$param))) return;
  let start = designWithDefaults(review.pack);
  if (task.start) {
    checkPatch(review, rules, task.start, "EDITOR_START", "the start", `${base}/start`);
    start = mergeDesign(start, task.start);
    const fault = keptDesignFault(start, "start");
    if (fault !== null) {
      const message = `the editor's start is not a valid ${kind} design: ${fault.message}`;
      review.report("EDITOR_START", message, `${base}/start`);
      return;
    }
  }
  rules.editing.checkOptions(options, start, new EditorOptionsReview(review, `${base}/${kind}`));

  yield;
  // without a valid stop condition a run might never end
  if (review.problems.some(({ where }) => where.startsWith("experiment#/stop"))) return;
  const ticks = longestRun(review);
  if (ticks > maxTicks) {
    const message = `a run of the editor's design takes ${ticks} time steps, more than ${maxTicks}: it needs a longer step or a shorter run`;
    review.report("LIMIT_EXCEEDED", message, "experiment#/determinism/fixedTimestep");
    return;
  }
  registry ??= createEngineRegistry();
  const started = yield* keptDesignRunSteps(review.pack, registry, start);
  const editor: Editor = { rules, options, start, started, registry };
  for (const [i, challenge] of task.challenges.entries()) {
    yield* checkChallenge(review, editor, challenge, `${base}/challenges/${i}`);
  }
}

/** The number of time steps after which a run with the parameters' defaults ends at the latest. */
function longestRun({ pack }: PackReview): number {
  const { stop, determinism } = pack.experiment;
  const values = parameterDefaults(pack);
  const seconds = stop.flatMap(condition =>
    condition.type === "time" ? bindingValue(condition.seconds, values) : [],
  );
  return Math.ceil(Math.min(...seconds) / determinism.fixedTimestep - 1e-9);
}

function checkPatch(
  review: PackReview,
  { editing }: DesignKindRules<DesignDocument>,
  patch: DesignPatch,
  code: string,
  what: string,
  where: string,
): void {
  const replaceable = Object.keys(editing.patch);
  for (const key of Object.keys(patch)) {
    if (replaceable.includes(key)) continue;
    const message = `${what} may replace ${replaceable.join(", ")}, not '${key}'`;
    review.report(code, message, `${where}/${key}`);
  }
}

function* checkChallenge(
  review: PackReview,
  { rules, options, start, started, registry }: Editor,
  challenge: DesignChallenge,
  where: string,
): Steps<void> {
  const { kind } = start;
  challenge.goals.forEach(({ key }, k) => {
    if (rules.value(start, key)) return;
    const message = `a ${kind} design reports no value '${key}'`;
    review.report("EDITOR_GOAL", message, `${where}/goals/${k}/key`);
  });

  const place = `${where}/solution`;
  const refuse = (message: string) => review.report("EDITOR_SOLUTION", message, place);
  checkPatch(review, rules, challenge.solution, "EDITOR_SOLUTION", "a solution", place);
  yield "long";
  const solution = mergeDesign(start, challenge.solution);
  const fault = keptDesignFault(solution, "solution");
  yield;
  if (fault !== null) {
    refuse(`the solution is not a valid ${kind} design: ${fault.message}`);
    return;
  }
  for (const { message } of rules.editProblems(start, solution, options)) {
    refuse(`the solution needs an edit the editor does not allow: ${message}`);
  }
  yield;
  const run = yield* keptDesignRunSteps(review.pack, registry, solution);
  const { solved, values, failed, error } = judgeGoals(run, challenge);
  if (error) refuse(`the engine refuses the solution: ${error.code} ${error.message}`);
  else if (!solved) {
    const missed = failed.map(goal => describeMiss(goal, values ?? {}));
    refuse(`the solution does not meet: ${missed.join("; ")}`);
  } else {
    for (const { message } of rules.regime?.(values ?? {}) ?? []) {
      refuse(`the solution leaves the engine's model: ${message}`);
    }
  }

  if (!started.error && challenge.goals.every(goal => goalHolds(goal, started.values ?? {}))) {
    const message = "the starting design already meets every goal: the task has nothing to do";
    review.report("EDITOR_ALREADY_SOLVED", message, where);
  }
}

function describeMiss({ key, op, value }: DesignGoal, values: DesignValueMap): string {
  return `${key} ${op} ${value} (engine: ${entryOf(values, key) ?? "no value"})`;
}
