/*
 * Checks a scene description and turns it into bodies with boxes in world coordinates, or throws
 * an `EngineError` that carries the path of the fault. `checkScene` looks at the scene-wide parts
 * first and indexes the materials by id, since each collider names its material. It then takes the
 * bodies in order and hands every collider to `worldBox` along with its body's pose. The first
 * fault ends the whole check, so a caller gets either all bodies or none.
 */
import type {
  CombineRule,
  SceneBody,
  SceneCollider,
  SceneDocument,
  SceneJoint,
} from "../../documents/scene.ts";
import { EngineError } from "../../protocol/engine.ts";
import {
  addVectors,
  multiplyQuaternions,
  normalizeQuaternion,
  type Quaternion,
  quaternionFromEulerDeg,
  rotateByQuaternion,
  type Vector3,
} from "../../protocol/math.ts";

/** A scene as the engine takes it: world transforms and plain numbers throughout. */
export interface ResolvedScene
  extends Pick<SceneDocument, "schemaVersion" | "units" | "coordinateSystem"> {
  environment: { gravity: Vector3; frictionCombine: CombineRule; restitutionCombine?: CombineRule };
  physicsMaterials: ContactMaterial[];
  bodies: ResolvedBody[];
  joints?: SceneJoint[];
}

export interface ContactMaterial {
  id: string;
  staticFriction: number;
  kineticFriction: number;
  restitution: number;
  density?: number;
}

export interface ResolvedBody
  extends Pick<
    SceneBody,
    | "id"
    | "type"
    | "centerOfMass"
    | "lockTranslation"
    | "lockRotation"
    | "linearDamping"
    | "angularDamping"
  > {
  transform: { position: Vector3; rotation: { quaternion: Quaternion } };
  colliders: ResolvedCollider[];
  mass?: number;
  linearVelocity?: Vector3;
  angularVelocityDeg?: Vector3;
}

/**
 * The id may be missing because faults are located by the collider's index in its body.
 */
export type ResolvedCollider = Omit<SceneCollider, "id"> & { id?: string };

/** A collider in world coordinates. */
export interface WorldBox {
  bodyId: string;
  center: Vector3;
  /**
   * Unit vectors along the box's own x, y and z edges, in world coordinates.
   */
  axes: [Vector3, Vector3, Vector3];
  /**
   * Half the edge along the axis of the same index: a box of size [2, 1, 4] has [1, 0.5, 2].
   */
  halfSize: Vector3;
  material: ContactMaterial;
}

/** A body whose description passed all checks. */
export interface CheckedBody {
  id: string;
  dynamic: boolean;
  position: Vector3;
  rotation: Quaternion;
  /**
   * [0, 0, 0] when the scene gives none.
   */
  velocity: Vector3;
  boxes: WorldBox[];
}

/**
 * Both limits are inclusive: 200 bodies pass and 201 are refused.
 */
export const maxBodies = 200;
export const maxColliders = 400;

/** Checks the whole scene and places its colliders in the world. */
export function checkScene(scene: ResolvedScene): CheckedBody[] {
  const { environment, physicsMaterials, bodies, joints } = scene;
  // The types promise these parts, but a parsed document need not have them.
  if (!Array.isArray(bodies) || !Array.isArray(physicsMaterials) || !environment) {
    throw invalid("scene needs environment, physicsMaterials and bodies");
  }
  // An empty list of joints passes like a missing one.
  if (joints && joints.length > 0) {
    throw unsupported("joints are not supported by this engine version", "joints/0");
  }
  if (bodies.length > maxBodies) {
    throw new EngineError("limit_exceeded", `more than ${maxBodies} bodies`, "bodies");
  }
  if (!isVector(environment.gravity)) {
    throw invalid("environment.gravity must be three finite numbers", "environment/gravity");
  }
  if (!["min", "max", "average", "multiply"].includes(environment.frictionCombine)) {
    throw invalid("unknown frictionCombine", "environment/frictionCombine");
  }
  const materials = new Map<string, ContactMaterial>();
  for (const [i, material] of physicsMaterials.entries()) {
    const { staticFriction, kineticFriction } = material;
    // `Number.isFinite` also turns down missing values and numeric strings. Zero friction passes.
    const sound = [staticFriction, kineticFriction].every(mu => Number.isFinite(mu) && mu >= 0);
    if (!sound) {
      throw invalid("friction coefficients must be finite and >= 0", `physicsMaterials/${i}`);
    }
    materials.set(material.id, material);
  }

  const ids = new Set<string>();
  // Runs on across the bodies, because the limit holds for the whole scene.
  let colliderCount = 0;
  return bodies.map((body, i) => {
    const path = `bodies/${i}`;
    if (typeof body.id !== "string" || ids.has(body.id)) {
      throw invalid("body ids must be unique strings", path);
    }
    ids.add(body.id);
    if (body.type === "kinematic") {
      throw unsupported("kinematic bodies are not supported", `${path}/type`);
    }
    const position = body.transform?.position;
    const quaternion = body.transform?.rotation?.quaternion;
    if (!isVector(position) || !Array.isArray(quaternion)) {
      throw invalid(
        "body needs a resolved world transform (position + quaternion)",
        `${path}/transform`,
      );
    }
    // Done once here, so that the collider centres and axes derive from the same unit quaternion.
    const rotation = normalizeQuaternion(quaternion);
    if (!Array.isArray(body.colliders) || body.colliders.length === 0) {
      throw invalid("body needs colliders", `${path}/colliders`);
    }
    // Counted before the boxes are built, so a scene over the limit stops before more work is done
    // on it.
    colliderCount += body.colliders.length;
    if (colliderCount > maxColliders) {
      throw new EngineError("limit_exceeded", `more than ${maxColliders} colliders`, "bodies");
    }
    const boxes = body.colliders.map((collider, c) =>
      worldBox(body.id, position, rotation, collider, materials, `${path}/colliders/${c}`),
    );
    const dynamic = body.type !== "static";
    const velocity = body.linearVelocity ?? [0, 0, 0];
    if (dynamic) {
      // A missing mass fails here too, as `Number.isFinite(undefined)` is false. Static bodies
      // need no mass.
      if (!(Number.isFinite(body.mass) && Number(body.mass) > 0)) {
        throw invalid("dynamic body needs a positive mass", `${path}/mass`);
      }
      // A dynamic body therefore has exactly one box, while a static one may have several.
      if (boxes.length > 1) {
        throw unsupported(
          "dynamic bodies with several colliders are not supported",
          `${path}/colliders`,
        );
      }
      if (!isVector(velocity)) {
        throw invalid("linearVelocity must be three numbers", `${path}/linearVelocity`);
      }
    }
    return { id: body.id, dynamic, position, rotation, velocity, boxes };
  });
}

function worldBox(
  bodyId: string,
  position: Vector3,
  rotation: Quaternion,
  collider: ResolvedCollider,
  materials: Map<string, ContactMaterial>,
  path: string,
): WorldBox {
  const { shape, physicsMaterial, local } = collider;
  // With `?.`, a collider without a shape is refused with its path instead of causing a TypeError.
  if (shape?.type !== "box") {
    throw unsupported(
      `collider shape '${shape?.type}' is not supported (box only)`,
      `${path}/shape`,
    );
  }
  if (!isVector(shape.size) || shape.size.some(edge => edge <= 0)) {
    throw invalid("box size must be three positive numbers", `${path}/shape/size`);
  }
  const material = materials.get(physicsMaterial);
  if (!material) {
    throw invalid(`unknown physicsMaterial '${physicsMaterial}'`, `${path}/physicsMaterial`);
  }
  const offset = local?.position ?? [0, 0, 0];
  if (!isVector(offset)) {
    throw invalid("collider local position must be three numbers", `${path}/local/position`);
  }
  // The body's rotation is the left factor, so the collider's own turn applies first, within the
  // body's frame.
  const turned = local?.rotation?.eulerDeg
    ? multiplyQuaternions(rotation, quaternionFromEulerDeg(local.rotation.eulerDeg))
    : rotation;
  // Normalizing again keeps rounding in the product from stretching the axes.
  const orientation = normalizeQuaternion(turned);
  const [width, height, depth] = shape.size;
  // The offset turns with the body but not with the collider's own rotation. For a body at [0, 0,
  // 5] turned 90 degrees about z, an offset of [1, 0, 0] puts the centre at [0, 1, 5].
  return {
    bodyId,
    center: addVectors(position, rotateByQuaternion(rotation, offset)),
    axes: [
      rotateByQuaternion(orientation, [1, 0, 0]),
      rotateByQuaternion(orientation, [0, 1, 0]),
      rotateByQuaternion(orientation, [0, 0, 1]),
    ],
    halfSize: [width * 0.5, height * 0.5, depth * 0.5],
    material,
  };
}

function isVector(value: unknown): value is Vector3 {
  return Array.isArray(value) && value.length === 3 && value.every(Number.isFinite);
}

/**
 * The path is left out when the fault concerns the scene as a whole.
 */
function invalid(message: string, path?: string): EngineError {
  return new EngineError("invalid_scene", message, path);
}

function unsupported(message: string, path: string): EngineError {
  return new EngineError("unsupported_feature", message, path);
}
