import {
  findPart,
  jointAngle,
  orientJoint,
} from "../../../../core/src/builders/mechanism/joints.ts";
import { partPoints } from "../../../../core/src/builders/mechanism/plane.ts";
import type {
  MechanismDesign,
  MechanismDesignJoint,
  MechanismPart,
  MechanismPointRef,
} from "../../../../core/src/lesson/builderTasks.ts";
import { radiansPerDegree, roundTo } from "../../../../core/src/protocol/math.ts";

/** A part in the learner's hand while its joints hold. */
export interface Hold {
  part: string;
  /** A point of the part, in its own frame, that is drawn to a place in the plane. */
  pull?: { point: readonly [number, number]; to: readonly [number, number] };
}

const pullRounds = 60;
const closingRounds = 300;
const closed = 1e-7; // metres
const sliderSize = 0.08; // metres
const widestTurn = 0.4; // radians in one correction, beyond which it would overshoot

/**
 * Moves the links and sliders of a design so that its joints meet, as far as the lengths let them.
 * This is quick enough for every step of a drag; the engine has the last word when the hand rests.
 * The motor keeps its angle unless a part is held: then it follows.
 */
export function closeJoints(design: MechanismDesign, hold?: Hold): void {
  const { parts, joints, driver } = design;
  if (joints.length === 0) return;
  const bodies = new Map(parts.map(part => [part.id, new LooseBody(part)]));
  const held = hold && bodies.get(hold.part);
  // a part that is only turned keeps the angle that it was given
  if (held && !hold.pull) held.spin = 0;

  const motor = joints.find(({ id }) => id === driver?.joint);
  if (driver && motor && !hold) holdMotor(design, motor, driver.startDeg, bodies);
  const ties = joints.map(joint => makeTie(design, joint, bodies));

  const pull = held && hold?.pull;
  if (held && pull) {
    const [x, y] = [pull.point[0] - held.middle, pull.point[1]];
    const hand = new LooseBody({
      id: "",
      type: "support",
      x: pull.to[0],
      y: pull.to[1],
      angleDeg: 0,
    });
    for (let round = 0; round < pullRounds; round++) {
      meet(held, x, y, hand, 0, 0);
      for (const tie of ties) tie();
    }
  }
  for (let round = 0; round < closingRounds; round++) {
    let gap = 0;
    for (const tie of ties) gap = Math.max(gap, tie());
    if (gap < closed) break;
  }

  for (const part of parts) if (part.type !== "support") bodies.get(part.id)?.place(part);
  if (hold && driver && motor) driver.startDeg = roundTo(jointAngle(design, motor), 6);
}

/** A part that gives way: it moves and turns about its middle. A support stands still. */
class LooseBody {
  x: number;
  y: number;
  /** Radians. */
  angle: number;
  /** How far the middle lies along the part from its origin. */
  readonly middle: number;
  /** How readily it moves and how readily it turns; 0 is not at all. */
  drift: number;
  spin: number;

  constructor({ type, x, y, angleDeg, length = sliderSize }: MechanismPart) {
    const still = type === "support";
    this.angle = still ? 0 : angleDeg * radiansPerDegree;
    this.middle = type === "link" ? length / 2 : 0;
    this.x = x + this.middle * Math.cos(this.angle);
    this.y = y + this.middle * Math.sin(this.angle);
    this.drift = still ? 0 : 1;
    this.spin = still ? 0 : 12 / (length * length);
  }

  place(part: MechanismPart): void {
    const { x, y, angle, middle } = this;
    part.x = roundTo(x - middle * Math.cos(angle), 6);
    part.y = roundTo(y - middle * Math.sin(angle), 6);
    part.angleDeg = roundTo(wrapped(angle) / radiansPerDegree, 4);
  }

  /** Pushes the body with this strength in the direction (nx, ny), at (rx, ry) from its middle. */
  push(strength: number, nx: number, ny: number, rx: number, ry: number): void {
    this.x += strength * this.drift * nx;
    this.y += strength * this.drift * ny;
    const turn = strength * this.spin * (rx * ny - ry * nx);
    this.angle += Math.min(Math.max(turn, -widestTurn), widestTurn);
  }

  /** How much the point there gives way to a push in that direction. */
  give(nx: number, ny: number, rx: number, ry: number): number {
    return this.drift + this.spin * (rx * ny - ry * nx) ** 2;
  }
}

/** A part that the motor turns on a support has its place: the others give way. */
function holdMotor(
  design: MechanismDesign,
  motor: MechanismDesignJoint,
  startDeg: number,
  bodies: ReadonlyMap<string, LooseBody>,
): void {
  const { a, b } = orientJoint(design, motor);
  const [support, driven] = [bodies.get(a.part), bodies.get(b.part)];
  if (!support || !driven || support.drift > 0) return;
  driven.angle = startDeg * radiansPerDegree;
  const [x, y] = offset(design, b, driven);
  driven.x = support.x - x * Math.cos(driven.angle) + y * Math.sin(driven.angle);
  driven.y = support.y - x * Math.sin(driven.angle) - y * Math.cos(driven.angle);
  driven.drift = driven.spin = 0;
}

/** Corrects a joint's two parts by what it lacks, and returns how far it was open. */
type Tie = () => number;

function makeTie(
  design: MechanismDesign,
  joint: MechanismDesignJoint,
  bodies: ReadonlyMap<string, LooseBody>,
): Tie {
  const { type, a, b, angleDeg } = orientJoint(design, joint);
  const [one, other] = [bodies.get(a.part)!, bodies.get(b.part)!];
  const [ax, ay] = offset(design, a, one);
  const [bx, by] = offset(design, b, other);
  if (type === "prismatic") {
    const guide = findPart(design, a.part);
    const along = guide?.type === "support" ? guide.angleDeg * radiansPerDegree : 0;
    return () => Math.max(align(one, other, along), slide(one, ax, ay, other, along));
  }
  if (type === "revolute") return () => meet(one, ax, ay, other, bx, by);
  const turned = (angleDeg ?? 0) * radiansPerDegree;
  return () => Math.max(align(one, other, turned), meet(one, ax, ay, other, bx, by));
}

/** Where the joined point lies from the middle of its part, in the part's frame. */
function offset(
  design: MechanismDesign,
  { part, point }: MechanismPointRef,
  { middle }: LooseBody,
): [number, number] {
  const [x, y] = partPoints(findPart(design, part)!).get(point) ?? [0, 0];
  return [x - middle, y];
}

/** Brings a point of one body and a point of another together. */
function meet(
  one: LooseBody,
  ax: number,
  ay: number,
  other: LooseBody,
  bx: number,
  by: number,
): number {
  const [cosA, sinA] = [Math.cos(one.angle), Math.sin(one.angle)];
  const [cosB, sinB] = [Math.cos(other.angle), Math.sin(other.angle)];
  const rax = ax * cosA - ay * sinA;
  const ray = ax * sinA + ay * cosA;
  const rbx = bx * cosB - by * sinB;
  const rby = bx * sinB + by * cosB;
  const dx = other.x + rbx - one.x - rax;
  const dy = other.y + rby - one.y - ray;
  const gap = Math.hypot(dx, dy);
  if (gap < 1e-12) return 0;
  const [nx, ny] = [dx / gap, dy / gap];
  const give = one.give(nx, ny, rax, ray) + other.give(nx, ny, rbx, rby);
  if (give === 0) return gap;
  one.push(gap / give, nx, ny, rax, ray);
  other.push(-gap / give, nx, ny, rbx, rby);
  return gap;
}

/** Turns two bodies until the second stands at this angle to the first. */
function align(one: LooseBody, other: LooseBody, angle: number): number {
  const error = wrapped(other.angle - one.angle - angle);
  const spin = one.spin + other.spin;
  if (spin === 0) return 0;
  one.angle += (error * one.spin) / spin;
  other.angle -= (error * other.spin) / spin;
  return Math.abs(error) * sliderSize;
}

/** Brings a slider's middle onto the line through a point of its guide. */
function slide(guide: LooseBody, ax: number, ay: number, slider: LooseBody, along: number): number {
  const [cos, sin] = [Math.cos(guide.angle), Math.sin(guide.angle)];
  const direction = guide.angle + along;
  const [nx, ny] = [-Math.sin(direction), Math.cos(direction)];
  const [rx, ry] = [slider.x - guide.x, slider.y - guide.y];
  const beside = (rx - ax * cos + ay * sin) * nx + (ry - ax * sin - ay * cos) * ny;
  const give = guide.give(nx, ny, rx, ry) + slider.drift;
  if (give === 0) return 0;
  guide.push(beside / give, nx, ny, rx, ry);
  slider.push(-beside / give, nx, ny, 0, 0);
  return Math.abs(beside);
}

/** The same direction between -π and π. */
const wrapped = (angle: number) => angle - 2 * Math.PI * Math.round(angle / (2 * Math.PI));
