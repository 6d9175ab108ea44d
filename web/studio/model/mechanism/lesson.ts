import type { Measurement } from "../../../../core/src/documents/experiment.ts";
import type {
  MechanismBuilderTask,
  MechanismDesign,
  MechanismJointType,
  MechanismOperation,
  WorkingPlane,
} from "../../../../core/src/lesson/builderTasks.ts";
import type { LessonExpression } from "../../../../core/src/lesson/lessonExpression.ts";
import type { BilingualText } from "../bilingual.ts";
import type { BuilderChallengeDraft, BuiltLesson, TiedTarget, TunedParam } from "../builtLesson.ts";

/** A planar mechanism, assembled by the author as learners do, and what is taught with it. */
export interface MechanismLesson extends BuiltLesson<MechanismTarget | TiedTarget> {
  /** Everything in it is a plain number; what the learner sets is listed in `params`. */
  design: MechanismDesign;
  /** Where an opened pack has its plane in the room, if not where the Studio would put it. */
  frame?: WorkingPlane["frame"];
  params: TunedParam<MechanismTarget>[];
  noteParams?: TunedParam<MechanismTarget>[];
  measures: MechanismMeasure[];
  builder: MechanismBuilderSettings;
}

/** One of the numbers that the learner may get to set. */
export type MechanismTarget =
  | { obj: "link"; id: string; field: "length" }
  | { obj: "support"; id: string; field: "x" | "y" }
  | { obj: "motor"; id: ""; field: "speed" | "start" }
  | { obj: "run"; id: ""; field: "seconds" };

export interface MechanismMeasure {
  /** One of the measurements that the design offers. */
  key: string;
  /** Empty for the standard name. */
  label: BilingualText;
  /** Only where an opened pack has another than the key. */
  id?: string;
  /**
   * A joint's measurement that an opened pack has and the design doesn't offer. The key is then
   * its id.
   */
  what?: Pick<Measurement, "quantity" | "unit"> & { joint: string };
}

/** The learners' own mechanism builder. */
export interface MechanismBuilderSettings {
  on: boolean;
  /** How many of each part a learner may place. */
  supports: number;
  links: number;
  sliders: number;
  /** Metres between a new link's ends. */
  length: NumberChoice;
  joints: MechanismJointType[];
  operations: MechanismOperation[];
  planes: string[];
  /** Degrees per second. */
  speed: NumberChoice;
  /** How often the motor turns in a run. */
  turns: number;
  maxJoints: number;
  /** The place and the parts that an opened pack gives its learners instead of all these. */
  workshop?: MechanismWorkshop;
  examples?: { id: string; title: BilingualText; design: MechanismDesign }[];
  /** Null for an empty plane. */
  start: MechanismDesign | null;
  challenges: MechanismChallengeDraft[];
}

export interface MechanismWorkshop
  extends Omit<MechanismBuilderTask, "planes" | "challenges" | "examples" | "initial"> {
  planes: (Omit<WorkingPlane, "labelKey"> & { label: BilingualText })[];
}

export interface MechanismChallengeDraft extends BuilderChallengeDraft<MechanismDesign> {
  /** A check of an opened pack that is no list of conditions; it then takes their place. */
  raw?: LessonExpression;
}

export interface NumberChoice {
  min: number;
  max: number;
  step: number;
  /** The value of a new part. */
  def: number;
}

export function newMechanismLesson(): MechanismLesson {
  return {
    title: {},
    objective: {},
    reference: {},
    design: starterMechanism(),
    params: [],
    measures: [
      { key: "j4_travel", label: {} },
      { key: "j4_pos", label: {} },
    ],
    run: 4,
    cases: [],
    tolerance: { rel: 1e-6, abs: 1e-9 },
    builder: {
      on: false,
      supports: 1,
      links: 2,
      sliders: 1,
      length: { min: 0.05, max: 0.5, step: 0.01, def: 0.2 },
      joints: ["revolute", "prismatic"],
      operations: ["add", "move", "resize", "delete", "connect", "disconnect", "drive"],
      planes: ["front"],
      speed: { min: -360, max: 360, step: 15, def: 90 },
      turns: 3,
      maxJoints: 8,
      start: null,
      challenges: [],
    },
  };
}

/** A crank that pushes a slider to and fro. */
export function starterMechanism(): MechanismDesign {
  return {
    version: 1,
    plane: "front",
    parts: [
      { id: "s1", type: "support", x: 0, y: 0, angleDeg: 0 },
      { id: "l1", type: "link", x: 0, y: 0, angleDeg: 0, length: 0.1 },
      { id: "l2", type: "link", x: 0.1, y: 0, angleDeg: 0, length: 0.3 },
      { id: "sl1", type: "slider", x: 0.4, y: 0, angleDeg: 0 },
    ],
    joints: [
      {
        id: "j1",
        type: "revolute",
        a: { part: "s1", point: "pin" },
        b: { part: "l1", point: "a" },
      },
      { id: "j2", type: "revolute", a: { part: "l1", point: "b" }, b: { part: "l2", point: "a" } },
      {
        id: "j3",
        type: "revolute",
        a: { part: "l2", point: "b" },
        b: { part: "sl1", point: "pin" },
      },
      {
        id: "j4",
        type: "prismatic",
        a: { part: "s1", point: "pin" },
        b: { part: "sl1", point: "pin" },
      },
    ],
    driver: { joint: "j1", startDeg: 0, speedDegPerSecond: 90 },
  };
}

export const emptyMechanism = (plane: string): MechanismDesign => ({
  version: 1,
  plane,
  parts: [],
  joints: [],
  driver: null,
});
