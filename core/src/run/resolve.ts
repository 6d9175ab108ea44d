import type { CircuitDocument } from "../documents/circuit.ts";
import {
  type Bindable,
  isParamRef,
  type ParamRef,
  type RotationOf,
  throughBinding,
  type Vector3Of,
} from "../documents/common.ts";
import type { LogicComponent, LogicDocument, LogicEvent, LogicWire } from "../documents/logic.ts";
import type { MechanismDocument } from "../documents/mechanism.ts";
import type { SceneBody, SceneDocument, SceneVisual } from "../documents/scene.ts";
import type { ResolvedCircuit } from "../engines/electrical-dc/circuit.ts";
import type { ResolvedMechanism } from "../engines/kinematics/mechanism.ts";
import type { ResolvedBody, ResolvedScene } from "../engines/rigid-body/scene.ts";
import type { LessonPack } from "../lesson/pack.ts";
import { entryOf } from "../protocol/entries.ts";
import { VornError } from "../protocol/error.ts";
import {
  addVectors,
  multiplyQuaternions,
  normalizeQuaternion,
  type Quaternion,
  quaternionFromEulerDeg,
  rotateByQuaternion,
  type Vector3,
} from "../protocol/math.ts";

/** A value for every parameter of an experiment, in the experiment's order. */
export type ParameterValues = Readonly<Record<string, number>>;

/**
 * Completes the given values with the defaults. Throws for an unknown parameter and for a value
 * outside its range.
 */
export function resolveParameters(
  pack: Pick<LessonPack, "experiment">,
  values: ParameterValues = {},
): ParameterValues {
  const { parameters } = pack.experiment;
  for (const id of Object.keys(values)) {
    if (!parameters.some(parameter => parameter.id === id)) {
      const known = parameters.map(parameter => parameter.id).join(", ");
      throw new VornError(
        "PARAM_UNKNOWN",
        `the experiment has no parameter '${id}' (known: ${known})`,
        id,
      );
    }
  }
  return Object.fromEntries(
    parameters.map(({ id, default: initial, min, max, unit }) => {
      const value = Object.hasOwn(values, id) ? values[id] : initial;
      if (typeof value !== "number" || !Number.isFinite(value)) {
        throw new VornError("PARAM_INVALID", `parameter '${id}' must be a finite number`, id);
      }
      if (value < min || value > max) {
        throw new VornError(
          "PARAM_RANGE",
          `parameter '${id}' = ${value} is outside [${min}, ${max}] ${unit}`,
          id,
        );
      }
      return [id, value];
    }),
  );
}

/** The defaults of all parameters, without any checks. */
export function parameterDefaults({ experiment }: Pick<LessonPack, "experiment">): ParameterValues {
  return Object.fromEntries(experiment.parameters.map(({ id, default: value }) => [id, value]));
}

/** A number as it is, or the value of a parameter reference. */
export function resolveNumber(value: Bindable, values: ParameterValues, where: string): number {
  if (typeof value === "number") return value;
  if (isBinding(value)) return referredValue(value, values, where);
  throw new VornError("INVALID_VALUE", "expected a number or a $param reference", where);
}

function referredValue(ref: ParamRef, values: ParameterValues, where: string): number {
  const value = entryOf(values, ref.$param);
  if (value === undefined) {
    throw new VornError("PARAM_UNDECLARED", `parameter '${ref.$param}' has no value`, where);
  }
  return throughBinding(ref, value);
}

function isBinding(value: unknown): value is ParamRef {
  return isParamRef(value) && typeof value.$param === "string";
}

function resolveVector(
  vector: Vector3Of<Bindable>,
  values: ParameterValues,
  where: string,
): Vector3 {
  return vector.map((part, i) => resolveNumber(part, values, `${where}/${i}`)) as Vector3;
}

function resolveRotation(
  rotation: RotationOf<Bindable> | undefined,
  values: ParameterValues,
  where: string,
): Quaternion {
  if (!rotation) return [0, 0, 0, 1];
  if ("quaternion" in rotation) return normalizeQuaternion(rotation.quaternion);
  return quaternionFromEulerDeg(resolveVector(rotation.eulerDeg, values, `${where}/eulerDeg`));
}

/** Returns the physical part of a scene, with world transforms for all bodies. */
export function resolveScene(scene: SceneDocument, values: ParameterValues): ResolvedScene {
  const placeInWorld = worldTransforms(scene.bodies ?? [], values);
  const bodies = (scene.bodies ?? []).map(body => resolveBody(body, placeInWorld(body), values));
  const { gravity, ...surroundings } = scene.environment ?? {
    gravity: [0, 0, 0],
    frictionCombine: "min",
  };
  return {
    schemaVersion: scene.schemaVersion,
    units: { ...scene.units },
    coordinateSystem: { ...scene.coordinateSystem },
    environment: {
      gravity: resolveVector(gravity, values, "environment/gravity"),
      ...surroundings,
    },
    physicsMaterials: (scene.physicsMaterials ?? []).map(material => {
      const number = (member: "staticFriction" | "kineticFriction" | "restitution") =>
        resolveNumber(material[member], values, `physicsMaterials/${material.id}/${member}`);
      return {
        id: material.id,
        staticFriction: number("staticFriction"),
        kineticFriction: number("kineticFriction"),
        restitution: number("restitution"),
        ...(material.density === undefined ? {} : { density: material.density }),
      };
    }),
    bodies,
    ...(scene.joints ? { joints: structuredClone(scene.joints) } : {}),
  };
}

interface WorldTransform {
  position: Vector3;
  quaternion: Quaternion;
}

/**
 * Returns a function that computes a body's world transform from its chain of parents, and caches
 * it.
 */
function worldTransforms(
  bodies: readonly SceneBody[],
  values: ParameterValues,
): (body: SceneBody) => WorldTransform {
  const byId = new Map(bodies.map(body => [body.id, body]));
  const placed = new Map<string, WorldTransform>();

  function place(body: SceneBody, chain: Set<string>): WorldTransform {
    const known = placed.get(body.id);
    if (known) return known;
    const where = `bodies/${body.id}`;
    if (chain.has(body.id)) throw new VornError("PARENT_CYCLE", "body parent chain loops", where);
    chain.add(body.id);

    const { parent, position, rotation } = body.transform;
    const local = {
      position: resolveVector(position ?? [0, 0, 0], values, `${where}/transform/position`),
      quaternion: resolveRotation(rotation, values, `${where}/transform/rotation`),
    };
    let world = local;
    if (parent !== undefined) {
      const carrier = byId.get(parent);
      if (!carrier) throw new VornError("REF_UNKNOWN", `body '${parent}' does not exist`);
      const frame = place(carrier, chain);
      world = {
        position: addVectors(frame.position, rotateByQuaternion(frame.quaternion, local.position)),
        quaternion: normalizeQuaternion(multiplyQuaternions(frame.quaternion, local.quaternion)),
      };
    }
    placed.set(body.id, world);
    return world;
  }

  return body => place(body, new Set());
}

function resolveBody(
  body: SceneBody,
  { position, quaternion }: WorldTransform,
  values: ParameterValues,
): ResolvedBody {
  const where = `bodies/${body.id}`;
  const { mass, linearVelocity, angularVelocityDeg } = body;
  const resolved: ResolvedBody = {
    id: body.id,
    type: body.type,
    transform: { position, rotation: { quaternion } },
    colliders: body.colliders.map(collider => ({
      ...structuredClone(collider),
      local: structuredClone(collider.local ?? {}),
    })),
  };
  if (mass !== undefined) resolved.mass = resolveNumber(mass, values, `${where}/mass`);
  if (linearVelocity) {
    resolved.linearVelocity = resolveVector(linearVelocity, values, `${where}/linearVelocity`);
  }
  if (angularVelocityDeg) {
    resolved.angularVelocityDeg = resolveVector(
      angularVelocityDeg,
      values,
      `${where}/angularVelocityDeg`,
    );
  }
  return Object.assign(
    resolved,
    structuredClone(
      pickPresent(body, [
        "centerOfMass",
        "lockTranslation",
        "lockRotation",
        "linearDamping",
        "angularDamping",
      ]),
    ),
  );
}

export function resolveCircuit(circuit: CircuitDocument, values: ParameterValues): ResolvedCircuit {
  return {
    ground: circuit.ground,
    nodes: circuit.nodes.map(node => node.id),
    components: circuit.components.map(component => {
      const { id } = component;
      const number = (value: Bindable, member: string) =>
        resolveNumber(value, values, `components/${id}/${member}`);
      switch (component.type) {
        case "voltage-source": {
          const { type, ports, voltage } = component;
          return { id, type, ports: { ...ports }, voltage: number(voltage, "voltage") };
        }
        case "resistor": {
          const { type, ports, resistance } = component;
          return { id, type, ports: { ...ports }, resistance: number(resistance, "resistance") };
        }
        case "switch": {
          const { type, ports, closed } = component;
          return { id, type, ports: { ...ports }, closed: number(closed, "closed") };
        }
        default: {
          const { type, ports } = component;
          return { id, type, ports: { ...ports } };
        }
      }
    }),
  };
}

export function resolveMechanism(
  mechanism: MechanismDocument,
  values: ParameterValues,
): ResolvedMechanism {
  const { ground, frame, links, joints, drivers } = mechanism;
  return {
    ground,
    frame: {
      position: resolveVector(frame.position, values, "frame/position"),
      rotation: resolveRotation(frame.rotation, values, "frame/rotation"),
    },
    links: links.map(({ id, points, guess }) => ({
      id,
      points: Object.fromEntries(
        Object.entries(points).map(([name, point]) => [
          name,
          resolveVector(point, values, `links/${id}/points/${name}`),
        ]),
      ),
      ...(guess ? { guess: structuredClone(guess) } : {}),
    })),
    joints: structuredClone(joints),
    drivers: (drivers ?? []).map(({ id, type, joint, startDeg, speedDegPerSecond }) => ({
      id,
      type,
      joint,
      startDeg: resolveNumber(startDeg, values, `drivers/${id}/startDeg`),
      speedDegPerSecond: resolveNumber(
        speedDegPerSecond,
        values,
        `drivers/${id}/speedDegPerSecond`,
      ),
    })),
  };
}

export interface ResolvedLogic {
  components: Omit<LogicComponent<number>, "nameKey" | "kind">[];
  wires: LogicWire[];
  schedule: LogicEvent<number>[];
}

export function resolveLogic(logic: LogicDocument, values: ParameterValues): ResolvedLogic {
  return {
    components: logic.components.map(({ id, type, inputs, initial, periodSeconds }) => {
      const number = (value: Bindable, member: string) =>
        resolveNumber(value, values, `components/${id}/${member}`);
      return {
        id,
        type,
        ...(inputs === undefined ? {} : { inputs }),
        ...(initial === undefined ? {} : { initial: number(initial, "initial") >= 0.5 ? 1 : 0 }),
        ...(periodSeconds === undefined
          ? {}
          : { periodSeconds: number(periodSeconds, "periodSeconds") }),
      };
    }),
    wires: logic.wires.map(({ id, from, to }) => ({ id, from: { ...from }, to: { ...to } })),
    schedule: (logic.schedule ?? []).map(({ at, input, value }, i) => ({
      at: resolveNumber(at, values, `schedule/${i}/at`),
      input,
      value,
    })),
  };
}

/**
 * The design with every parameter reference replaced by its value. Parts without any are those of the
 * given design itself, which therefore must not be changed: lessons are checked with many values.
 */
export function resolveDesignParams<Design extends object>(
  design: Design,
  values: ParameterValues,
  where = "design",
): Design {
  const way = [where];
  const fillIn = (value: object): unknown => {
    if (isBinding(value)) return referredValue(value, values, way.join("/"));
    let filled = value;
    for (const name of Object.keys(value)) {
      const member = (value as Readonly<Record<string, unknown>>)[name];
      if (typeof member !== "object" || member === null) continue;
      way.push(name);
      const result = fillIn(member);
      way.pop();
      if (result === member) continue;
      if (filled === value) filled = Array.isArray(value) ? [...value] : { ...value };
      // an assignment to `__proto__` would do something else
      Object.defineProperty(filled, name, { value: result });
    }
    return filled;
  };
  return fillIn(design) as Design;
}

/** A scene for the 3D view, in which the links of a mechanism are bodies too. */
export type VisualScene = Omit<SceneDocument, "bodies" | "visuals"> & {
  bodies?: (SceneBody | { id: string; link: true })[];
  visuals: ResolvedVisual[];
};

export type ResolvedVisual = Omit<SceneVisual, "scale" | "local"> & {
  scale?: Vector3;
  local?: { position?: Vector3; rotation?: { eulerDeg: Vector3 } };
};

/**
 * Resolves the links and parameters in a scene's visuals. Returns the scene itself when there are
 * none.
 */
export function resolveVisualLinks(
  scene: SceneDocument,
  mechanism: MechanismDocument | null,
  values: ParameterValues,
): VisualScene {
  if (!mechanism && !visualsUseParams(scene) && !scene.visuals.some(visual => visual.link)) {
    return scene as VisualScene; // holds no reference, as just tested
  }
  const links = (mechanism?.links ?? []).map(({ id }) => ({ id, link: true as const }));
  return {
    ...scene,
    bodies: [...(scene.bodies ?? []), ...links],
    visuals: scene.visuals.map(({ scale, local, ...visual }): ResolvedVisual => {
      const where = `visuals/${visual.id}`;
      const { position, ...turned } = local ?? {};
      return {
        ...visual,
        ...(visual.link === undefined ? {} : { body: visual.link }),
        ...(scale ? { scale: resolveVector(scale, values, `${where}/scale`) } : {}),
        ...(local
          ? {
              local: {
                ...(position
                  ? { position: resolveVector(position, values, `${where}/local/position`) }
                  : {}),
                ...turned,
              },
            }
          : {}),
      };
    }),
  };
}

/** Whether a change of the parameters can move or resize a visual. */
export function visualsUseParams(scene: SceneDocument): boolean {
  return scene.visuals.some(({ scale, local }) =>
    [...(scale ?? []), ...(local?.position ?? [])].some(isParamRef),
  );
}

/** Copies the named members that exist, because an absent one must stay absent. */
function pickPresent<T extends object, K extends keyof T>(from: T, names: K[]): Pick<T, K> {
  return Object.fromEntries(
    names.filter(name => Object.hasOwn(from, name)).map(name => [name, from[name]]),
  ) as Pick<T, K>;
}
