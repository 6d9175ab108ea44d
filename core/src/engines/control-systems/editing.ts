/*
 * Declares which parts of a control design a lesson may open to learners, and checks the options a
 * lesson gives for that. The operations list feeds both the `ControlOperation` type and the
 * schema, so the two stay in step. The schema settles the shape of the options, while
 * `checkOptions` covers what depends on several fields at once: an offered operation must come
 * with the ranges, controllers or disturbances it works with. The table at the end ties operations
 * to the settings whose ranges they need.
 */
import {
  anyObject,
  choice,
  closed,
  listOf,
  number,
  operationsOf,
  ref,
  setOf,
  tupleOf,
} from "../../documents/common.ts";
import type { DesignEditing } from "../designKind.ts";
import { editedLists } from "../designLists.ts";
import { isOffered } from "../editRules.ts";
import {
  type ControlDesign,
  type ControlDisturbance,
  type ControllerType,
  controlLists,
} from "./document.ts";

/** The operations that lessons can offer, in the order of the authors' list. */
const controlOperations = [
  "controller",
  "kp",
  "ki",
  "kd",
  "tf",
  "antiwindup",
  "limits",
  "rate",
  "sample",
  "setpoint",
  "disturbance",
] as const;
export type ControlOperation = (typeof controlOperations)[number];

/**
 * These are the keys of `ranges`, not operations: `limits` covers both `umin` and `umax`, and
 * `bias` can have a range although no operation in the table asks for one.
 */
export type ControlSetting =
  "kp" | "ki" | "kd" | "tf" | "umin" | "umax" | "rate" | "sample" | "bias" | "setpoint";

export interface ControlEditorOptions {
  operations: ControlOperation[];
  /**
   * Optional in the schema, but `checkOptions` reports its absence once the operation `controller`
   * is offered.
   */
  controllers?: ControllerType[];
  /** Lowest, highest and step of the values that may be set. */
  ranges?: { [setting in ControlSetting]?: [number, number, number] };
  disturbances?: ControlDisturbance[];
}

/** Lowest, highest and step. */
const range = tupleOf(number, 3);

/** How lessons let learners edit designs of the kind `control`. */
export const controlEditing: DesignEditing<ControlDesign, ControlEditorOptions> = {
  operations: controlOperations,
  patch: {
    controller: anyObject,
    actuator: anyObject,
    sensor: anyObject,
    ...editedLists(controlLists),
    plant: anyObject,
  },
  schema: {
    controlEditor: closed(operationsOf(controlOperations), {
      controllers: setOf(choice("open", "p", "pi", "pid"), 0, 4),
      ranges: closed(
        {},
        {
          kp: range,
          ki: range,
          kd: range,
          tf: range,
          umin: range,
          umax: range,
          rate: range,
          sample: range,
          bias: range,
          setpoint: range,
        },
      ),
      disturbances: listOf(
        closed(
          { t: number, value: number, at: choice("input", "output") },
          { nameKey: ref("localeKey") },
        ),
        0,
        4,
      ),
    }),
  },
  checkOptions(options: ControlEditorOptions, start: ControlDesign, review) {
    const { operations, controllers, ranges = {}, disturbances } = options;
    for (const [operation, what, ...settings] of rangedOperations) {
      // One range is enough for an operation with several settings: `limits` with a range for
      // `umin` alone passes, and is reported only when `umax` is missing too.
      if (!operations.includes(operation) || settings.some(setting => ranges[setting])) continue;
      review.lacks("choices", `the operation '${operation}' needs a range for ${what} ('ranges')`);
    }
    if (operations.includes("controller") && !isOffered(controllers)) {
      const message = "changing the controller needs the controllers offered ('controllers')";
      review.lacks("choices", message);
    }
    // Either source will do: a disturbance that the options bring along, or one that the starting
    // design already has.
    const hasDisturbance = isOffered(disturbances) || isOffered(start.disturbances);
    if (operations.includes("disturbance") && !hasDisturbance) {
      review.lacks("thing", "switching disturbances needs a disturbance offered or in the design");
    }
    // Checks the ranges given, even those whose operation isn't offered. Equal ends are accepted,
    // so [2, 2, 0.1] passes, while [0, 5, 0] is refused for its step and [5, 0, 1] for its order.
    for (const [setting, [lowest, highest, step]] of Object.entries(ranges)) {
      if (lowest <= highest && step > 0) continue;
      const message = `the range of '${setting}' needs lowest <= highest and a step above 0`;
      review.refuse(message, `/ranges/${setting}`);
    }
  },
};

/**
 * The settings that each operation changes. An operation needs a range for at least one of them.
 */
const rangedOperations: readonly [
  operation: ControlOperation,
  what: string,
  ...settings: ControlSetting[],
][] = [
  ["kp", "kp", "kp"],
  ["ki", "ki", "ki"],
  ["kd", "kd", "kd"],
  ["tf", "the derivative filter", "tf"],
  ["rate", "the rate limit", "rate"],
  ["sample", "the sample time", "sample"],
  ["setpoint", "the set values", "setpoint"],
  ["limits", "the actuator's lower or upper limit", "umin", "umax"],
];
