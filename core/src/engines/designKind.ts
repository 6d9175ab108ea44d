import type { Members } from "../documents/common.ts";
import type { DesignValueMap } from "../protocol/messages.ts";
import type { Refusal } from "../protocol/refusal.ts";

/**
 * How everything outside the engines handles a design without knowing its kind. Each kind writes
 * its rules for its own design and editor options.
 */
export interface DesignKindRules<Design = object, Options = object> {
  /** The engine that reads designs of this kind. */
  readonly engine: string;
  /** The definitions that the kind adds to the schema of designs; its own name is the design's. */
  readonly schema: Members;
  /** Throws the `EngineError` with which the engine would refuse this design. */
  validate(design: Design): void;
  /** Like `validate`, but also throws for a valid design that has no solution. */
  solvable(design: Design): void;
  /**
   * The unit of a value that the engine reports for this design, or null when it reports no such
   * value. A key is a name or "name:object"; `target` says what the object part names.
   */
  value(design: Design, key: string): DesignValueInfo | null;
  /**
   * The unit that a parameter must have to be bound to this field, or null when the kind doesn't
   * know the field. `path` is the field's JSON pointer in the design.
   */
  fieldUnit(key: string, design: Design, path: string): string | null;
  /** Where a solved design leaves the engine's model. */
  regime?(values: DesignValueMap): Refusal[];
  /** Reports what the schema can't: names of things that the design doesn't have. */
  checkReferences?(design: Design, report: ProblemReport): void;
  /** An engine feature that the pack must ask for because of what the design has, and why. */
  neededFeature?(design: Design): { feature: string; reason: string } | null;
  /** The inputs that a learner sets during a run, for kinds that run a program. */
  liveInputs?(design: Design): string[];
  readonly editing: DesignEditing<Design, Options>;
  /** One refusal per difference between the designs that the editor's options don't allow. */
  editProblems(lessonDesign: Design, editedDesign: Design, options: Options): Refusal[];
}

/** The edits that lessons can offer for designs of a kind. */
export interface DesignEditing<Design = object, Options = object> {
  /** In the order in which authors choose among them. */
  readonly operations: readonly string[];
  /** The top-level members that an editor's `start` and a challenge's `solution` may replace. */
  readonly patch: Members;
  /** The definitions that the kind adds to the lesson schema: `<kind>Editor` for its options. */
  readonly schema: Members;
  /** Reports options that name what the start doesn't have, or operations without their values. */
  checkOptions(options: Options, start: Design, review: OptionsReview): void;
}

/** Places offered for moved and new things: x0, y0, x1, y1. */
export type Area = [number, number, number, number];

export interface DesignValueInfo {
  unit: string;
  target?: string;
}

/** Receives a problem's code, its message and its JSON pointer in the design. */
export type ProblemReport = (code: string, message: string, pointer: string) => void;

type List = readonly unknown[] | undefined;

export type OptionsLack = "choices" | "thing";

/** Collects the problems of one editor's options. */
export interface OptionsReview {
  /** `pointer` is the fault's JSON pointer within the options. */
  refuse(message: string, pointer?: string): void;
  /** Refuses an allowed operation that has nothing to choose from, or no thing to be done to. */
  lacks(what: OptionsLack, message: string): void;
  /** Every id of the option `list` must be one of the items; `what` names them in the message. */
  known(
    ids: readonly string[] | undefined,
    list: string,
    items: readonly { id: string }[] | undefined,
    what: string,
  ): void;
  /** Reports allowed operations that choose from values but lack one of their lists. */
  needs<Operation extends string>(
    allowed: readonly Operation[],
    needs: readonly [operation: Operation, what: string, ...lists: List[]][],
  ): void;
}
