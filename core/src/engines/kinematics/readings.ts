/*
 * Turns the solved coordinates of a planar mechanism and their first two time derivatives into
 * what is reported for links and joints. Link readings pass through the mechanism's frame, which
 * carries the plane into the world, while joint readings are relative and stay in the plane. Every
 * link owns three coordinates in its slot, x, y and the turning angle, and the same slot indexes
 * `q`, `qd` and `qdd`.
 */
import {
  addVectors,
  multiplyQuaternions,
  rotateByQuaternion,
  type Vector3,
} from "../../protocol/math.ts";
import type { BodyState, JointState } from "../../protocol/messages.ts";
import { at, type Coordinates } from "./constraints.ts";
import type { Joint, Mechanism } from "./mechanism.ts";
import type { MotionState } from "./motion.ts";

/** The links in the world, the ground included. */
export function readBodies({ links, frame }: Mechanism, { q, qd }: MotionState): BodyState[] {
  const { position, rotation } = frame;
  return links.map(({ id, slot }) => {
    // A quaternion holds the sine and cosine of half the angle, so a link turned by 90° gives z =
    // w = 0.707.
    const half = at(q, slot, 2) / 2;
    const place: Vector3 = [at(q, slot, 0), at(q, slot, 1), 0];
    const velocity: Vector3 = [at(qd, slot, 0), at(qd, slot, 1), 0];
    return {
      id,
      position: addVectors(position, rotateByQuaternion(rotation, place)),
      rotation: multiplyQuaternions(rotation, [0, 0, Math.sin(half), Math.cos(half)]),
      linearVelocity: rotateByQuaternion(rotation, velocity),
      angularVelocity: rotateByQuaternion(rotation, [0, 0, at(qd, slot, 2)]),
    };
  });
}

export function readJoints(mechanism: Mechanism, state: MotionState): Record<string, JointState> {
  const readings: Record<string, JointState> = {};
  for (const joint of mechanism.joints) readings[joint.id] = readJoint(mechanism, joint, state);
  return readings;
}

function readJoint({ links }: Mechanism, joint: Joint, { q, qd, qdd }: MotionState): JointState {
  const { type, sign } = joint;
  const slotA = links[joint.a]!.slot;
  const slotB = links[joint.b]!.slot;
  if (type === "fixed") return { position: 0, velocity: 0, acceleration: 0 };
  if (type === "revolute") {
    // Only differences count, so turning both links together leaves the reading unchanged, and
    // full turns add up because nothing wraps the angle.
    return {
      position: sign * (at(q, slotB, 2) - at(q, slotA, 2)),
      velocity: sign * (at(qd, slotB, 2) - at(qd, slotA, 2)),
      acceleration: sign * (at(qdd, slotB, 2) - at(qdd, slotA, 2)),
    };
  }

  // the vector from a's point to b's with its derivatives, then its component along the turning
  // axis
  const a = pointMotion(joint.pa, slotA, q, qd, qdd);
  const b = pointMotion(joint.pb, slotB, q, qd, qdd);
  const [sx, sy, vx, vy, ax, ay] = b.map((value, i) => value - a[i]!) as PointMotion;
  // The axis is fixed in link a, so its direction turns with that link's angle, speed and
  // acceleration.
  const phi = at(q, slotA, 2);
  const omega = at(qd, slotA, 2);
  const alpha = at(qdd, slotA, 2);
  const [ux, uy] = joint.direction;
  const x = Math.cos(phi) * ux - Math.sin(phi) * uy;
  const y = Math.sin(phi) * ux + Math.cos(phi) * uy;
  const [turningX, turningY] = [-y * omega, x * omega];
  // The product rule for axis · vector. With the axis along x, omega = 2 and the vector (3, 4),
  // the turning alone adds 2 · 4 = 8 to the velocity and -4 · 3 = -12 to the acceleration.
  return {
    position: x * sx + y * sy,
    velocity: turningX * sx + turningY * sy + x * vx + y * vy,
    acceleration:
      (-y * alpha - x * omega * omega) * sx +
      (x * alpha - y * omega * omega) * sy +
      2 * (turningX * vx + turningY * vy) +
      x * ax +
      y * ay,
  };
}

type PointMotion = [x: number, y: number, vx: number, vy: number, ax: number, ay: number];

/** Where a link's point is in the plane, its velocity and its acceleration. */
function pointMotion(
  [px, py]: Joint["pa"],
  slot: number,
  q: Coordinates,
  qd: Coordinates,
  qdd: Coordinates,
): PointMotion {
  const phi = at(q, slot, 2);
  const omega = at(qd, slot, 2);
  const alpha = at(qdd, slot, 2);
  const x = Math.cos(phi) * px - Math.sin(phi) * py;
  const y = Math.sin(phi) * px + Math.cos(phi) * py;
  // For the offset (1, 0) on a link turning at 2 about a resting origin, the velocity is (0, 2)
  // and the acceleration (-4, alpha).
  return [
    at(q, slot, 0) + x,
    at(q, slot, 1) + y,
    at(qd, slot, 0) - y * omega,
    at(qd, slot, 1) + x * omega,
    at(qdd, slot, 0) - y * alpha - x * omega * omega,
    at(qdd, slot, 1) + x * alpha - y * omega * omega,
  ];
}
