import { distanceToSegment } from "../protocol/math.ts";

type Point = readonly [x: number, y: number];

/** A symbol on the board that wires shouldn't run through, or words that they had better keep off. */
export interface WireObstacle {
  kind: "symbol" | "words";
  x: number;
  y: number;
  /** Half its width and height. */
  half: Point;
}

interface Spot {
  at: Point;
  net: string;
}

interface Run {
  from: Point;
  to: Point;
  net: string;
}

interface Box {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

/** What a wire mustn't touch or had better keep off, within a part of the board. */
interface Foreign {
  within: Box;
  spots: readonly Point[];
  runs: readonly Run[];
  obstacles: readonly WireObstacle[];
}

const near = 0.12; // board units within which two things seem to touch
const patience = 100; // more ways tried for one that keeps off the words as well
const confusing = 1000; // the cost of seeming joined to another net
const costs = { symbol: 10, words: 1 };

/**
 * Finds ways for a drawing's wires on which nothing looks joined that isn't: a wire keeps off the
 * terminals of other nets, and off their wires except for crossings.
 */
export class WireField {
  private readonly runs: Run[] = [];

  /** `spots` are the terminals; a wire's corners join them, since a line that meets one seems to end there. */
  constructor(
    private readonly spots: Spot[],
    private readonly obstacles: readonly WireObstacle[],
  ) {}

  /** Takes note of a wire that is drawn. */
  lay(way: readonly Point[], net: string): void {
    way.slice(1).forEach((to, i) => {
      this.runs.push({ from: way[i]!, to, net });
    });
    this.spots.push(...way.slice(1, -1).map(at => ({ at, net })));
  }

  /** Whether a wire of the net would seem joined to another net or to a symbol on this way. */
  confuses(way: readonly Point[], net: string): boolean {
    const foreign = this.foreign(way, net, 0);
    return touches(way, foreign, 1) > 0 || costOf(way, foreign) >= costs.symbol;
  }

  /** The first way that has nothing in it, or the one that has the least. All have the same ends. */
  clearest<Way extends readonly Point[]>(ways: Iterable<Way>, net: string): Way | undefined {
    let clearest: Way | undefined;
    let least = Number.POSITIVE_INFINITY;
    let foreign: Foreign | undefined;
    let left = patience;
    for (const way of ways) {
      if (least < costs.symbol && left-- === 0) break;
      // the ways grow slowly, so what lies around one serves many
      if (!foreign || !holds(foreign.within, way)) foreign = this.foreign(way, net, 2);
      const touched = confusing * touches(way, foreign, least / confusing);
      const trouble = touched < least ? touched + costOf(way, foreign) : touched;
      if (trouble >= least) continue;
      clearest = way;
      least = trouble;
      if (trouble === 0) break;
    }
    return clearest;
  }

  /** What is in a wire's way, up to a distance around it. */
  private foreign(way: readonly Point[], net: string, reach: number): Foreign {
    const within = boxAround(way, reach);
    const meets = ({ x0, y0, x1, y1 }: Box) =>
      x1 >= within.x0 - near &&
      x0 <= within.x1 + near &&
      y1 >= within.y0 - near &&
      y0 <= within.y1 + near;
    const ends = [way[0]!, way.at(-1)!];
    return {
      within,
      // what lies on the wire's own end can't be kept off
      spots: this.spots
        .filter(
          ({ at, net: of }) =>
            of !== net &&
            meets({ x0: at[0], y0: at[1], x1: at[0], y1: at[1] }) &&
            !ends.some(end => distance(at, end) < 1e-6),
        )
        .map(({ at }) => at),
      runs: this.runs.filter(
        ({ from, to, net: of }) => of !== net && meets(boxAround([from, to], 0)),
      ),
      obstacles: this.obstacles.filter(({ x, y, half: [w, h] }) =>
        meets({ x0: x - w, y0: y - h, x1: x + w, y1: y + h }),
      ),
    };
  }
}

function boxAround(way: readonly Point[], reach: number): Box {
  const box = {
    x0: Number.POSITIVE_INFINITY,
    y0: Number.POSITIVE_INFINITY,
    x1: Number.NEGATIVE_INFINITY,
    y1: Number.NEGATIVE_INFINITY,
  };
  for (const [x, y] of way) {
    box.x0 = Math.min(box.x0, x - reach);
    box.y0 = Math.min(box.y0, y - reach);
    box.x1 = Math.max(box.x1, x + reach);
    box.y1 = Math.max(box.y1, y + reach);
  }
  return box;
}

const holds = ({ x0, y0, x1, y1 }: Box, way: readonly Point[]) =>
  way.every(([x, y]) => x >= x0 && x <= x1 && y >= y0 && y <= y1);

/** The cost of the symbols and words that a way runs through. */
function costOf(way: readonly Point[], { obstacles }: Foreign): number {
  let cost = 0;
  for (const obstacle of obstacles) {
    const covers = way.some((to, i) => i > 0 && runsThrough(way[i - 1]!, to, obstacle));
    if (covers) cost += costs[obstacle.kind];
  }
  return cost;
}

/** Counts the places at which a way seems joined to something; enough is enough. */
function touches(way: readonly Point[], { spots, runs }: Foreign, enough: number): number {
  let found = 0;
  for (let i = 1; i < way.length && found < enough; i++) {
    const [start, end] = [way[i - 1]!, way[i]!];
    const isCorner = i < way.length - 1;
    const [x0, x1] = [Math.min(start[0], end[0]) - near, Math.max(start[0], end[0]) + near];
    const [y0, y1] = [Math.min(start[1], end[1]) - near, Math.max(start[1], end[1]) + near];
    for (const spot of spots) {
      if (spot[0] < x0 || spot[0] > x1 || spot[1] < y0 || spot[1] > y1) continue;
      if (distanceToSegment(spot, start, end) < near) found++;
    }
    for (const { from, to } of runs) {
      if (Math.max(from[0], to[0]) < x0 || Math.min(from[0], to[0]) > x1) continue;
      if (Math.max(from[1], to[1]) < y0 || Math.min(from[1], to[1]) > y1) continue;
      const corner = isCorner && distanceToSegment(end, from, to) < near;
      if (corner || shareStretch(start, end, from, to)) found++;
    }
  }
  return found;
}

const distance = ([ax, ay]: Point, [bx, by]: Point) => Math.hypot(bx - ax, by - ay);

/** Whether two straight lines lie on each other for a while; a crossing is none. */
function shareStretch(a: Point, b: Point, c: Point, d: Point): boolean {
  const length = distance(a, b);
  if (length < 1e-9) return false;
  const along = [(b[0] - a[0]) / length, (b[1] - a[1]) / length] as const;
  const place = ([x, y]: Point) => {
    const [dx, dy] = [x - a[0], y - a[1]];
    return { t: dx * along[0] + dy * along[1], aside: dy * along[0] - dx * along[1] };
  };
  const [first, last] = [place(c), place(d)].sort((one, other) => one.t - other.t);
  const [start, end] = [Math.max(first!.t, 0), Math.min(last!.t, length)];
  if (end - start < 1e-6) return false;
  const asideAt = (t: number) =>
    first!.aside + ((last!.aside - first!.aside) * (t - first!.t)) / (last!.t - first!.t);
  return Math.abs(asideAt(start)) < near && Math.abs(asideAt(end)) < near;
}

/** Whether a straight line has a part of it inside a box. */
function runsThrough(from: Point, to: Point, { x, y, half }: WireObstacle): boolean {
  const centre = [x, y] as const;
  let [enters, leaves] = [0, 1];
  for (const axis of [0, 1] as const) {
    const step = to[axis] - from[axis];
    const [low, high] = [centre[axis] - half[axis], centre[axis] + half[axis]];
    if (Math.abs(step) < 1e-9) {
      if (from[axis] <= low || from[axis] >= high) return false;
      continue;
    }
    const [one, other] = [(low - from[axis]) / step, (high - from[axis]) / step];
    enters = Math.max(enters, Math.min(one, other));
    leaves = Math.min(leaves, Math.max(one, other));
  }
  return leaves - enters > 1e-9;
}
