import type { Vector3 } from "../protocol/math.ts";
import {
  type Bindable,
  choice,
  closed,
  constant,
  documentSchema,
  listOf,
  mapOf,
  number,
  type RotationOf,
  ref,
  shared,
  type Vector3Of,
} from "./common.ts";

/**
 * A planar mechanism: rigid links with named points, joints between them, and a motor. Lengths are
 * metres in each link's own frame, angles degrees. `Value` is `Bindable` as a pack stores it and
 * `number` once the parameters are filled in.
 */
export interface MechanismDocument<Value = Bindable> {
  schemaVersion: "0.1";
  /** The link that does not move. */
  ground: string;
  /** The ground link's pose in the world; its local XY plane is the plane of motion. */
  frame: { position: Vector3Of<Value>; rotation?: RotationOf<Value> };
  links: MechanismLink<Value>[];
  joints: MechanismJoint[];
  drivers?: MechanismDriver<Value>[];
}

export interface MechanismLink<Value = Bindable> {
  id: string;
  nameKey?: string;
  points: Record<string, Vector3Of<Value>>;
  /** The pose in the ground frame from which the assembly starts, where several are possible. */
  guess?: { position?: Vector3; angleDeg?: number };
}

export interface JointEnd {
  link: string;
  point: string;
}

export interface MechanismJoint {
  id: string;
  nameKey?: string;
  type: "fixed" | "revolute" | "prismatic";
  a: JointEnd;
  b: JointEnd;
  /** In link a's frame: the axis of rotation, or the direction of travel. */
  axis?: Vector3;
  /** The angle of link b relative to link a, for fixed and prismatic joints. */
  angleDeg?: number;
}

/** Turns a revolute joint by startDeg + speedDegPerSecond × time. */
export interface MechanismDriver<Value = Bindable> {
  id: string;
  type: "rotation";
  joint: string;
  startDeg: Value;
  speedDegPerSecond: Value;
}

const { id, localeKey, paramRef, numRef, vec3, vec3Ref, rotation } = shared;

export const mechanismSchema = documentSchema(
  "mechanism",
  "VORNALIS mechanism document (format 0.4)",
  closed(
    {
      schemaVersion: constant("0.1"),
      ground: ref("id"),
      frame: closed({ position: ref("vec3Ref") }, { rotation: ref("rotation") }),
      links: listOf(ref("link"), 2, 32),
      joints: listOf(ref("joint"), 1, 64),
    },
    { drivers: listOf(ref("driver"), 0, 1) },
  ),
  {
    id,
    localeKey,
    paramRef,
    numRef,
    vec3,
    vec3Ref,
    rotation,
    link: closed(
      { id: ref("id"), points: { ...(mapOf(ref("vec3Ref")) as object), minProperties: 1 } },
      { nameKey: ref("localeKey"), guess: closed({}, { position: ref("vec3"), angleDeg: number }) },
    ),
    end: closed({ link: ref("id"), point: ref("id") }),
    joint: closed(
      {
        id: ref("id"),
        type: choice("fixed", "revolute", "prismatic"),
        a: ref("end"),
        b: ref("end"),
      },
      { nameKey: ref("localeKey"), axis: ref("vec3"), angleDeg: number },
    ),
    driver: closed({
      id: ref("id"),
      type: constant("rotation"),
      joint: ref("id"),
      startDeg: ref("numRef"),
      speedDegPerSecond: ref("numRef"),
    }),
  },
);
