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

interface Box {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

/** A straight piece of a wire, and the box that it spans. */
interface Run extends Box {
  from: Point;
  to: Point;
  net: string;
}

/** What a wire mustn't touch or had better keep off, within a part of the board. */
interface Foreign {
  within: Box;
  spots: readonly Point[];
  runs: readonly Run[];
  obstacles: readonly WireObstacle[];
}

/** The way that a search found, and all that it looked at. */
export interface WireSearch<Way> {
  way: Way;
  readonly seen: readonly Foreign[];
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
      const from = way[i]!;
      this.runs.push({ from, to, net, ...boxAround([from, to], 0) });
    });
    this.spots.push(...way.slice(1, -1).map(at => ({ at, net })));
  }

  /** Whether a wire of the net would seem joined to another net or to a symbol on this way. */
  confuses(way: readonly Point[], net: string): boolean {
    const foreign = this.foreign(boxAround(way, 0), way, net);
    return touches(way, foreign, 1) > 0 || costOf(way, foreign) >= costs.symbol;
  }

  /** The first way that has nothing in it, or the one that has the least. All have the same ends. */
  clearest<Way extends readonly Point[]>(ways: Iterable<Way>, net: string): Way | undefined {
    return this.search(ways, net)?.way;
  }

  /** Finds the clearest way; the search can be kept for as long as it `holds`. */
  search<Way extends readonly Point[]>(
    ways: Iterable<Way>,
    net: string,
  ): WireSearch<Way> | undefined {
    const seen: Foreign[] = [];
    let clearest: Way | undefined;
    let least = Number.POSITIVE_INFINITY;
    let foreign: Foreign | undefined;
    let left = patience;
    for (const way of ways) {
      if (least < costs.symbol && left-- === 0) break;
      // the ways grow slowly, so what lies around one serves many
      if (!foreign || !covers(foreign.within, way)) {
        foreign = this.foreign(boxAround(way, 2), way, net);
        seen.push(foreign);
      }
      const touched = confusing * touches(way, foreign, least / confusing);
      const trouble = touched < least ? touched + costOf(way, foreign) : touched;
      if (trouble >= least) continue;
      clearest = way;
      least = trouble;
      if (trouble === 0) break;
    }
    return clearest && { way: clearest, seen };
  }

  /** Whether a search among the same ways would see the same again, and so find the same. */
  holds({ way, seen }: WireSearch<readonly Point[]>, net: string): boolean {
    return seen.every(before => {
      const { spots, runs, obstacles } = this.foreign(before.within, way, net);
      return (
        alike(spots, before.spots, samePoint) &&
        alike(runs, before.runs, (a, b) => samePoint(a.from, b.from) && samePoint(a.to, b.to)) &&
        alike(
          obstacles,
          before.obstacles,
          (a, b) => a.kind === b.kind && a.x === b.x && a.y === b.y && samePoint(a.half, b.half),
        )
      );
    });
  }

  /** What is in a wire's way within a box. */
  private foreign(within: Box, way: readonly Point[], net: string): Foreign {
    const [start, end] = [way[0]!, way.at(-1)!];
    const meets = (x0: number, y0: number, x1: number, y1: number) =>
      x1 >= within.x0 - near &&
      x0 <= within.x1 + near &&
      y1 >= within.y0 - near &&
      y0 <= within.y1 + near;
    const spots: Point[] = [];
    for (const { at, net: of } of this.spots) {
      if (of === net || !meets(at[0], at[1], at[0], at[1])) continue;
      // what lies on the wire's own end can't be kept off
      if (distance(at, start) >= 1e-6 && distance(at, end) >= 1e-6) spots.push(at);
    }
    return {
      within,
      spots,
      runs: this.runs.filter(({ x0, y0, x1, y1, net: of }) => of !== net && meets(x0, y0, x1, y1)),
      obstacles: this.obstacles.filter(({ x, y, half: [w, h] }) =>
        meets(x - w, y - h, x + w, y + h),
      ),
    };
  }
}

const samePoint = (a: Point, b: Point) => a[0] === b[0] && a[1] === b[1];

const alike = <Thing>(
  some: readonly Thing[],
  others: readonly Thing[],
  same: (a: Thing, b: Thing) => boolean,
) => some.length === others.length && some.every((thing, i) => same(thing, others[i]!));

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

const covers = ({ x0, y0, x1, y1 }: Box, way: readonly Point[]) =>
  way.every(([x, y]) => x >= x0 && x <= x1 && y >= y0 && y <= y1);

/** The cost of the symbols and words that a way runs through. */
function costOf(way: readonly Point[], { obstacles }: Foreign): number {
  let cost = 0;
  for (const obstacle of obstacles) {
    for (let i = 1; i < way.length; i++) {
      if (!runsThrough(way[i - 1]!, way[i]!, obstacle)) continue;
      cost += costs[obstacle.kind];
      break;
    }
  }
  return cost;
}

/** Counts the places at which a way seems joined to something; enough is enough. */
function touches(way: readonly Point[], { spots, runs }: Foreign, enough: number): number {
  let found = 0;
  for (let i = 1; i < way.length && found < enough; i++) {
    const [start, end] = [way[i - 1]!, way[i]!];
    const isCorner = i < way.length - 1;
    const x0 = Math.min(start[0], end[0]) - near;
    const x1 = Math.max(start[0], end[0]) + near;
    const y0 = Math.min(start[1], end[1]) - near;
    const y1 = Math.max(start[1], end[1]) + near;
    for (const spot of spots) {
      if (spot[0] < x0 || spot[0] > x1 || spot[1] < y0 || spot[1] > y1) continue;
      if (distanceToSegment(spot, start, end) < near) found++;
    }
    for (const run of runs) {
      if (run.x1 < x0 || run.x0 > x1 || run.y1 < y0 || run.y0 > y1) continue;
      const corner = isCorner && distanceToSegment(end, run.from, run.to) < near;
      if (corner || shareStretch(start, end, run.from, run.to)) found++;
    }
  }
  return found;
}

// Math.hypot takes several times as long
const distance = (a: Point, b: Point) => Math.sqrt((b[0] - a[0]) ** 2 + (b[1] - a[1]) ** 2);

/** Whether two straight lines lie on each other for a while; a crossing is none. */
function shareStretch(a: Point, b: Point, c: Point, d: Point): boolean {
  const length = distance(a, b);
  if (length < 1e-9) return false;
  const x = (b[0] - a[0]) / length;
  const y = (b[1] - a[1]) / length;
  // how far along this line the other one begins and ends
  const alongC = (c[0] - a[0]) * x + (c[1] - a[1]) * y;
  const alongD = (d[0] - a[0]) * x + (d[1] - a[1]) * y;
  const start = Math.max(Math.min(alongC, alongD), 0);
  const end = Math.min(Math.max(alongC, alongD), length);
  if (end - start < 1e-6) return false;
  // and how far aside it lies
  const asideC = (c[1] - a[1]) * x - (c[0] - a[0]) * y;
  const asideD = (d[1] - a[1]) * x - (d[0] - a[0]) * y;
  const lean = (asideD - asideC) / (alongD - alongC);
  return (
    Math.abs(asideC + lean * (start - alongC)) < near &&
    Math.abs(asideC + lean * (end - alongC)) < near
  );
}

/** Whether a straight line has a part of it inside a box. */
function runsThrough(from: Point, to: Point, { x, y, half }: WireObstacle): boolean {
  let enters = 0;
  let leaves = 1;
  for (let axis = 0; axis < 2; axis++) {
    const start = from[axis]!;
    const end = to[axis]!;
    const low = (axis === 0 ? x : y) - half[axis]!;
    const high = (axis === 0 ? x : y) + half[axis]!;
    if (Math.max(start, end) <= low || Math.min(start, end) >= high) return false;
    const step = end - start;
    if (Math.abs(step) < 1e-9) continue;
    enters = Math.max(enters, Math.min((low - start) / step, (high - start) / step));
    leaves = Math.min(leaves, Math.max((low - start) / step, (high - start) / step));
  }
  return leaves - enters > 1e-9;
}
