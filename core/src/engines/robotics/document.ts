import {
  choice,
  closed,
  constant,
  listOf,
  type Members,
  ref,
  tupleOf,
} from "../../documents/common.ts";
import type { ProgramDesign } from "../automation/document.ts";
import { type DesignLists, listMembers } from "../designLists.ts";

/**
 * A two-wheeled robot on a flat field seen from above. Metres, seconds and degrees; x to the right
 * and y up. A heading of 0 points along +x, and headings turn counter-clockwise.
 */
export interface RobotDesign {
  schemaVersion: "0.1";
  kind: "robot";
  field: RobotField;
  robot: RobotParts;
  program: ProgramDesign;
  links: RobotLinks;
}

export interface RobotField {
  width: number;
  height: number;
  obstacles?: RobotObstacle[];
  /** Dark lines on the floor, which line sensors see. */
  lines?: { id: string; width: number; points: [number, number][] }[];
  goal?: { x: number; y: number; r: number };
  /** Circles that the robot should pass through. */
  checkpoints?: { id: string; x: number; y: number; r: number }[];
}

/** A box, given by its lower left corner and its size. */
export interface RobotObstacle {
  id: string;
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface RobotParts {
  chassis: { length: number; width: number; mass: number; look?: "box" | "round" | "tank" };
  /** `track` is the distance between the wheels. */
  wheels: { radius: number; track: number };
  /** `maxRpm` holds at full command and rated voltage; the time constant is the speed's lag. */
  motors: { maxRpm: number; timeConstant: number; nameKey?: string };
  battery: { voltage: number; ratedVoltage: number; nameKey?: string };
  start: { x: number; y: number; heading: number };
  sensors: RobotSensor[];
}

export interface RobotSensor {
  id: string;
  type: "distance" | "line";
  /** The place on the robot: x forward, y to the left. */
  x: number;
  y: number;
  /** Counter-clockwise from the heading; a distance sensor has both an angle and a range. */
  angle?: number;
  range?: number;
  nameKey?: string;
}

export const motorSides = ["left", "right"] as const;
export type MotorSide = (typeof motorSides)[number];

export interface RobotLinks {
  /** The sensor's reading feeds the program's input. */
  sensors?: { sensor: string; input: string }[];
  /** The program's output drives the motor. */
  motors?: { motor: MotorSide; output: string }[];
}

export const robotLimits = {
  /** Metres along each side. */
  field: 20,
  linePoints: 64,
  /** The points of the robot's path that a report keeps. */
  trail: 300,
} as const;

const id = ref("id");
const num = ref("num");
const named = { nameKey: ref("localeKey") };

/** The lists of what lies on the field. Their things share one set of ids. */
export const robotFieldLists = {
  obstacles: { item: closed({ id, x: num, y: num, w: num, h: num }), most: 32, optional: true },
  lines: {
    item: closed({ id, width: num, points: listOf(tupleOf(num, 2), 2, robotLimits.linePoints) }),
    most: 16,
    optional: true,
  },
  checkpoints: { item: closed({ id, x: num, y: num, r: num }), most: 8, optional: true },
} as const satisfies DesignLists<RobotField>;

export const robotPartLists = {
  sensors: { item: ref("rbSensor"), most: 8 },
} as const satisfies DesignLists<RobotParts>;

export const robotDefinitions: Members = {
  robot: closed({
    schemaVersion: constant("0.1"),
    kind: constant("robot"),
    field: ref("rbField"),
    robot: ref("rbRobot"),
    program: ref("program"),
    links: ref("rbLinks"),
  }),
  rbField: closed(
    { width: num, height: num },
    {
      ...listMembers(robotFieldLists).optional,
      goal: closed({ x: num, y: num, r: num }),
    },
  ),
  rbRobot: closed({
    chassis: closed(
      { length: num, width: num, mass: num },
      { look: choice("box", "round", "tank") },
    ),
    wheels: closed({ radius: num, track: num }),
    motors: closed({ maxRpm: num, timeConstant: num }, named),
    battery: closed({ voltage: num, ratedVoltage: num }, named),
    start: closed({ x: num, y: num, heading: num }),
    ...listMembers(robotPartLists).required,
  }),
  rbSensor: closed(
    { id, type: choice("distance", "line"), x: num, y: num },
    { angle: num, range: num, ...named },
  ),
  rbLinks: closed(
    {},
    {
      sensors: listOf(closed({ sensor: id, input: id }), 0, robotPartLists.sensors.most),
      motors: listOf(closed({ motor: choice(...motorSides), output: id }), 0, 2),
    },
  ),
};
