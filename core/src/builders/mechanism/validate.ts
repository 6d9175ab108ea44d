/*
 * Decides whether a learner's mechanism design can be used for a task, and reports the first thing
 * wrong with it. The checks go from the outside in: the shape and size of the document, then its
 * parts, its joints, the motor and last the traced points. Accepted parts and joints go into maps
 * by id, and later steps look up their references there, so this order matters. Malformed or
 * unoffered content comes back as an invalid design, while some mistakes in joining or driving
 * parts get codes of their own that name the parts and joints concerned.
 */
import type {
  MechanismBuilderTask,
  MechanismDesign,
  MechanismDesignJoint,
  MechanismPart,
  MechanismPointRef,
} from "../../lesson/builderTasks.ts";
import { asText, type BuilderIssue, invalidDesign, isDesignId, unknownField } from "../common.ts";
import { canSlide, hasPoint, joinedPoints } from "./joints.ts";
import {
  type MechanismOffer,
  maxMechanismJoints,
  maxMechanismParts,
  mechanismLimits,
} from "./offer.ts";
import { findPlane } from "./plane.ts";

/** The id of the link that stands still; no part may have it. */
export const groundId = "ground";

type Parts = ReadonlyMap<string, MechanismPart>;

/**
 * Checks a learner's design, which may come from a file and hold anything. Returns the issues of
 * the first fault, or an empty list.
 */
export function validateMechanismDesign(
  design: MechanismDesign,
  task: MechanismBuilderTask,
  offer: MechanismOffer,
): BuilderIssue[] {
  // The design may be null or lack its lists, hence the `?.` and the array checks before anything
  // reads a length or loops.
  if (design?.version !== 1 || !Array.isArray(design.parts) || !Array.isArray(design.joints)) {
    return invalidDesign("not a mechanism design (version 1)");
  }
  const known = ["version", "plane", "parts", "joints", "driver", "traces"];
  const stranger = unknownField(design, known);
  if (stranger !== undefined) return invalidDesign(`unknown field '${stranger}'`);
  if (!findPlane(task, design.plane)) {
    return invalidDesign(`unknown working plane ${JSON.stringify(design.plane)}`);
  }
  // The sizes are checked before the loops, which also bounds the recount of parts that each round
  // makes below.
  const [mostParts, mostJoints] = [maxMechanismParts(offer), maxMechanismJoints(task)];
  if (design.parts.length > mostParts) return invalidDesign(`more than ${mostParts} parts`);
  if (design.joints.length > mostJoints) return invalidDesign(`more than ${mostJoints} joints`);

  const parts = new Map<string, MechanismPart>();
  for (const part of design.parts) {
    // A null entry gives an undefined id here instead of throwing.
    const id: unknown = part?.id;
    if (!isDesignId(id) || id === groundId || parts.has(id)) {
      return invalidDesign(`bad or duplicate part id ${JSON.stringify(id)}`);
    }
    parts.set(id, part);
    // The part is already in the map, so the count includes it: with a maximum of 2, the third
    // part of a type counts 3 and is refused.
    const count = Array.from(parts.values()).filter(({ type }) => type === part.type).length;
    const fault = partFault(part, count, task, offer);
    if (fault !== null) return invalidDesign(fault, [id]);
  }

  const joints = new Map<string, MechanismDesignJoint>();
  const joined = new Set<string>();
  for (const joint of design.joints) {
    const id: unknown = joint?.id;
    // Joints share one set of names with the parts and the ground, so an id alone tells what is
    // meant.
    if (!isDesignId(id) || id === groundId || parts.has(id) || joints.has(id)) {
      return invalidDesign(`bad or duplicate joint id ${JSON.stringify(id)}`);
    }
    // The joint's points are noted only after its check; noted before, every joint would be a
    // duplicate of itself.
    const issues = jointIssues(joint, parts, joined, offer);
    if (issues.length > 0) return issues;
    joints.set(id, joint);
    joined.add(joinedPoints(joint));
  }

  const issues = driverIssues(design, joints, task, offer);
  return issues.length > 0 ? issues : traceIssues(design.traces, parts);
}

/** Returns what is wrong with a part, or null. `count` is how many of its type there are so far. */
function partFault(
  part: MechanismPart,
  count: number,
  { area }: MechanismBuilderTask,
  offer: MechanismOffer,
): string | null {
  const stranger = unknownField(part, ["id", "type", "x", "y", "angleDeg", "length"]);
  if (stranger !== undefined) return `unknown field '${stranger}'`;
  const { type, x, y, angleDeg, length } = part;
  const entry = offer.parts.find(offered => offered.type === type);
  if (!entry) return `part type '${asText(type)}' is not offered by this lesson or engine`;
  if (count > entry.max) return `at most ${entry.max} part(s) of type ${type}`;
  const { coordinate, angle } = mechanismLimits;
  // This has to come before the area check, which compares the coordinates as numbers.
  if (!within(x, coordinate) || !within(y, coordinate) || !within(angleDeg, angle)) {
    return "position or angle out of range";
  }
  // Index 0 of the area's corners goes with x and index 1 with y; the border itself counts as
  // inside. Only supports are held to this area, other parts just to the general coordinate limit.
  const inArea = [x, y].every((at, i) => at >= area.min[i]! && at <= area.max[i]!);
  if (type === "support" && !inArea) return "a support must stay inside the working area";
  if (type !== "link") return length === undefined ? null : "only links have a length";
  // An offered link without a length range allows no length at all. `Number.isFinite` doesn't
  // convert, so the text "3" is refused too; `Number()` is there for the type checker.
  const allowed =
    entry.length &&
    Number.isFinite(length) &&
    Number(length) >= entry.length.min &&
    Number(length) <= entry.length.max;
  return allowed ? null : `length ${asText(length)} is not allowed`;
}

/** `joined` are the pairs of points that earlier joints connect. */
function jointIssues(
  joint: MechanismDesignJoint,
  parts: Parts,
  joined: ReadonlySet<string>,
  offer: MechanismOffer,
): BuilderIssue[] {
  const { id, type, a, b, angleDeg } = joint;
  const stranger = unknownField(joint, ["id", "type", "a", "b", "angleDeg"]);
  if (stranger !== undefined) return invalidDesign(`unknown field '${stranger}'`);
  const refuse = (code: string, concerned: string[]): BuilderIssue[] => [
    { severity: "error", code, parts: concerned, joints: [id] },
  ];
  // These types are looked for before the offer is, so they give their own code even where the
  // offer lacks them.
  const spatial = ["spherical", "universal", "cylindrical", "screw", "planar"];
  if (spatial.includes(type)) return refuse("spatial_joint", []);
  if (!offer.joints.includes(type)) {
    return invalidDesign(`joint type '${asText(type)}' is not offered by this lesson or engine`);
  }
  const [partA, partB] = [pointOwner(a, parts), pointOwner(b, parts)];
  if (!partA || !partB) return invalidDesign(`joint ${id} ends at an unknown point`);
  // Both ends come from the same map, so comparing the objects is enough to find a joint between
  // two points of one part.
  if (partA === partB) return refuse("joint_self", [a.part]);
  const ends = [a.part, b.part];
  if (partA.type === "support" && partB.type === "support") return refuse("joint_ground", ends);
  if (type === "prismatic" && !canSlide(partA, partB)) return refuse("slide_needs_slider", ends);
  // A fixed joint must state its angle, and a joint of another type mustn't have the field at all.
  const angleFits =
    type === "fixed" ? within(angleDeg, mechanismLimits.angle) : angleDeg === undefined;
  if (!angleFits) return invalidDesign("angleDeg belongs to fixed joints only (a number)");
  return joined.has(joinedPoints(joint)) ? refuse("joint_duplicate", ends) : [];
}

function driverIssues(
  { driver }: MechanismDesign,
  joints: ReadonlyMap<string, MechanismDesignJoint>,
  task: MechanismBuilderTask,
  offer: MechanismOffer,
): BuilderIssue[] {
  if (driver === null) return [];
  // A design has to say outright that it has no motor; leaving the field out is a fault, whereas
  // `traces` may be absent.
  if (driver === undefined) {
    return invalidDesign("missing 'driver' (null when there is no motor)");
  }
  if (!offer.driver) return invalidDesign("this lesson or engine offers no motor");
  if (!hasOnly(driver, ["joint", "startDeg", "speedDegPerSecond"])) {
    return invalidDesign("bad motor");
  }
  const { startDeg, speedDegPerSecond: speed } = driver;
  const joint = joints.get(driver.joint);
  if (!joint) return invalidDesign("the motor names an unknown joint");
  if (joint.type !== "revolute") {
    const parts = [joint.a.part, joint.b.part];
    return [{ severity: "error", code: "driver_joint", parts, joints: [joint.id] }];
  }
  const fastest = mechanismLimits.speed;
  // The task's own range can only narrow the general limit, because `within` is tested as well.
  // Without one, the speed may be anything from -fastest to fastest.
  const { min, max } = task.driver?.speed ?? { min: -fastest, max: fastest };
  if (!within(speed, fastest) || speed < min || speed > max) {
    return invalidDesign(`motor speed ${asText(speed)} is not allowed`);
  }
  if (!within(startDeg, mechanismLimits.angle)) return invalidDesign("motor angle out of range");
  return [];
}

function traceIssues(traces: MechanismDesign["traces"], parts: Parts): BuilderIssue[] {
  if (traces === undefined) return [];
  const most = mechanismLimits.traces;
  if (!Array.isArray(traces) || traces.length > most) {
    return invalidDesign(`more than ${most} traced points`);
  }
  const sound = traces.every(point => pointOwner(point, parts));
  // This is a function so that it runs only once all points are known to be sound; taking a null
  // entry apart would throw.
  const distinct = () => new Set(traces.map(({ part, point }) => `${part}.${point}`));
  return sound && distinct().size === traces.length ? [] : invalidDesign("bad traced point");
}

/** Returns the part of a point reference, or undefined when there is no such point. */
function pointOwner(end: MechanismPointRef, parts: Parts): MechanismPart | undefined {
  // The end may be anything, even null, so its shape is checked before its members are read.
  if (!hasOnly(end, ["part", "point"])) return undefined;
  const part = parts.get(end.part);
  return part && hasPoint(part, end.point) ? part : undefined;
}

/**
 * Fields may still be missing; callers find that out when they use the values.
 */
function hasOnly(value: unknown, known: readonly string[]): boolean {
  return typeof value === "object" && value !== null && unknownField(value, known) === undefined;
}

/** Whether the value is a number of at most this size. */
function within(value: unknown, limit: number): value is number {
  // NaN, infinities and numbers written as text fail the first test. The limit itself is allowed
  // on both sides: with 10, -10 passes and 10.5 doesn't.
  return Number.isFinite(value) && Math.abs(value as number) <= limit;
}
