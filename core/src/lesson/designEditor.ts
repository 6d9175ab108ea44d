import { type DesignKind, designKindNames } from "../designs/designKindNames.ts";
import {
  above,
  anyObject,
  atLeast,
  between,
  choice,
  closed,
  integer,
  listOf,
  type Members,
  number,
  oneOf,
  ref,
  setOf,
  text,
  tupleOf,
  valueKeyPattern,
} from "../documents/common.ts";
import type { ConditionBlockKind } from "../engines/automation/document.ts";
import type { ControlDisturbance, ControllerType } from "../engines/control-systems/document.ts";
import type { FluidLiquid } from "../engines/fluid-networks/document.ts";
import type { CopperLayer } from "../engines/pcb-design/document.ts";
import type { SupportType } from "../engines/structures/document.ts";
import type { JsonSchema } from "../protocol/platform.ts";

/** What a lesson may let the learner do to a design of each kind, in the order of the authors' list. */
export const designOperations = {
  pcb: ["move", "rotate", "route", "delete", "via"],
  structure: [
    "add_node",
    "move_node",
    "add_member",
    "delete",
    "support",
    "load",
    "material",
    "area",
  ],
  program: [
    "add_state",
    "move_state",
    "delete",
    "add_transition",
    "condition",
    "actions",
    "initial",
    "rename",
  ],
  robot: ["chassis", "wheels", "motors", "battery", "sensors", "wiring", "program", "start"],
  thermal: [
    "material",
    "mass",
    "move",
    "link",
    "delete",
    "layers",
    "thickness",
    "area",
    "film",
    "power",
    "sensor",
  ],
  optics: ["move", "rotate", "material", "focal", "add_mirror", "add_lens", "delete"],
  fluid: ["pipe", "delete", "diameter", "length", "valve", "elevation", "pump", "tank", "fluid"],
  control: [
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
  ],
} as const satisfies Record<DesignKind, readonly string[]>;
export type DesignOperation<Kind extends DesignKind> = (typeof designOperations)[Kind][number];

/** Lets the learner edit the pack's design, within the options of its kind. */
export interface DesignEditorTask {
  /** Also the name of the one member that holds the kind's options. */
  kind: DesignKind;
  challenges: DesignChallenge[];
  /** Where the learner starts, if not from the pack's design as it is. */
  start?: DesignPatch;
  pcb?: PcbEditorOptions;
  structure?: StructureEditorOptions;
  program?: ProgramEditorOptions;
  robot?: RobotEditorOptions;
  thermal?: ThermalEditorOptions;
  optics?: OpticsEditorOptions;
  fluid?: FluidEditorOptions;
  control?: ControlEditorOptions;
}

export interface DesignChallenge {
  id: string;
  titleKey: string;
  textKey: string;
  hintKey?: string;
  /** All must hold. */
  goals: DesignGoal[];
  /** Never shown; proves that the task can be met. */
  solution: DesignPatch;
}

/** Compares a value that the design's engine reports with a number. */
export interface DesignGoal {
  /** A value's name, or "name:object". */
  key: string;
  op: "eq" | "ne" | "lt" | "le" | "gt" | "ge";
  value: number;
  /** A difference up to this counts as equal; 1e-9 when absent. */
  tolerance?: number;
}

/** Whole top-level members that take the place of the design's own. */
export type DesignPatch = Record<string, unknown>;

/** Places offered for moved and new things: x0, y0, x1, y1. */
export type Area = [number, number, number, number];

/** Millimetres. */
export interface PcbEditorOptions {
  operations: DesignOperation<"pcb">[];
  traceWidths: number[];
  /** The board's layers when absent. */
  layers?: CopperLayer[];
  /** The size of new vias. */
  via?: { drill: number; diameter: number };
  /** Components that stay where they are. */
  locked?: string[];
  /** The snapping step; 0.5 when absent. */
  grid?: number;
}

/** Metres; areas in mm² and loads in newton. */
export interface StructureEditorOptions {
  operations: DesignOperation<"structure">[];
  /** All when absent. */
  materials?: string[];
  areas?: number[];
  supportTypes?: SupportType[];
  /** The loads that the learner may hang on a node. */
  loads?: { fx: number; fy: number }[];
  fixedNodes?: string[];
  /** Where new nodes may go. */
  area?: Area;
  /** The snapping step; 0.5 when absent. */
  grid?: number;
  maxNodes?: number;
  maxMembers?: number;
}

export interface ProgramEditorOptions {
  operations: DesignOperation<"program">[];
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

/** The choices are whole objects of the robot design; its rules check them. */
export interface RobotEditorOptions {
  operations: DesignOperation<"robot">[];
  chassis?: object[];
  wheels?: object[];
  motors?: object[];
  batteries?: object[];
  /** The sensors that may be mounted. */
  sensors?: object[];
  program?: ProgramEditorOptions;
}

/** Every list holds the values offered. */
export interface ThermalEditorOptions {
  operations: DesignOperation<"thermal">[];
  materials?: string[];
  /** Millimetres. */
  thicknesses?: number[];
  /** m² */
  areas?: number[];
  /** W/(m²·K) */
  films?: number[];
  /** Watts. */
  powers?: number[];
  /** Kilograms. */
  masses?: number[];
  lockedLinks?: string[];
  maxLinks?: number;
  /** The most layers in one link. */
  maxLayers?: number;
}

/** Centimetres. */
export interface OpticsEditorOptions {
  operations: DesignOperation<"optics">[];
  materials?: string[];
  focals?: number[];
  /** Lengths of new mirrors. */
  mirrorLengths?: number[];
  /** Lengths of new lenses. */
  lensLengths?: number[];
  /** Elements that stay as they are. */
  fixed?: string[];
  /** Where moved and new elements may stand. */
  area?: Area;
  grid?: number;
  /** Degrees per turning step. */
  angleStep?: number;
  maxMirrors?: number;
  maxLenses?: number;
}

/** Every list holds the values offered. */
export interface FluidEditorOptions {
  operations: DesignOperation<"fluid">[];
  /** Inner diameters in millimetres. */
  diameters?: number[];
  /** Metres. */
  lengths?: number[];
  /** 0 closed to 1 fully open. */
  openings?: number[];
  /** Pump pressures in kPa. */
  pressures?: number[];
  /** Water levels in metres above the tank's node. */
  levels?: number[];
  /** Node heights in metres. */
  elevations?: number[];
  fluids?: FluidLiquid[];
  fixedNodes?: string[];
  lockedPipes?: string[];
  maxPipes?: number;
  maxTanks?: number;
  /** The 2D board shows (x, y) or (x, z). */
  view?: "plan" | "side";
}

export type ControlSetting =
  "kp" | "ki" | "kd" | "tf" | "umin" | "umax" | "rate" | "sample" | "bias" | "setpoint";

export interface ControlEditorOptions {
  operations: DesignOperation<"control">[];
  controllers?: ControllerType[];
  /** Lowest, highest and step of the values that may be set. */
  ranges?: { [setting in ControlSetting]?: [number, number, number] };
  disturbances?: ControlDisturbance[];
}

const id = ref("id");
const key = ref("localeKey");
const objects = (maxItems: number, minItems = 0) => listOf(anyObject, minItems, maxItems);
const ids = (maxItems: number) => setOf(id, 0, maxItems);
const offered = (value: JsonSchema, maxItems = 8) => setOf(value, 0, maxItems);
const operations = (kind: DesignKind) => ({
  operations: setOf(choice(...designOperations[kind]), 1, designOperations[kind].length),
});
const range = tupleOf(number, 3);

/** The definitions of the lesson schema that its design editor needs. */
export const designEditorDefinitions: Members = {
  designEditor: closed(
    { kind: choice(...designKindNames), challenges: listOf(ref("designChallenge"), 1, 8) },
    {
      start: ref("designPatch"),
      ...Object.fromEntries(designKindNames.map(kind => [kind, ref(`${kind}Editor`)])),
    },
  ),
  designGoal: closed(
    {
      key: text(140, valueKeyPattern),
      op: choice("eq", "ne", "lt", "le", "gt", "ge"),
      value: number,
    },
    { tolerance: atLeast(0) },
  ),
  designChallenge: closed(
    {
      id,
      titleKey: key,
      textKey: key,
      goals: listOf(ref("designGoal"), 1, 8),
      solution: ref("designPatch"),
    },
    { hintKey: key },
  ),
  // the patched design is checked as a whole, so the parts may have any form here
  designPatch: {
    ...(closed(
      {},
      {
        components: objects(64),
        traces: objects(256),
        vias: objects(128),
        nodes: objects(128),
        members: objects(128),
        supports: objects(128),
        loads: objects(128),
        states: objects(16),
        transitions: objects(32),
        initial: id,
        robot: anyObject,
        program: anyObject,
        links: oneOf(anyObject, objects(32)),
        bodies: objects(16),
        heaters: objects(8),
        sensors: objects(8),
        sources: objects(8),
        lenses: objects(8),
        screens: objects(8),
        media: objects(8),
        tanks: objects(8),
        outlets: objects(8),
        setpoint: objects(8),
        disturbances: objects(8),
        mirrors: objects(16),
        blocks: objects(16),
        pipes: objects(48),
        fluid: anyObject,
        controller: anyObject,
        actuator: anyObject,
        sensor: anyObject,
        plant: anyObject,
      },
    ) as object),
    minProperties: 1,
  },
  pcbEditor: closed(
    {
      ...operations("pcb"),
      traceWidths: setOf(above(0, 10), 1, 4),
    },
    {
      layers: setOf(choice("top", "bottom"), 1, 2),
      via: closed({ drill: above(0, 5), diameter: above(0, 10) }),
      locked: ids(64),
      grid: between(0.1, 5),
    },
  ),
  structureEditor: closed(operations("structure"), {
    materials: ids(8),
    areas: offered(above(0, 100000), 6),
    supportTypes: setOf(choice("pin", "roller", "guide"), 0, 3),
    loads: listOf(closed({ fx: number, fy: number }), 0, 6),
    fixedNodes: ids(64),
    area: tupleOf(between(-1000, 1000), 4),
    grid: between(0.05, 5),
    maxNodes: integer(2, 64),
    maxMembers: integer(1, 128),
  }),
  programEditor: closed(operations("program"), {
    blocks: setOf(choice("input", "rose", "fell", "after", "cmp", "not", "all", "any"), 1, 8),
    outputs: ids(16),
    variables: ids(8),
    fixedStates: ids(16),
    lockedTransitions: ids(32),
    maxStates: integer(1, 16),
    maxTransitions: integer(0, 32),
  }),
  robotEditor: closed(operations("robot"), {
    chassis: objects(4, 1),
    wheels: objects(4, 1),
    motors: objects(4, 1),
    batteries: objects(4, 1),
    sensors: objects(8, 1),
    program: ref("programEditor"),
  }),
  thermalEditor: closed(operations("thermal"), {
    materials: ids(12),
    thicknesses: offered(above(0, 2000)),
    areas: offered(above(0, 100)),
    films: offered(above(0, 100000)),
    powers: offered(between(0, 100000)),
    masses: offered(above(0, 10000)),
    lockedLinks: ids(32),
    maxLinks: integer(1, 32),
    maxLayers: integer(1, 4),
  }),
  opticsEditor: closed(operations("optics"), {
    materials: ids(8),
    focals: offered(between(-1000, 1000)),
    mirrorLengths: offered(above(0, 1000), 4),
    lensLengths: offered(above(0, 1000), 4),
    fixed: ids(64),
    area: tupleOf(number, 4),
    grid: above(0, 100),
    angleStep: above(0, 90),
    maxMirrors: integer(0, 16),
    maxLenses: integer(0, 8),
  }),
  fluidEditor: closed(operations("fluid"), {
    diameters: offered(between(0.1, 100)),
    lengths: offered(between(0.001, 1000)),
    openings: offered(between(0, 1)),
    pressures: offered(between(0, 500)),
    levels: offered(between(0, 100)),
    elevations: offered(between(-200, 200)),
    fluids: listOf(ref("flOffered"), 0, 4),
    fixedNodes: ids(32),
    lockedPipes: ids(48),
    maxPipes: integer(1, 48),
    maxTanks: integer(1, 8),
    view: choice("plan", "side"),
  }),
  flOffered: closed({ density: number, viscosity: number }, { nameKey: key }),
  controlEditor: closed(operations("control"), {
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
      closed({ t: number, value: number, at: choice("input", "output") }, { nameKey: key }),
      0,
      4,
    ),
  }),
};
