import type { Vector3 } from "../protocol/math.ts";
import {
  above,
  atLeast,
  type Bindable,
  between,
  boolean,
  choice,
  closed,
  constant,
  documentSchema,
  listOf,
  type Members,
  number,
  oneOf,
  type RotationOf,
  ref,
  shared,
  signalPattern,
  text,
  tupleOf,
  type Vector3Of,
} from "./common.ts";

/**
 * The 3D stage of a lesson in metres, kilograms, seconds and degrees, right-handed with +Y up. What
 * is drawn and what is physical are separate lists that refer to each other by id.
 */
export interface SceneDocument {
  schemaVersion: "0.1";
  units: { length: "m"; mass: "kg"; time: "s"; angle: "deg" };
  coordinateSystem: { handedness: "right"; up: "y" };
  environment?: SceneEnvironment;
  materials: VisualMaterial[];
  physicsMaterials?: PhysicsMaterial[];
  bodies?: SceneBody[];
  visuals: SceneVisual[];
  joints?: SceneJoint[];
  views: SceneView[];
}

export type CombineRule = "min" | "max" | "average" | "multiply";

export interface SceneEnvironment {
  gravity: Vector3Of<Bindable>;
  frictionCombine: CombineRule;
  restitutionCombine?: CombineRule;
}

export interface VisualMaterial {
  id: string;
  /** Red, green, blue and opacity, each 0 to 1. */
  baseColor: [number, number, number, number];
  metallic?: number;
  roughness?: number;
  texture?: string;
}

export interface PhysicsMaterial {
  id: string;
  staticFriction: Bindable;
  kineticFriction: Bindable;
  restitution: Bindable;
  density?: number;
}

export interface SceneBody {
  id: string;
  nameKey?: string;
  type: "static" | "dynamic" | "kinematic";
  transform: BodyTransform;
  mass?: Bindable;
  centerOfMass?: Vector3;
  linearVelocity?: Vector3Of<Bindable>;
  angularVelocityDeg?: Vector3Of<Bindable>;
  lockTranslation?: [boolean, boolean, boolean];
  lockRotation?: [boolean, boolean, boolean];
  linearDamping?: number;
  angularDamping?: number;
  colliders: SceneCollider[];
}

/** A pose in the parent body's frame, or in the world without one. */
export interface BodyTransform {
  parent?: string;
  position?: Vector3Of<Bindable>;
  rotation?: RotationOf<Bindable>;
}

/** A pose in the frame of the body or link that carries the thing. */
export interface LocalTransform {
  position?: Vector3Of<Bindable>;
  rotation?: { eulerDeg: Vector3 };
}

export interface SceneCollider {
  id: string;
  shape: ColliderShape;
  local?: LocalTransform;
  physicsMaterial: string;
  sensor?: boolean;
}

export type BoxShape = { type: "box"; size: Vector3 };
export type SphereShape = { type: "sphere"; radius: number };
export type CylinderShape = { type: "cylinder"; radius: number; height: number };
export type CapsuleShape = { type: "capsule"; radius: number; height: number };
export type PlaneShape = { type: "plane"; size: [number, number] };

export type ColliderShape =
  | BoxShape
  | SphereShape
  | CylinderShape
  | CapsuleShape
  | { type: "halfSpace" }
  | { type: "convexHull" | "triMesh"; asset: string };

export type VisualShape = BoxShape | SphereShape | CylinderShape | CapsuleShape | PlaneShape;

export type VisualGeometry =
  { kind: "primitive"; shape: VisualShape } | { kind: "glb"; asset: string };

export interface SceneVisual {
  id: string;
  /** The body that the visual follows; null for a fixed decoration, or when it follows a link. */
  body: string | null;
  local?: LocalTransform;
  scale?: Vector3Of<Bindable>;
  geometry: VisualGeometry;
  material?: string;
  /** The circuit component that is shown. */
  component?: string;
  /** The mechanism link that the visual follows. */
  link?: string;
  /** Draws the visual with the material `on` while the logic signal is 1. */
  logic?: { signal: string; on: string };
}

export interface SceneJoint {
  id: string;
  type: "fixed" | "hinge" | "slider" | "ball" | "spring";
  bodyA: string;
  /** Null for the world. */
  bodyB: string | null;
  anchorA?: Vector3;
  anchorB?: Vector3;
  axis?: Vector3;
  limits?: { min: number; max: number };
  stiffness?: number;
  damping?: number;
  restLength?: number;
  collideConnected?: boolean;
}

export type SceneView = View3d | View2d;

export interface View3d {
  id: string;
  type: "3d";
  mode: "perspective" | "orthographic";
  position: Vector3;
  target: Vector3;
  fovDeg?: number;
}

export interface View2d {
  id: string;
  type: "2d";
  plane: "xy" | "xz" | "zy";
  /** In the two coordinates that the plane names, in that order. */
  center: [number, number];
  /** Metres. */
  extent: number;
}

const positive = above(0);
const combine = choice("min", "max", "average", "multiply");
const shape = (type: string, members: Members = {}) => closed({ type: constant(type), ...members });
const solidShapes = [
  ref("shapeBox"),
  ref("shapeSphere"),
  ref("shapeCylinder"),
  ref("shapeCapsule"),
] as const;

export const sceneSchema = documentSchema(
  "vornpack/0.1/scene",
  "VORNALIS universal 3D scene v0.1",
  closed(
    {
      schemaVersion: constant("0.1"),
      units: closed({
        length: constant("m"),
        mass: constant("kg"),
        time: constant("s"),
        angle: constant("deg"),
      }),
      coordinateSystem: closed({ handedness: constant("right"), up: constant("y") }),
      materials: listOf(ref("visualMaterial"), 0, 200),
      visuals: listOf(ref("visual"), 0, 400),
      views: {
        ...(listOf(oneOf(ref("view3d"), ref("view2d")), 1, 8) as object),
        contains: { type: "object", required: ["type"], properties: { type: constant("3d") } },
      },
    },
    {
      environment: closed(
        { gravity: ref("vec3Ref"), frictionCombine: combine },
        { restitutionCombine: combine },
      ),
      physicsMaterials: listOf(ref("physicsMaterial"), 0, 200),
      bodies: listOf(ref("body"), 0, 200),
      joints: listOf(ref("joint"), 0, 200),
    },
  ),
  {
    id: shared.id,
    localeKey: shared.localeKey,
    path: shared.path,
    paramRef: shared.paramRef,
    numRef: shared.numRef,
    vec3: shared.vec3,
    vec3Ref: shared.vec3Ref,
    rotation: shared.rotation,
    vec3Pos: tupleOf(positive, 3),
    vec2Pos: tupleOf(positive, 2),
    vec3PosRef: tupleOf(oneOf(positive, ref("paramRef")), 3),
    bool3: tupleOf(boolean, 3),
    transform: closed(
      {},
      { parent: ref("id"), position: ref("vec3Ref"), rotation: ref("rotation") },
    ),
    localTransform: closed(
      {},
      { position: ref("vec3Ref"), rotation: closed({ eulerDeg: ref("vec3") }) },
    ),
    visualMaterial: closed(
      { id: ref("id"), baseColor: tupleOf(between(0, 1), 4) },
      { metallic: between(0, 1), roughness: between(0, 1), texture: ref("path") },
    ),
    physicsMaterial: closed(
      {
        id: ref("id"),
        staticFriction: ref("numRef"),
        kineticFriction: ref("numRef"),
        restitution: ref("numRef"),
      },
      { density: positive },
    ),
    shapeBox: shape("box", { size: ref("vec3Pos") }),
    shapeSphere: shape("sphere", { radius: positive }),
    shapeCylinder: shape("cylinder", { radius: positive, height: positive }),
    shapeCapsule: shape("capsule", { radius: positive, height: positive }),
    shapePlane: shape("plane", { size: ref("vec2Pos") }),
    shapeHalfSpace: shape("halfSpace"),
    shapeConvexHull: shape("convexHull", { asset: ref("path") }),
    shapeTriMesh: shape("triMesh", { asset: ref("path") }),
    colliderShape: oneOf(
      ...solidShapes,
      ref("shapeHalfSpace"),
      ref("shapeConvexHull"),
      ref("shapeTriMesh"),
    ),
    collider: closed(
      { id: ref("id"), shape: ref("colliderShape"), physicsMaterial: ref("id") },
      { local: ref("localTransform"), sensor: boolean },
    ),
    body: closed(
      {
        id: ref("id"),
        type: choice("static", "dynamic", "kinematic"),
        transform: ref("transform"),
        colliders: listOf(ref("collider"), 1, 16),
      },
      {
        nameKey: ref("localeKey"),
        mass: ref("numRef"),
        centerOfMass: ref("vec3"),
        linearVelocity: ref("vec3Ref"),
        angularVelocityDeg: ref("vec3Ref"),
        lockTranslation: ref("bool3"),
        lockRotation: ref("bool3"),
        linearDamping: atLeast(0),
        angularDamping: atLeast(0),
      },
    ),
    visualGeometry: oneOf(
      closed({ kind: constant("primitive"), shape: oneOf(...solidShapes, ref("shapePlane")) }),
      closed({ kind: constant("glb"), asset: ref("path") }),
    ),
    visual: closed(
      {
        id: ref("id"),
        body: oneOf(ref("id"), { type: "null" }),
        geometry: ref("visualGeometry"),
      },
      {
        local: ref("localTransform"),
        scale: ref("vec3PosRef"),
        material: ref("id"),
        component: ref("id"),
        link: ref("id"),
        logic: closed({ signal: text(129, signalPattern), on: ref("id") }),
      },
    ),
    joint: closed(
      {
        id: ref("id"),
        type: choice("fixed", "hinge", "slider", "ball", "spring"),
        bodyA: ref("id"),
        bodyB: oneOf(ref("id"), { type: "null" }),
      },
      {
        anchorA: ref("vec3"),
        anchorB: ref("vec3"),
        axis: ref("vec3"),
        limits: closed({ min: number, max: number }),
        stiffness: atLeast(0),
        damping: atLeast(0),
        restLength: atLeast(0),
        collideConnected: boolean,
      },
    ),
    view3d: closed(
      {
        id: ref("id"),
        type: constant("3d"),
        mode: choice("perspective", "orthographic"),
        position: ref("vec3"),
        target: ref("vec3"),
      },
      { fovDeg: above(0, 120) },
    ),
    view2d: closed({
      id: ref("id"),
      type: constant("2d"),
      plane: choice("xy", "xz", "zy"),
      center: tupleOf(number, 2),
      extent: positive,
    }),
  },
);
