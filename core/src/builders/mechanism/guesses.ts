import type {
  MechanismDesign,
  MechanismDesignJoint,
  MechanismPart,
  MechanismPointRef,
} from "../../lesson/builderTasks.ts";
import { radiansPerDegree } from "../../protocol/math.ts";
import { guideAngle } from "./compile.ts";
import { findPart, orientJoint } from "./joints.ts";
import { type PlanePose, partPoints } from "./plane.ts";

/** The places of moving parts by their id. */
export type PoseMap = ReadonlyMap<string, PlanePose>;
type Point = readonly [x: number, y: number];

/**
 * Returns start places from which an assembly may succeed where the drawn ones fail. The parts are
 * laid out from the supports outwards, first with their drawn angles, then with random ones from a
 * fixed seed. After the first layout come the two ways of closing its loop.
 */
export function guessPoses(
  design: MechanismDesign,
  used: readonly string[],
  driveDeg: number,
  trials: number,
): PoseMap[] {
  const random = seededRandom();
  const moving = used.flatMap(id => {
    const part = findPart(design, id);
    return part && part.type !== "support" ? [part] : [];
  });
  const layouts = Array.from({ length: trials }, (_, trial) => {
    const angles = moving.map(({ id, angleDeg }): [string, number] => [
      id,
      trial === 0 ? angleDeg : angleDeg + 300 * random() - 150,
    ]);
    return layOut(design, new Map(angles), driveDeg);
  });
  const [first, ...others] = layouts;
  return first ? [first, ...loopClosures(design, first), ...others] : [];
}

function seededRandom(): () => number {
  let state = 12345;
  return () => {
    // the product exceeds what a double holds exactly, and its rounding is part of the sequence
    state = (state * 1103515245 + 12345) % 2 ** 31;
    return state / 2 ** 31;
  };
}

/** Places part after part so that its joint meets the one placed before it. */
function layOut(
  design: MechanismDesign,
  angles: ReadonlyMap<string, number>,
  driveDeg: number,
): PoseMap {
  const joints = design.joints.map(joint => orientJoint(design, joint));
  const poses = new Map<string, PlanePose>();
  const place = (joint: MechanismDesignJoint, from: MechanismPointRef, to: MechanismPointRef) => {
    const there = worldPoint(design, poses, from);
    const part = findPart(design, to.part);
    if (!there || !part || part.type === "support" || poses.has(part.id)) return;
    const before = poses.get(from.part)?.angleDeg ?? 0;
    const way = from === joint.a ? 1 : -1;
    let angleDeg = angles.get(part.id) ?? part.angleDeg;
    if (joint.type === "fixed") angleDeg = before + way * (joint.angleDeg ?? 0);
    else if (joint.type === "prismatic") angleDeg = before + way * guideAngle(design, joint);
    else if (joint.id === design.driver?.joint) angleDeg = before + way * driveDeg;
    poses.set(part.id, poseAt(there, localPoint(part, to.point), angleDeg));
  };

  // a slide says little about where its slider is, so it places a part only when nothing else does
  for (const slidesToo of [false, true]) {
    for (let before = -1; before < poses.size; ) {
      before = poses.size;
      for (const joint of joints) {
        if (joint.type === "prismatic" && !slidesToo) continue;
        place(joint, joint.a, joint.b);
        place(joint, joint.b, joint.a);
      }
    }
  }
  return poses;
}

/**
 * The two ways in which a pair of links meets at the joint that the layout left open: the joint is
 * where the circles around the links' other pivots cross.
 */
function loopClosures(design: MechanismDesign, poses: PoseMap): PoseMap[] {
  const pivots = design.joints.filter(({ type }) => type === "revolute");
  /** The part's first other pivot, unless it leads to the same neighbour. */
  const hold = (joint: MechanismDesignJoint, own: MechanismPointRef, other: MechanismPointRef) => {
    const pivot = pivots.find(
      ({ id, a, b }) => id !== joint.id && (a.part === own.part || b.part === own.part),
    );
    const part = findPart(design, own.part);
    if (!pivot || !part) return undefined;
    const [near, far] = pivot.a.part === own.part ? [pivot.a, pivot.b] : [pivot.b, pivot.a];
    const at = far.part === other.part ? undefined : worldPoint(design, poses, far);
    if (!at) return undefined;
    const [from, to] = [localPoint(part, near.point), localPoint(part, own.point)];
    return { part, at, from, reach: [to[0] - from[0], to[1] - from[1]] as const };
  };

  for (const joint of pivots) {
    const [endA, endB] = [worldPoint(design, poses, joint.a), worldPoint(design, poses, joint.b)];
    const betweenMoving = poses.has(joint.a.part) && poses.has(joint.b.part);
    if (!betweenMoving || !endA || !endB || distance(endA, endB) <= 1e-9) continue;
    const holds = [hold(joint, joint.a, joint.b), hold(joint, joint.b, joint.a)] as const;
    const [one, two] = holds;
    if (!one || !two) continue;

    // where the two circles cross
    const [g, h] = [Math.hypot(...one.reach), Math.hypot(...two.reach)];
    const d = distance(one.at, two.at);
    if (!(d > 1e-9 && Math.abs(g - h) <= d && d <= g + h)) return [];
    const [ex, ey] = [(two.at[0] - one.at[0]) / d, (two.at[1] - one.at[1]) / d];
    const along = (g * g - h * h + d * d) / (2 * d);
    const across = Math.sqrt(Math.max(0, g * g - along * along));
    return [across, -across].map(side => {
      const x = one.at[0] + along * ex - side * ey;
      const y = one.at[1] + along * ey + side * ex;
      const closed = new Map(poses);
      for (const { part, at, from, reach } of [one, two]) {
        const turn = Math.atan2(y - at[1], x - at[0]) - Math.atan2(reach[1], reach[0]);
        closed.set(part.id, poseAt(at, from, turn / radiansPerDegree));
      }
      return closed;
    });
  }
  return [];
}

/** A support counts as lying at the origin with its pin at its place. */
function localPoint(part: MechanismPart, point: MechanismPointRef["point"]): Point {
  if (part.type === "support") return [part.x, part.y];
  return partPoints(part).get(point) ?? [0, 0];
}

/** Where a point is in the plane; undefined while its part has no place. */
function worldPoint(
  design: MechanismDesign,
  poses: PoseMap,
  { part: id, point }: MechanismPointRef,
): Point | undefined {
  const part = findPart(design, id);
  const pose = part?.type === "support" ? { x: 0, y: 0, angleDeg: 0 } : poses.get(id);
  if (!part || !pose) return undefined;
  const [dx, dy] = turned(localPoint(part, point), pose.angleDeg);
  return [pose.x + dx, pose.y + dy];
}

/** The pose of a part whose local point lies at `there`. */
function poseAt(there: Point, local: Point, angleDeg: number): PlanePose {
  const [dx, dy] = turned(local, angleDeg);
  return { x: there[0] - dx, y: there[1] - dy, angleDeg };
}

function turned([x, y]: Point, angleDeg: number): Point {
  const [cos, sin] = [Math.cos(angleDeg * radiansPerDegree), Math.sin(angleDeg * radiansPerDegree)];
  return [cos * x - sin * y, sin * x + cos * y];
}

const distance = (a: Point, b: Point) => Math.hypot(a[0] - b[0], a[1] - b[1]);
