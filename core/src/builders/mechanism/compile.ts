import type {
  JointEnd,
  MechanismDocument,
  MechanismJoint,
  MechanismLink,
} from "../../documents/mechanism.ts";
import type {
  MechanismBuilderTask,
  MechanismDesign,
  MechanismDesignJoint,
  MechanismPart,
  MechanismPointRef,
} from "../../lesson/builderTasks.ts";
import type { Vector3 } from "../../protocol/math.ts";
import { reachable } from "../../protocol/reachable.ts";
import type { BuilderIssue } from "../common.ts";
import { findPart, orientJoint } from "./joints.ts";
import type { MechanismOffer } from "./offer.ts";
import { findPlane, type Pose, partPoints, planeFrame } from "./plane.ts";
import { groundId, validateMechanismDesign } from "./validate.ts";

/** The result of compiling a learner's design. */
export interface MechanismCompileResult {
  /** True when no issue is an error, so that the mechanism may be assembled. */
  ok: boolean;
  issues: BuilderIssue[];
  /** The mechanism for the engine, when it is ok. */
  mechanism: MechanismDocument<number> | null;
  /** The parts that a joint touches, and the others. */
  used: string[];
  unused: string[];
  /**
   * The degrees of freedom that the joints leave; null when an earlier error kept them from being
   * counted.
   */
  dof: number | null;
  /** Where the working plane is, even for an invalid design. */
  frame: Pose;
  /**
   * The same text for mechanisms that differ only in their parts' places and the motor's start
   * angle. Empty without a mechanism.
   */
  key: string;
}

/** Turns a learner's design into a mechanism for the engine and says what is wrong with it. */
export function compileMechanismDesign(
  design: MechanismDesign,
  task: MechanismBuilderTask,
  offer: MechanismOffer,
): MechanismCompileResult {
  const plane = findPlane(task, design?.plane) ?? task.planes[0];
  const result: MechanismCompileResult = {
    ok: false,
    issues: validateMechanismDesign(design, task, offer),
    mechanism: null,
    used: [],
    unused: [],
    dof: null,
    frame: planeFrame(plane),
    key: "",
  };
  const { issues } = result;
  if (issues.length > 0) return result;
  const fail = (code: string, parts: MechanismPart[], more: Partial<BuilderIssue> = {}) => {
    issues.push({ severity: "error", code, parts: parts.map(({ id }) => id), ...more });
    return result;
  };

  const { joints, driver } = design;
  const joined = new Set(joints.flatMap(({ a, b }) => [a.part, b.part]));
  const used = design.parts.filter(({ id }) => joined.has(id));
  result.used = used.map(({ id }) => id);
  result.unused = design.parts.filter(({ id }) => !joined.has(id)).map(({ id }) => id);
  if (result.unused.length > 0) {
    issues.push({ severity: "info", code: "unused_parts", parts: result.unused });
  }
  if (joints.length === 0) return fail("no_joints", []);
  const supports = used.filter(({ type }) => type === "support");
  const moving = used.filter(({ type }) => type !== "support");
  if (supports.length === 0) return fail("no_support", moving);
  const held = reachable(
    supports.map(({ id }) => id),
    joints.map(({ a, b }) => [a.part, b.part]),
  );
  const loose = moving.filter(({ id }) => !held.has(id));
  if (loose.length > 0) return fail("not_grounded", loose);

  const taken = joints.reduce((sum, { type }) => sum + (type === "fixed" ? 3 : 2), 0);
  const dof = 3 * moving.length - taken;
  result.dof = dof;
  if (dof < 0) return fail("over_constrained", moving, { data: { extra: -dof } });
  if (!driver) {
    return dof === 0 ? fail("locked", moving) : fail("no_driver", moving, { data: { dof } });
  }
  if (dof === 0) return fail("locked_driven", moving, { joints: [driver.joint] });
  if (dof > 1) return fail("extra_dof", moving, { data: { dof, free: dof - 1 } });

  const mechanism: MechanismDocument<number> = {
    schemaVersion: "0.1",
    ground: groundId,
    frame: structuredClone(plane?.frame ?? { position: [0, 0, 0] }),
    links: [groundLink(supports), ...moving.map(movingLink)],
    joints: joints.map(joint => engineJoint(design, joint)),
    drivers: [{ id: "motor", type: "rotation", ...driver }],
  };
  const key = JSON.stringify({
    f: mechanism.frame,
    l: mechanism.links.map(({ id, points }) => [id, points]),
    j: mechanism.joints,
    m: [driver.joint, driver.speedDegPerSecond],
  });
  return { ...result, ok: true, mechanism, key };
}

const groundPoint = (support: string) => `${support}_pin`;

/** All supports are one link that stands still. */
function groundLink(supports: readonly MechanismPart[]): MechanismLink<number> {
  const points = supports.map(({ id, x, y }): [string, Vector3] => [groundPoint(id), [x, y, 0]]);
  return { id: groundId, points: Object.fromEntries(points) };
}

function movingLink(part: MechanismPart): MechanismLink<number> {
  const { id, x, y, angleDeg } = part;
  const points = Array.from(partPoints(part), ([name, [px, py]]): [string, Vector3] => [
    name,
    [px, py, 0],
  ]);
  return {
    id,
    points: Object.fromEntries(points),
    guess: { position: [x, y, 0], angleDeg },
  };
}

function engineJoint(design: MechanismDesign, joint: MechanismDesignJoint): MechanismJoint {
  const oriented = orientJoint(design, joint);
  const { id, type, angleDeg = 0 } = oriented;
  const end = ({ part, point }: MechanismPointRef): JointEnd =>
    findPart(design, part)?.type === "support"
      ? { link: groundId, point: groundPoint(part) }
      : { link: part, point };
  const ends = { id, type, a: end(oriented.a), b: end(oriented.b) };
  if (type === "revolute") return { ...ends, axis: [0, 0, 1] };
  if (type === "fixed") return { ...ends, angleDeg };
  const guide = guideAngle(design, oriented);
  const radians = (guide * Math.PI) / 180;
  return { ...ends, axis: [Math.cos(radians), Math.sin(radians), 0], angleDeg: guide };
}

/**
 * The direction of an oriented slide in its guide's frame, in degrees: along a link, or the angle
 * of a support.
 */
export function guideAngle(
  design: Pick<MechanismDesign, "parts">,
  { a }: Pick<MechanismDesignJoint, "a">,
): number {
  const guide = findPart(design, a.part);
  return guide?.type === "support" ? guide.angleDeg : 0;
}
