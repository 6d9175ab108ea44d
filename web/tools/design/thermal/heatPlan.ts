import {
  ambient,
  type ThermalBody,
  type ThermalDesign,
  type ThermalLink,
} from "../../../../core/src/engines/thermal/document.ts";
import {
  type Box,
  boxAround,
  boxOfAll,
  middleOf,
  overlap,
  type Point,
} from "../../boards/boxes.ts";

type Place = Pick<ThermalBody, "x" | "y">;

/** Where a heat network stands on the board: the bodies in a room, the surroundings around it. */
export interface HeatPlan {
  /**
   * The length on which all sizes are based. It depends on how far apart the lesson's bodies are.
   */
  unit: number;
  bodies: ReadonlyMap<string, Box>;
  /** Beyond its walls are the surroundings. */
  room: Box;
  /** By link, from end `a` to end `b`. */
  paths: ReadonlyMap<string, HeatLine>;
}

/** The part of a heat path that is seen between its ends. */
export interface HeatLine {
  points: readonly Point[];
  middle: Point;
  /** Of length 1, from `a` to `b` at the middle. */
  along: Point;
  length: number;
}

// in units
const bodySize = { width: 2.6, height: 1.9 };
const apart = { x: 3.9, y: 3.5 };
const wallGap = 1.7;
/** The gaps at sides without a heat path, with space for heaters and thermometers. */
const bareWallGap = { top: 1.1, bottom: 0.8, left: 0.5, right: 0.9 } as const;
/** The smaller gaps of a network without surroundings, which needs no walls. */
const lockRoom = 0.4;
const heaterRoom = 0.4;
const outwardSpacing = 1.2;

export const overlaps = (a: Box, b: Box) => overlap(a, b) > 1e-9;

/** Returns the unit at which the two closest bodies still have space for a path between them. */
export function layoutUnit(bodies: readonly Place[]): number {
  const units = bodies.flatMap((a, i) =>
    bodies
      .slice(i + 1)
      .map(b => Math.max(Math.abs(a.x - b.x) / apart.x, Math.abs(a.y - b.y) / apart.y)),
  );
  return units.length === 0 ? 1 : Math.min(Math.max(Math.min(...units), 0.05), 5);
}

export const bodyBox = ({ x, y }: Place, unit: number): Box =>
  boxAround([x, y], (bodySize.width / 2) * unit, (bodySize.height / 2) * unit);

/** `before` is the design when the drag under way began; during a drag the room only grows. */
export function planHeat(design: ThermalDesign, before: ThermalDesign, unit: number): HeatPlan {
  const bodies = new Map(design.bodies.map(body => [body.id, bodyBox(body, unit)]));
  const around = [...bodies.values(), ...before.bodies.map(body => bodyBox(body, unit))];
  const exits = chooseExits(design, bodies, isWide(before.bodies, unit), unit);
  const led = new Set([...exits.values()].map(({ side }) => side));
  const room = roomAround(around, side => (led.has(side) ? wallGap : gapAt(design, side)), unit);
  const paths = new Map<string, HeatLine>();
  const bows = new Map<string, number[]>();
  for (const link of design.links) {
    const [a, b] = [bodies.get(link.a), bodies.get(link.b)];
    const exit = exits.get(link.id);
    const body = a ?? b;
    if (exit && body) {
      const way = outwardLine(body, exit, room, unit);
      paths.set(link.id, straight(a ? way : [way[1], way[0]]));
    } else if (a && b) {
      const pair = [link.a, link.b].sort().join(" ");
      const taken = bows.get(pair) ?? [];
      const others = [...bodies].filter(([id]) => id !== link.a && id !== link.b);
      const mirrored = link.a > link.b ? -1 : 1;
      const bow = chooseBow(
        a,
        b,
        others.map(([, box]) => box),
        taken.map(used => used * mirrored),
        unit,
      );
      bows.set(pair, [...taken, bow * mirrored]);
      paths.set(link.id, between(a, b, bow * unit));
    }
  }
  return { unit, bodies, room, paths };
}

// Heat paths to the surroundings

type Side = "top" | "bottom" | "right" | "left";
interface Exit {
  side: Side;
  /** From the middle of the body's side. */
  offset: number;
}

const outward: Readonly<Record<Side, Point>> = {
  top: [0, -1],
  bottom: [0, 1],
  right: [1, 0],
  left: [-1, 0],
};
const sides = Object.keys(outward) as Side[];

/**
 * Chooses the side at which each path leaves its body: free of other bodies and, if possible, of
 * other paths.
 */
function chooseExits(
  { bodies, links, heaters = [] }: ThermalDesign,
  boxes: ReadonlyMap<string, Box>,
  wide: boolean,
  unit: number,
): Map<string, Exit> {
  const exits = new Map<string, Exit>();
  const [leftmost, highest, rightmost, lowest] = spread(bodies);
  for (const { id, x, y } of bodies) {
    const box = boxes.get(id);
    const own = links.filter(link => isOutward(link) && (link.a === id || link.b === id));
    if (!box || own.length === 0) continue;
    const others = [...boxes].filter(([other]) => other !== id).map(([, other]) => other);
    const heated = heaters.some(({ body }) => body === id);
    const cost: Record<Side, number> = {
      top: (wide ? 0 : 3) + (y - highest) / unit,
      bottom: (wide ? 0.5 : 3.5) + (lowest - y) / unit,
      right: (wide ? 3 : 0) + (rightmost - x) / unit,
      left: (wide ? 3.5 : 0.5) + (x - leftmost) / unit,
    };
    for (const side of sides) {
      const lane = laneBeyond(box, side, unit);
      if (others.some(other => overlaps(lane, other))) cost[side] += 100;
    }
    const used = new Map<Side, ThermalLink[]>();
    for (const link of own) {
      const best = sides.reduce((a, b) => (cost[b] < cost[a] ? b : a));
      cost[best] += 5;
      used.set(best, [...(used.get(best) ?? []), link]);
    }
    for (const [side, there] of used) {
      // heaters take the left half of the body's lower edge
      const middle = side === "bottom" && heated ? 0.75 : 0;
      there.forEach((link, i) => {
        const offset = middle + (i - (there.length - 1) / 2) * outwardSpacing;
        exits.set(link.id, { side, offset: offset * unit });
      });
    }
  }
  return exits;
}

function spread(bodies: readonly Place[]): [x0: number, y0: number, x1: number, y1: number] {
  const [xs, ys] = [bodies.map(({ x }) => x), bodies.map(({ y }) => y)];
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
}

/** Whether the bodies form a wide row, which has more free space above it than beside it. */
function isWide(bodies: readonly Place[], unit: number): boolean {
  const [x0, y0, x1, y1] = spread(bodies);
  return x1 - x0 + bodySize.width * unit > 1.6 * (y1 - y0 + bodySize.height * unit);
}

const isOutward = ({ a, b }: ThermalLink) => a === ambient || b === ambient;

/** Returns a strip from the middle of a body's side to far outside the drawing. */
function laneBeyond({ x0, y0, x1, y1 }: Box, side: Side, unit: number): Box {
  const [x, y, half, far] = [(x0 + x1) / 2, (y0 + y1) / 2, 0.3 * unit, 1e4];
  const [dx, dy] = outward[side];
  return dx === 0
    ? { x0: x - half, x1: x + half, y0: dy < 0 ? -far : y1, y1: dy < 0 ? y0 : far }
    : { y0: y - half, y1: y + half, x0: dx < 0 ? -far : x1, x1: dx < 0 ? x0 : far };
}

/**
 * Returns the gap, in units, between the outermost body and the wall at a side without a heat path.
 */
function gapAt({ ambient: air, heaters = [], sensors = [] }: ThermalDesign, side: Side): number {
  if (air || (sensors.length > 0 && (side === "top" || side === "right"))) return bareWallGap[side];
  if (side === "top") return lockRoom;
  return heaters.length > 0 && side !== "left" ? heaterRoom : 0;
}

function roomAround(boxes: readonly Box[], gap: (side: Side) => number, unit: number): Box {
  const { x0, y0, x1, y1 } = boxOfAll(boxes);
  return {
    x0: x0 - gap("left") * unit,
    y0: y0 - gap("top") * unit,
    x1: x1 + gap("right") * unit,
    y1: y1 + gap("bottom") * unit,
  };
}

function outwardLine(body: Box, { side, offset }: Exit, room: Box, unit: number): [Point, Point] {
  const within = (low: number, high: number) => {
    const edge = 0.2 * unit;
    return Math.min(Math.max((low + high) / 2 + offset, low + edge), high - edge);
  };
  const [x, y] = [within(body.x0, body.x1), within(body.y0, body.y1)];
  if (side === "top")
    return [
      [x, body.y0],
      [x, room.y0],
    ];
  if (side === "bottom")
    return [
      [x, body.y1],
      [x, room.y1],
    ];
  if (side === "right")
    return [
      [body.x1, y],
      [room.x1, y],
    ];
  return [
    [body.x0, y],
    [room.x0, y],
  ];
}

function straight([a, b]: readonly [Point, Point]): HeatLine {
  const length = Math.hypot(b[0] - a[0], b[1] - a[1]);
  return {
    points: [a, b],
    middle: [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2],
    along: [(b[0] - a[0]) / (length || 1), (b[1] - a[1]) / (length || 1)],
    length,
  };
}

// Heat paths between bodies

/**
 * How far the middle of a path is off the straight line, in units. The steps are wider than a wall, so
 * that paths side by side don't touch.
 */
const bowChoices = [0, 1.1, -1.1, 2.2, -2.2, 3.3, -3.3, 4.4, -4.4];
const samples = 24;

/**
 * Chooses a bend that avoids other bodies and differs from the paths between the same two bodies.
 */
function chooseBow(
  a: Box,
  b: Box,
  others: readonly Box[],
  taken: readonly number[],
  unit: number,
): number {
  let best = 0;
  let fewest = Number.POSITIVE_INFINITY;
  for (const bow of bowChoices) {
    if (taken.includes(bow)) continue;
    const curve = curveBetween(a, b, bow * unit);
    let covered = 0;
    for (let i = 1; i < samples; i++) {
      const [x, y] = curve(i / samples);
      const gap = 0.12 * unit;
      covered += others.filter(
        ({ x0, y0, x1, y1 }) => x > x0 - gap && x < x1 + gap && y > y0 - gap && y < y1 + gap,
      ).length;
    }
    if (covered >= fewest) continue;
    best = bow;
    fewest = covered;
    if (covered === 0) break;
  }
  return best;
}

/** Returns the points of a parabola between the bodies' middles, for a parameter from 0 to 1. */
function curveBetween(a: Box, b: Box, bow: number): (t: number) => Point {
  const [from, to] = [middleOf(a), middleOf(b)];
  const [dx, dy] = [to[0] - from[0], to[1] - from[1]];
  const length = Math.hypot(dx, dy) || 1;
  return t => {
    const aside = (4 * t * (1 - t) * bow) / length;
    return [from[0] + dx * t - dy * aside, from[1] + dy * t + dx * aside];
  };
}

function between(a: Box, b: Box, bow: number): HeatLine {
  const curve = curveBetween(a, b, bow);
  const start = leaves(a, curve);
  const end = 1 - leaves(b, t => curve(1 - t));
  const at = (share: number) => curve(start + (end - start) * share);
  const steps = bow === 0 ? 1 : samples;
  const points = Array.from({ length: steps + 1 }, (_, i) => at(i / steps));
  const { along } = straight([at(0.49), at(0.51)]);
  const length = points
    .slice(1)
    .reduce((sum, [x, y], i) => sum + Math.hypot(x - points[i]![0], y - points[i]![1]), 0);
  return { points, middle: at(0.5), along, length };
}

/** Finds, by bisection, the parameter at which a curve leaves the box that it begins in. */
function leaves({ x0, y0, x1, y1 }: Box, curve: (t: number) => Point): number {
  let [inside, outside] = [0, 0.5];
  for (let i = 0; i < 12; i++) {
    const t = (inside + outside) / 2;
    const [x, y] = curve(t);
    if (x >= x0 && x <= x1 && y >= y0 && y <= y1) inside = t;
    else outside = t;
  }
  return outside;
}
