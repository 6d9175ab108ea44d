/*
 * Describes how lessons open parts of a robot design to learners: the operations on offer, the
 * schema of their options and the top-level members that an edit may touch. The schema covers the
 * shape of the options. `checkOptions` then tells `review` what depends on several options at once
 * or on the start design.
 */
import { anyObject, closed, objects, operationsOf, ref } from "../../documents/common.ts";
import { checkProgramLists, type ProgramEditorOptions } from "../automation/editing.ts";
import type { DesignEditing } from "../designKind.ts";
import { isOffered } from "../editRules.ts";
import { type RobotDesign, robotPartLists } from "./document.ts";

/** The operations that lessons can offer, in the order of the authors' list. */
export const robotOperations = [
  "chassis",
  "wheels",
  "motors",
  "battery",
  "sensors",
  "wiring",
  "program",
  "start",
] as const;
export type RobotOperation = (typeof robotOperations)[number];

/** The choices are whole objects of the robot design; its rules check them. */
export interface RobotEditorOptions {
  operations: RobotOperation[];
  chassis?: object[];
  wheels?: object[];
  motors?: object[];
  batteries?: object[];
  /** The sensors that may be mounted. */
  sensors?: object[];
  program?: ProgramEditorOptions;
}

/** How lessons let learners edit designs of the kind `robot`. */
export const robotEditing: DesignEditing<RobotDesign, RobotEditorOptions> = {
  operations: robotOperations,
  patch: { robot: anyObject, program: anyObject, links: anyObject },
  schema: {
    robotEditor: closed(operationsOf(robotOperations), {
      chassis: objects(4, 1),
      wheels: objects(4, 1),
      motors: objects(4, 1),
      batteries: objects(4, 1),
      sensors: objects(robotPartLists.sensors.most, 1),
      program: ref("programEditor"),
    }),
  },
  checkOptions(options: RobotEditorOptions, start: RobotDesign, review) {
    const { operations, program, sensors = [] } = options;
    // Pairs each operation with the option that holds its choices; `battery` and `batteries`
    // differ. Wiring and start have no such list, and the program is handled below.
    for (const [operation, choices] of [
      ["chassis", "chassis"],
      ["wheels", "wheels"],
      ["motors", "motors"],
      ["battery", "batteries"],
      ["sensors", "sensors"],
    ] as const) {
      if (!operations.includes(operation) || isOffered(options[choices])) continue;
      review.lacks("choices", `changing the ${operation} needs the choices offered ('${choices}')`);
    }
    if (operations.includes("program") && !program) {
      review.lacks("choices", "editing the program needs the program editor's options ('program')");
    }
    // The options are loose objects, so an id may be missing. Two sensors without one both give
    // `undefined` and count as duplicates.
    const ids = (sensors as { id?: unknown }[]).map(({ id }) => id);
    if (new Set(ids).size < ids.length) {
      review.refuse("offered sensors need different ids", "/sensors");
    }
    // The lists are checked against the start design's program, and the prefix places findings
    // under `program/`.
    if (program) checkProgramLists(review, program, start.program, "program/");
  },
};
