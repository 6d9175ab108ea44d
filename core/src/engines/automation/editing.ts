import { choice, closed, ids, integer, operationsOf, ref, setOf } from "../../documents/common.ts";
import type { DesignEditing, OptionsReview } from "../designKind.ts";
import { editedLists } from "../designLists.ts";
import { type ConditionBlockKind, type ProgramDesign, programLists } from "./document.ts";

/** The operations that lessons can offer, in the order of the authors' list. */
export const programOperations = [
  "add_state",
  "move_state",
  "delete",
  "add_transition",
  "condition",
  "actions",
  "initial",
  "rename",
] as const;
export type ProgramOperation = (typeof programOperations)[number];

export interface ProgramEditorOptions {
  operations: ProgramOperation[];
  /** The condition blocks offered; all when absent. */
  blocks?: ConditionBlockKind[];
  /** The outputs that actions may set; all when absent. */
  outputs?: string[];
  /** The variables that actions may change; all when absent. */
  variables?: string[];
  /** States that keep their existence, name and actions. */
  fixedStates?: string[];
  lockedTransitions?: string[];
  maxStates?: number;
  maxTransitions?: number;
}

const { outputs, variables, states, transitions } = programLists;

/** How lessons let learners edit designs of the kind `program`. */
export const programEditing: DesignEditing<ProgramDesign, ProgramEditorOptions> = {
  operations: programOperations,
  patch: { ...editedLists(programLists), initial: ref("id") },
  schema: {
    programEditor: closed(operationsOf(programOperations), {
      blocks: setOf(choice("input", "rose", "fell", "after", "cmp", "not", "all", "any"), 1, 8),
      outputs: ids(outputs.most),
      variables: ids(variables.most),
      fixedStates: ids(states.most),
      lockedTransitions: ids(transitions.most),
      maxStates: integer(states.least, states.most),
      maxTransitions: integer(0, transitions.most),
    }),
  },
  checkOptions(options: ProgramEditorOptions, start: ProgramDesign, review) {
    checkProgramLists(review, options, start);
  },
};

/** Refuses editor lists that name parts the program doesn't have. */
export function checkProgramLists(
  review: OptionsReview,
  options: ProgramEditorOptions,
  program: ProgramDesign,
  folder = "",
): void {
  for (const [list, items, what] of [
    ["fixedStates", program.states, "state "],
    ["lockedTransitions", program.transitions, "transition "],
    ["outputs", program.outputs, "output "],
    ["variables", program.variables, "variable "],
  ] as const) {
    review.known(options[list], folder + list, items, what);
  }
}
