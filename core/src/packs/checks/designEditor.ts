import { designFault } from "../../designs/check.ts";
import { type DesignDocument, designKindNames, designKinds } from "../../designs/kinds.ts";
import type { DesignKindRules } from "../../engines/designKind.ts";
import { createEngineRegistry } from "../../engines/index.ts";
import type { DesignChallenge, DesignGoal, DesignPatch } from "../../lesson/designEditor.ts";
import { entryOf } from "../../protocol/entries.ts";
import type { DesignValueMap } from "../../protocol/messages.ts";
import type { EngineRegistry } from "../../protocol/registry.ts";
import { collectParamRefs } from "../../run/bindings.ts";
import {
  checkDesignGoals,
  designWithDefaults,
  type GoalCheckResult,
  goalHolds,
  mergeDesign,
} from "../../run/designRuns.ts";
import { EditorOptionsReview } from "./editorOptions.ts";
import type { PackReview } from "./review.ts";

const base = "lesson#/designEditor";

/** What is needed to check the task's challenges. */
interface Editor {
  rules: DesignKindRules<DesignDocument>;
  options: object;
  start: DesignDocument;
  /** The result of running the start without any edit. */
  started: GoalCheckResult;
  registry: EngineRegistry;
}

/**
 * Kept because design runs are cached by registry, and the Studio checks its pack after every edit.
 */
let registry: EngineRegistry | undefined;

/** Every challenge must be solvable by the edits that the lesson allows, and not be solved yet. */
export function checkDesignEditor(review: PackReview): void {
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
    const fault = designFault(start, "start");
    if (fault !== null) {
      const message = `the editor's start is not a valid ${kind} design: ${fault}`;
      review.report("EDITOR_START", message, `${base}/start`);
      return;
    }
  }
  rules.editing.checkOptions(options, start, new EditorOptionsReview(review, `${base}/${kind}`));

  // without a valid stop condition a run might never end
  if (review.problems.some(({ where }) => where.startsWith("experiment#/stop"))) return;
  registry ??= createEngineRegistry();
  const started = checkDesignGoals(review.pack, registry, start, { goals: [] });
  const editor: Editor = { rules, options, start, started, registry };
  task.challenges.forEach((challenge, i) => {
    checkChallenge(review, editor, challenge, `${base}/challenges/${i}`);
  });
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

function checkChallenge(
  review: PackReview,
  { rules, options, start, started, registry }: Editor,
  challenge: DesignChallenge,
  where: string,
): void {
  const { kind } = start;
  challenge.goals.forEach(({ key }, k) => {
    if (rules.value(start, key)) return;
    const message = `a ${kind} design reports no value '${key}'`;
    review.report("EDITOR_GOAL", message, `${where}/goals/${k}/key`);
  });

  const place = `${where}/solution`;
  const refuse = (message: string) => review.report("EDITOR_SOLUTION", message, place);
  checkPatch(review, rules, challenge.solution, "EDITOR_SOLUTION", "a solution", place);
  const solution = mergeDesign(start, challenge.solution);
  const fault = designFault(solution, "solution");
  if (fault !== null) {
    refuse(`the solution is not a valid ${kind} design: ${fault}`);
    return;
  }
  for (const reason of rules.editProblems(start, solution, options)) {
    refuse(`the solution needs an edit the editor does not allow: ${reason}`);
  }
  const { solved, values, failed, error } = checkDesignGoals(
    review.pack,
    registry,
    solution,
    challenge,
  );
  if (error) refuse(`the engine refuses the solution: ${error.code} ${error.message}`);
  else if (!solved) {
    const missed = failed.map(goal => describeMiss(goal, values ?? {}));
    refuse(`the solution does not meet: ${missed.join("; ")}`);
  } else {
    for (const finding of rules.regime?.(values ?? {}) ?? []) {
      refuse(`the solution leaves the engine's model: ${finding}`);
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
