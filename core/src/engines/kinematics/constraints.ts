import type { Mechanism } from "./mechanism.ts";

/**
 * One number for each coordinate of the moving links. Plain arrays, because every tick allocates
 * some and small typed arrays cost more to allocate and to collect.
 */
export type Coordinates = readonly number[];

/**
 * The equations that the joints and the driver put on the links' poses, and their derivatives.
 *
 * Coordinates are x, y and angle of every moving link, three in a row. A vector is turned by a
 * link's angle, and its derivative by that angle is the turned vector a quarter turn on.
 */
export class Constraints {
  /** The value of each equation after `evaluate`; 0 where it holds. */
  readonly residuals: Float64Array;
  /** The derivatives of the residuals by the coordinates, row by row, after `evaluate`. */
  readonly jacobian: Float64Array;

  private readonly cos: Float64Array;
  private readonly sin: Float64Array;
  /**
   * For each joint the offsets of its two points from their links' origins, and the vector from a's
   * point to b's: ax, ay, bx, by, dx, dy.
   */
  private readonly arms: Float64Array;

  constructor(private readonly mechanism: Mechanism) {
    const { size, links, joints } = mechanism;
    this.residuals = new Float64Array(size);
    this.jacobian = new Float64Array(size * size);
    this.cos = new Float64Array(links.length).fill(1);
    this.sin = new Float64Array(links.length);
    this.arms = new Float64Array(6 * joints.length);
  }

  /** Computes the equations at the coordinates with the driven joint at `driverAngle`. */
  evaluate(q: Coordinates, driverAngle: number): void {
    const { joints, links, driver, size } = this.mechanism;
    const { residuals, jacobian, cos, sin, arms } = this;
    jacobian.fill(0);
    for (let i = 0; i < links.length; i++) {
      const phi = at(q, links[i]!.slot, 2);
      cos[i] = Math.cos(phi);
      sin[i] = Math.sin(phi);
    }
    let row = 0;
    for (let i = 0; i < joints.length; i++) {
      const { type, a, b, pa, pb, direction, rel } = joints[i]!;
      const slotA = links[a]!.slot;
      const slotB = links[b]!.slot;
      const ca = cos[a]!;
      const na = sin[a]!;
      const ax = ca * pa[0] - na * pa[1];
      const ay = na * pa[0] + ca * pa[1];
      const bx = cos[b]! * pb[0] - sin[b]! * pb[1];
      const by = sin[b]! * pb[0] + cos[b]! * pb[1];
      const dx = at(q, slotB, 0) + bx - at(q, slotA, 0) - ax;
      const dy = at(q, slotB, 1) + by - at(q, slotA, 1) - ay;
      arms[6 * i] = ax;
      arms[6 * i + 1] = ay;
      arms[6 * i + 2] = bx;
      arms[6 * i + 3] = by;
      arms[6 * i + 4] = dx;
      arms[6 * i + 5] = dy;
      if (type === "prismatic") {
        // b's point may leave a's only along the axis, whose normal is (wx, wy)
        const wx = -ca * direction[1] - na * direction[0];
        const wy = -na * direction[1] + ca * direction[0];
        residuals[row] = wx * dx + wy * dy;
        if (slotB >= 0) {
          const entry = row * size + 3 * slotB;
          jacobian[entry] = wx;
          jacobian[entry + 1] = wy;
          jacobian[entry + 2] = wy * bx - wx * by;
        }
        if (slotA >= 0) {
          const entry = row * size + 3 * slotA;
          jacobian[entry] = -wx;
          jacobian[entry + 1] = -wy;
          jacobian[entry + 2] = wx * dy - wy * dx - (wy * ax - wx * ay);
        }
        row++;
      } else {
        residuals[row] = -dx;
        residuals[row + 1] = -dy;
        if (slotA >= 0) {
          const entry = row * size + 3 * slotA;
          jacobian[entry] = 1;
          jacobian[entry + 2] = -ay;
          jacobian[entry + size + 1] = 1;
          jacobian[entry + size + 2] = ax;
        }
        if (slotB >= 0) {
          const entry = row * size + 3 * slotB;
          jacobian[entry] = -1;
          jacobian[entry + 2] = by;
          jacobian[entry + size + 1] = -1;
          jacobian[entry + size + 2] = -bx;
        }
        row += 2;
      }
      if (type !== "revolute") {
        // links that are held at an angle may have made different numbers of whole turns
        const off = at(q, slotB, 2) - at(q, slotA, 2) - rel;
        residuals[row] = off - wholeTurn * Math.round(off / wholeTurn);
        if (slotB >= 0) jacobian[row * size + 3 * slotB + 2] = 1;
        if (slotA >= 0) jacobian[row * size + 3 * slotA + 2] = -1;
        row++;
      }
    }
    if (driver) {
      const { a, b, sign } = joints[driver.joint]!;
      const [slotA, slotB] = [links[a]!.slot, links[b]!.slot];
      residuals[row] = sign * (at(q, slotB, 2) - at(q, slotA, 2)) - driverAngle;
      if (slotB >= 0) jacobian[row * size + 3 * slotB + 2] = sign;
      if (slotA >= 0) jacobian[row * size + 3 * slotA + 2] = -sign;
    }
  }

  /**
   * Writes the right-hand side for the accelerations in the pose evaluated last: the part of each
   * equation's second derivative that comes from the links' velocities.
   */
  accelerationTerms(qd: Coordinates, terms: Float64Array): void {
    const { joints, links } = this.mechanism;
    const { cos, sin, arms } = this;
    terms.fill(0);
    let row = 0;
    for (let i = 0; i < joints.length; i++) {
      const { type, a, b, direction } = joints[i]!;
      const ax = arms[6 * i]!;
      const ay = arms[6 * i + 1]!;
      const bx = arms[6 * i + 2]!;
      const by = arms[6 * i + 3]!;
      const slotA = links[a]!.slot;
      const slotB = links[b]!.slot;
      const omegaA = at(qd, slotA, 2);
      const omegaB = at(qd, slotB, 2);
      const squareA = omegaA * omegaA;
      const squareB = omegaB * omegaB;
      if (type !== "prismatic") {
        terms[row] = ax * squareA - bx * squareB;
        terms[row + 1] = ay * squareA - by * squareB;
        row += type === "fixed" ? 3 : 2;
        continue;
      }
      const wx = -cos[a]! * direction[1] - sin[a]! * direction[0];
      const wy = -sin[a]! * direction[1] + cos[a]! * direction[0];
      const dx = arms[6 * i + 4]!;
      const dy = arms[6 * i + 5]!;
      // the velocity of b's point relative to a's
      const ex = at(qd, slotB, 0) - by * omegaB - at(qd, slotA, 0) + ay * omegaA;
      const ey = at(qd, slotB, 1) + bx * omegaB - at(qd, slotA, 1) - ax * omegaA;
      terms[row] =
        (wx * dx + wy * dy) * squareA -
        2 * (wx * ey - wy * ex) * omegaA +
        (wx * bx + wy * by) * squareB -
        (wx * ax + wy * ay) * squareA;
      row += 2;
    }
  }
}

const wholeTurn = 2 * Math.PI;

/** A link's x (0), y (1) or angle (2), or their derivatives; the ground, slot -1, stays at 0. */
export function at(coordinates: Coordinates, slot: number, which: 0 | 1 | 2): number {
  return slot < 0 ? 0 : coordinates[3 * slot + which]!;
}
