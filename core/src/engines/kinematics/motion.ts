import { EngineError } from "../../protocol/engine.ts";
import { LuFactors, largestMagnitude } from "../linear.ts";
import { at, Constraints, type Coordinates } from "./constraints.ts";
import type { Joint, Mechanism } from "./mechanism.ts";
import { cannotAssemble, deadCentre } from "./refusals.ts";

/** Coordinates with their first and second derivatives at a time. Immutable. */
export interface MotionState {
  q: Coordinates;
  qd: Coordinates;
  qdd: Coordinates;
  t: number;
}

/**
 * Why there is no pose: the links don't meet ("apart"), or the equations are singular ("stuck").
 */
type Failure = "apart" | "stuck";

const largestStep = (2 * Math.PI) / 180;
/** The equations count as singular when a pivot is below this share of the largest entry. */
const regularity = 1e-9;
/**
 * The same for a pose found from a distant start, because at a dead centre the search ends about a
 * millionth beside it. Angles that a learner can set are never so close to one.
 */
const foundRegularity = 1e-5;
const solvable = 1e-14;
const closeMiss = 1e-5; // m
/** Added to the angles of a first guess at which the equations are singular. */
const nudge = 0.01; // rad

/** Finds where the links of a mechanism are, and how they move, as its driver turns. */
export class LinkageMotion {
  private readonly constraints: Constraints;
  private readonly factors: LuFactors;
  private readonly rates: Float64Array;
  private readonly step: number[];
  private readonly trial: number[];
  private readonly tolerance: number;
  /**
   * The determinant's sign at the start. It can only change in a dead centre, so a pose with the
   * other sign belongs to another way of assembling the links.
   */
  private side = 1;
  /** The largest residual when the last search ended. */
  private miss = 0;

  constructor(
    private readonly mechanism: Mechanism,
    private readonly maxIterations: number,
  ) {
    this.constraints = new Constraints(mechanism);
    this.factors = new LuFactors(mechanism.size);
    this.rates = new Float64Array(mechanism.size);
    this.step = zeros(mechanism.size);
    this.trial = zeros(mechanism.size);
    this.tolerance = 1e-12 * Math.max(1, mechanism.scale);
  }

  /** Puts the links together at the driver's start angle. */
  assemble(): Coordinates {
    const start = this.driverAngle(0);
    const guess = initialGuess(this.mechanism);
    let q = this.solve(guess, start);
    if (q === "stuck" && this.miss >= closeMiss) {
      // the angle is every link's third coordinate
      const nudged = guess.map((at, k) => (k % 3 === 2 ? at + nudge : at));
      q = this.solve(nudged, start);
    }
    if (typeof q === "string") {
      // links that come this close do meet; the search was only slow because of a dead centre
      throw this.miss < closeMiss ? deadCentre.atAngle(start) : cannotAssemble.atStart();
    }
    if (!this.isRegular(q, start, foundRegularity)) throw deadCentre.atAngle(start);
    this.side = this.factors.sign;
    return q;
  }

  /** Refuses a mechanism whose turning driver gets stuck before it has been all the way round. */
  requireFullTurn(assembled: Coordinates): void {
    const { driver } = this.mechanism;
    if (!driver || driver.speed === 0) return;
    const step = Math.sign(driver.speed) * largestStep;
    let q = assembled;
    for (let k = 1; k <= 180; k++) {
      const angle = driver.start + k * step;
      const next = this.turn(q, angle - step, angle);
      if (next === "apart") throw cannotAssemble.inFullTurn(angle);
      if (next === "stuck" || !this.isRegular(next, angle, foundRegularity)) {
        throw deadCentre.atAngle(angle);
      }
      q = next;
    }
  }

  /** Follows the links from their state at one time to another, in small turns of the driver. */
  follow({ q, qd, qdd, t: from }: MotionState, to: number): Coordinates {
    const { driver } = this.mechanism;
    if (!driver || driver.speed === 0) return q;
    const travel = Math.abs(driver.speed * (to - from));
    const steps = Math.max(1, Math.ceil(travel / largestStep));
    const h = (to - from) / steps;
    // extrapolating with constant accelerations saves most of the search
    let expected: Coordinates | undefined = q.map((at, k) => at + h * (qd[k]! + (h / 2) * qdd[k]!));
    let pose = q;
    let before = this.driverAngle(from);
    for (let i = 1; i <= steps; i++) {
      const time = from + h * i;
      const angle = this.driverAngle(time);
      const next = this.turn(pose, before, angle, expected);
      if (next === "apart") throw cannotAssemble.atTime(time, angle);
      if (next === "stuck") throw deadCentre.atTime(time);
      pose = next;
      expected = undefined;
      before = angle;
    }
    return pose;
  }

  /** The velocities and accelerations that belong to a pose. */
  stateAt(q: Coordinates, t: number): MotionState {
    const { driver, size } = this.mechanism;
    if (!this.isRegular(q, this.driverAngle(t))) throw deadCentre.atTime(t);
    const { rates } = this;
    rates.fill(0);
    if (driver) rates[size - 1] = driver.speed;
    const qd = this.factors.solve(rates, zeros(size));
    this.constraints.accelerationTerms(qd, rates);
    const qdd = this.factors.solve(rates, zeros(size));
    if (!qd.every(Number.isFinite) || !qdd.every(Number.isFinite)) {
      throw new EngineError("numerical_failure", "velocities or accelerations are not finite");
    }
    return { q, qd, qdd, t };
  }

  private driverAngle(t: number): number {
    const { driver } = this.mechanism;
    return driver ? driver.start + driver.speed * t : 0;
  }

  /** Whether the driver determines the pose. `factors` then holds the factors of the pose. */
  private isRegular(q: Coordinates, driverAngle: number, threshold = regularity): boolean {
    this.constraints.evaluate(q, driverAngle);
    return this.factor(threshold);
  }

  /**
   * Factors the equations of the pose evaluated last. Returns false when they are nearly singular.
   */
  private factor(relativeThreshold: number): boolean {
    const { jacobian } = this.constraints;
    return this.factors.factor(jacobian, relativeThreshold * largestMagnitude(jacobian)) < 0;
  }

  /**
   * Returns the pose that the links reach when the driver turns from one angle to another. Close to
   * a dead centre they move so fast that a whole step may fail or end in the other assembly of the
   * links. The turn is then split in two; the parts are uneven so that it doesn't stop at a round
   * angle, where dead centres often are.
   */
  private turn(
    q: Coordinates,
    from: number,
    to: number,
    expected = q,
    divisions = 12,
  ): Coordinates | Failure {
    const reached = this.solve(expected, to);
    const failed = typeof reached === "string";
    if (!failed && this.factors.sign === this.side) return reached;
    if (divisions === 0) return failed ? reached : "stuck";
    const between = from + 0.4 * (to - from);
    const part = this.turn(q, from, between, q, divisions - 1);
    if (typeof part === "string") return part;
    return this.turn(part, between, to, part, divisions - 1);
  }

  /**
   * Newton's method from a pose close by; a step that makes matters worse is halved. Returns the
   * pose, whose factors are then in `factors`, or why there is none.
   */
  private solve(from: Coordinates, driverAngle: number): Coordinates | Failure {
    const { factors, step, trial, tolerance } = this;
    const { residuals } = this.constraints;
    const q = from.slice();
    let error = this.errorAt(q, driverAngle);
    this.miss = error;
    for (let i = 0; i < this.maxIterations && error > tolerance; i++) {
      if (!this.factor(solvable)) return "stuck";
      factors.solve(residuals, step);
      let tried = error;
      for (let tries = 0, share = 1; tries < 30; tries++, share /= 2) {
        for (let k = 0; k < q.length; k++) trial[k] = q[k]! - share * step[k]!;
        tried = this.errorAt(trial, driverAngle);
        if (tried < error || tried <= tolerance) break;
      }
      if (!(tried < error || tried <= tolerance)) return "apart";
      copy(trial, q);
      error = tried;
      this.miss = error;
    }
    if (!(error <= tolerance)) return "apart";

    // one more step takes the pose to the last digits
    if (this.factor(solvable) && error > 0) {
      factors.solve(residuals, step);
      for (let k = 0; k < q.length; k++) trial[k] = q[k]! - step[k]!;
      if (this.errorAt(trial, driverAngle) < error) copy(trial, q);
    }
    return q;
  }

  /** The largest residual in a pose. */
  private errorAt(pose: Coordinates, driverAngle: number): number {
    this.constraints.evaluate(pose, driverAngle);
    return largestMagnitude(this.constraints.residuals);
  }
}

const zeros = (size: number): number[] => new Array(size).fill(0);

function copy(from: readonly number[], to: number[]): void {
  for (let i = 0; i < to.length; i++) to[i] = from[i]!;
}

/** Places the links from the ground outwards, joint by joint, using their guesses. */
function initialGuess({ links, joints, driver, ground, size }: Mechanism): number[] {
  const q = zeros(size);
  const placed = new Set([ground]);

  const place = (joint: Joint, from: number, to: number, orientation: 1 | -1) => {
    if (!placed.has(from) || placed.has(to)) return;
    const { slot, guess } = links[to]!;
    const fromSlot = links[from]!.slot;
    const fromPhi = at(q, fromSlot, 2);
    let phi = guess?.phi ?? 0;
    if (driver && joint === joints[driver.joint]) {
      phi = fromPhi + orientation * joint.sign * driver.start;
    } else if (joint.type !== "revolute") phi = fromPhi + orientation * joint.rel;
    const [there, here] = orientation === 1 ? [joint.pa, joint.pb] : [joint.pb, joint.pa];
    const x = at(q, fromSlot, 0) + turnedX(there, fromPhi) - turnedX(here, phi);
    const y = at(q, fromSlot, 1) + turnedY(there, fromPhi) - turnedY(here, phi);
    q.splice(3 * slot, 3, ...(guess?.placed ? [guess.x, guess.y, phi] : [x, y, phi]));
    placed.add(to);
  };

  // a slide says little about where its block is, so it places a link only when nothing else does
  for (const slidesToo of [false, true]) {
    for (let before = 0; before < placed.size; ) {
      before = placed.size;
      for (const joint of joints) {
        if (joint.type === "prismatic" && !slidesToo) continue;
        place(joint, joint.a, joint.b, 1);
        place(joint, joint.b, joint.a, -1);
      }
    }
  }
  if (driver) countDriverTurns(q, links, joints[driver.joint]!, driver.start);
  return q;
}

/**
 * Adds whole turns to a link of the driven joint until the joint's angle is closest to the
 * driver's. They can differ when the link was placed from its other end.
 */
function countDriverTurns(
  q: number[],
  links: Mechanism["links"],
  { a, b, sign }: Joint,
  start: number,
): void {
  const [slotA, slotB] = [links[a]!.slot, links[b]!.slot];
  const off = start - sign * (at(q, slotB, 2) - at(q, slotA, 2));
  const turns = sign * Math.round(off / (2 * Math.PI)) * 2 * Math.PI;
  if (slotB >= 0) q[3 * slotB + 2]! += turns;
  else q[3 * slotA + 2]! -= turns;
}

const turnedX = ([x, y]: Joint["pa"], phi: number) => Math.cos(phi) * x - Math.sin(phi) * y;
const turnedY = ([x, y]: Joint["pa"], phi: number) => Math.sin(phi) * x + Math.cos(phi) * y;
