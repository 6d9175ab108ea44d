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

interface Foreign {
  spots: readonly Point[];
  runs: readonly Run[];
}

const near = 0.12; // board units within which two things seem to touch
const patience = 200; // more ways tried for one that keeps off the words as well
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
    return touches(way, this.foreign(way, net), 1) > 0 || this.coveredBy(way) >= costs.symbol;
  }

  /** The first way that has nothing in it, or the one that has the least. All have the same ends. */
  clearest<Way extends readonly Point[]>(ways: Iterable<Way>, net: string): Way | undefined {
    let clearest: Way | undefined;
    let least = Number.POSITIVE_INFINITY;
    let foreign: Foreign | undefined;
    let left = patience;
    for (const way of ways) {
      if (least < costs.symbol && left-- === 0) break;
      foreign ??= this.foreign(way, net);
      const touched = confusing * touches(way, foreign, least / confusing);
      const trouble = touched < least ? touched + this.coveredBy(way) : touched;
      if (trouble >= least) continue;
      clearest = way;
      least = trouble;
      if (trouble === 0) break;
    }
    return clearest;
  }

  /** What a wire of the net between these ends mustn't touch. */
  private foreign(way: readonly Point[], net: string): Foreign {
    const ends = [way[0]!, way.at(-1)!];
    return {
      // what lies on the wire's own end can't be kept off
      spots: this.spots
        .filter(spot => spot.net !== net && !ends.some(end => distance(spot.at, end) < 1e-6))
        .map(({ at }) => at),
      runs: this.runs.filter(run => run.net !== net),
    };
  }

  /** The cost of the symbols and words that a way runs through. */
  private coveredBy(way: readonly Point[]): number {
    let cost = 0;
    for (const obstacle of this.obstacles) {
      const covers = way.some((to, i) => i > 0 && runsThrough(way[i - 1]!, to, obstacle));
      if (covers) cost += costs[obstacle.kind];
    }
    return cost;
  }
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
