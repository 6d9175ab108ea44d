import type { DesignDocument } from "../../designs/design.ts";
import type { DesignKind } from "../../designs/designKindNames.ts";
import type { ProgramDesign } from "../../engines/automation/document.ts";
import type { ControlDesign } from "../../engines/control-systems/document.ts";
import type { FluidDesign } from "../../engines/fluid-networks/document.ts";
import type { OpticsDesign } from "../../engines/optics/document.ts";
import type { PcbDesign } from "../../engines/pcb-design/document.ts";
import type { RobotDesign } from "../../engines/robotics/document.ts";
import type { StructureDesign } from "../../engines/structures/document.ts";
import type { ThermalDesign } from "../../engines/thermal/document.ts";
import type {
  ControlEditorOptions,
  ControlSetting,
  DesignOperation,
  FluidEditorOptions,
  OpticsEditorOptions,
  PcbEditorOptions,
  ProgramEditorOptions,
  RobotEditorOptions,
  StructureEditorOptions,
  ThermalEditorOptions,
} from "../../lesson/designEditor.ts";
import { idsOf, type PackReview } from "./review.ts";

type Items = readonly { id: string }[] | undefined;
type List = readonly unknown[] | undefined;

const isOffered = (list: List) => list !== undefined && list.length > 0;

/** The options of one design editor, whose findings are placed among them. */
class OptionsReview {
  constructor(
    private readonly review: PackReview,
    private readonly place: string,
  ) {}

  refuse(message: string, pointer = ""): void {
    this.review.report("EDITOR_OPTIONS", message, this.place + pointer);
  }

  /** Every id of the option `list` must be one of the items; `what` names them in the message. */
  known(ids: readonly string[] | undefined, list: string, items: Items, what: string): void {
    const existing = idsOf(items);
    ids?.forEach((id, k) => {
      if (existing.has(id)) return;
      const message = `${what}'${id}' does not exist`;
      this.review.report("REF_UNKNOWN", message, `${this.place}/${list}/${k}`);
    });
  }

  /** Operations that choose among values need every list of them. */
  needs<Operation extends string>(
    allowed: readonly Operation[],
    needs: readonly [operation: Operation, what: string, ...lists: List[]][],
  ): void {
    for (const [operation, what, ...lists] of needs) {
      if (!allowed.includes(operation) || lists.every(isOffered)) continue;
      this.refuse(`the operation '${operation}' needs the ${what} offered`);
    }
  }
}

/**
 * The options must name things that the starting design has, and offer the values that each allowed
 * operation chooses from. `place` is where they stand in the lesson.
 */
export function checkEditorOptions(
  review: PackReview,
  kind: DesignKind,
  options: object,
  start: DesignDocument,
  place: string,
): void {
  optionChecks[kind](options, start, new OptionsReview(review, place));
}

/** A method, so that each kind may declare its own types of options and design. */
interface OptionCheck {
  check(options: object, start: DesignDocument, review: OptionsReview): void;
}

const optionChecks: Readonly<Record<DesignKind, OptionCheck["check"]>> = {
  pcb({ operations, locked, layers, via }: PcbEditorOptions, start: PcbDesign, review) {
    review.known(locked, "locked", start.components, "component ");
    layers?.forEach((layer, k) => {
      if (start.rules.layers.includes(layer)) return;
      review.refuse(`the board has no ${layer} layer`, `/layers/${k}`);
    });
    if (operations.includes("via") && !via) {
      review.refuse("placing vias needs the via size ('via')");
    }
  },

  structure(options: StructureEditorOptions, start: StructureDesign, review) {
    const { operations, fixedNodes, materials, loads, supportTypes, areas, area } = options;
    review.known(fixedNodes, "fixedNodes", start.nodes, "node ");
    review.known(materials, "materials", start.materials, "material ");
    if (operations.includes("load") && !isOffered(loads)) {
      review.refuse("hanging loads needs the loads offered ('loads')");
    }
    if (operations.includes("support") && !isOffered(supportTypes)) {
      review.refuse("changing supports needs the support types offered ('supportTypes')");
    }
    const shapesBars = operations.includes("area") || operations.includes("add_member");
    if (shapesBars && !isOffered(areas)) {
      review.refuse("new or changed bars need the areas offered ('areas')");
    }
    if (operations.includes("add_node") && !area) {
      review.refuse("adding nodes needs the building area ('area')");
    }
  },

  program(options: ProgramEditorOptions, start: ProgramDesign, review) {
    checkProgramLists(review, options, start);
  },

  robot(options: RobotEditorOptions, start: RobotDesign, review) {
    const { operations, program, sensors = [] } = options;
    for (const [operation, choices] of [
      ["chassis", "chassis"],
      ["wheels", "wheels"],
      ["motors", "motors"],
      ["battery", "batteries"],
      ["sensors", "sensors"],
    ] as const) {
      if (!operations.includes(operation) || isOffered(options[choices])) continue;
      review.refuse(`changing the ${operation} needs the choices offered ('${choices}')`);
    }
    if (operations.includes("program") && !program) {
      review.refuse("editing the program needs the program editor's options ('program')");
    }
    const ids = (sensors as { id?: unknown }[]).map(({ id }) => id);
    if (new Set(ids).size < ids.length) {
      review.refuse("offered sensors need different ids", "/sensors");
    }
    if (program) checkProgramLists(review, program, start.program, "program/");
  },

  thermal(options: ThermalEditorOptions, start: ThermalDesign, review) {
    const { operations, materials, thicknesses, areas, films } = options;
    review.known(materials, "materials", start.materials, "material ");
    review.known(options.lockedLinks, "lockedLinks", start.links, "link ");
    review.needs(operations, [
      ["material", "materials", materials],
      ["mass", "masses", options.masses],
      ["area", "areas", areas],
      ["film", "surface coefficients", films],
      ["power", "powers", options.powers],
      ["thickness", "thicknesses", thicknesses],
      ["layers", "materials and thicknesses", materials, thicknesses],
      ["link", "areas", areas],
    ]);
    const hasLayers = isOffered(materials) && isOffered(thicknesses);
    if (operations.includes("link") && !isOffered(films) && !hasLayers) {
      review.refuse("new links need a surface coefficient or a layer offered");
    }
    if (operations.includes("sensor") && !isOffered(start.sensors)) {
      review.refuse("moving sensors needs a sensor in the design");
    }
  },

  optics(options: OpticsEditorOptions, start: OpticsDesign, review) {
    const { operations, materials, focals, lensLengths, area } = options;
    const { sources, mirrors = [], lenses = [], blocks = [], screens = [], media = [] } = start;
    review.known(materials, "materials", start.materials, "material ");
    const elements = [...sources, ...mirrors, ...lenses, ...blocks, ...screens, ...media];
    review.known(options.fixed, "fixed", elements, "");
    review.needs(operations, [
      ["material", "materials", materials],
      ["focal", "focal lengths", focals],
      ["add_mirror", "mirror lengths", options.mirrorLengths],
      ["add_lens", "lens lengths and focal lengths", lensLengths, focals],
    ]);
    if (operations.includes("material") && media.length === 0) {
      review.refuse("changing materials needs a medium on the bench");
    }
    if (!area) return;
    const [x0, y0, x1, y1] = area;
    const { width, height } = start.bench;
    if (!(0 <= x0 && x0 < x1 && x1 <= width && 0 <= y0 && y0 < y1 && y1 <= height)) {
      review.refuse("the working area must be a rectangle on the bench", "/area");
    }
  },

  fluid(options: FluidEditorOptions, start: FluidDesign, review) {
    review.known(options.fixedNodes, "fixedNodes", start.nodes, "node ");
    review.known(options.lockedPipes, "lockedPipes", start.pipes, "pipe ");
    review.needs(options.operations, [
      ["pipe", "diameters", options.diameters],
      ["diameter", "diameters", options.diameters],
      ["length", "lengths", options.lengths],
      ["pump", "pump pressures", options.pressures],
      ["tank", "tank levels", options.levels],
      ["elevation", "heights", options.elevations],
      ["fluid", "liquids", options.fluids],
    ]);
  },

  control(options: ControlEditorOptions, start: ControlDesign, review) {
    const { operations, controllers, ranges = {}, disturbances } = options;
    for (const [operation, what, ...settings] of rangedOperations) {
      if (!operations.includes(operation) || settings.some(setting => ranges[setting])) continue;
      review.refuse(`the operation '${operation}' needs a range for ${what} ('ranges')`);
    }
    if (operations.includes("controller") && !isOffered(controllers)) {
      const message = "changing the controller needs the controllers offered ('controllers')";
      review.refuse(message);
    }
    const hasDisturbance = isOffered(disturbances) || isOffered(start.disturbances);
    if (operations.includes("disturbance") && !hasDisturbance) {
      review.refuse("switching disturbances needs a disturbance offered or in the design");
    }
    for (const [setting, [lowest, highest, step]] of Object.entries(ranges)) {
      if (lowest <= highest && step > 0) continue;
      const message = `the range of '${setting}' needs lowest <= highest and a step above 0`;
      review.refuse(message, `/ranges/${setting}`);
    }
  },
};

/** What a control editor's operations set; any one range will do for an operation. */
const rangedOperations: readonly [
  operation: DesignOperation<"control">,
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

function checkProgramLists(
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
