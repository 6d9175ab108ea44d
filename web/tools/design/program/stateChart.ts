import type { ProgramDesign } from "../../../../core/src/engines/automation/document.ts";
import { type Box, boxAround, boxOfAll, overlap, type Point } from "../../boards/boxes.ts";

/** A state's box around its place. */
export interface StateBox {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** A transition's curve from the edge of one state to that of the other. */
export interface Route {
  /** Start, two control points and end. */
  curve: readonly [Point, Point, Point, Point];
  /** The middle of the curve, on which it can be tapped. */
  middle: Point;
  /** A loop's label stands over it and reaches to the left (-1), to both sides (0) or to the right (1). */
  over?: number;
}

const areaOf = ({ x, y, w, h }: StateBox): Box => ({
  x0: x - w / 2,
  y0: y - h / 2,
  x1: x + w / 2,
  y1: y + h / 2,
});

export function pointOn([a, b, c, d]: Route["curve"], t: number): Point {
  const s = 1 - t;
  const at = (i: 0 | 1) =>
    s * s * s * a[i] + 3 * s * s * t * b[i] + 3 * s * t * t * c[i] + t * t * t * d[i];
  return [at(0), at(1)];
}

/** Where the way from the middle of a box to a point leaves the box. */
function leaving({ x, y, w, h }: StateBox, [px, py]: Point): Point {
  const [dx, dy] = [px - x, py - y];
  const share = Math.min(w / 2 / Math.abs(dx), h / 2 / Math.abs(dy));
  return Number.isFinite(share) ? [x + dx * share, y + dy * share] : [x, y];
}

/** A curve between two boxes that swings out to the side by so much. */
function bowed(a: StateBox, b: StateBox, bow: number): Route {
  const [dx, dy] = [b.x - a.x, b.y - a.y];
  const length = Math.hypot(dx, dy) || 1;
  const control: Point = [
    (a.x + b.x) / 2 - (dy / length) * 2 * bow,
    (a.y + b.y) / 2 + (dx / length) * 2 * bow,
  ];
  const [start, end] = [leaving(a, control), leaving(b, control)];
  const towards = (from: Point): Point => [
    from[0] + (2 / 3) * (control[0] - from[0]),
    from[1] + (2 / 3) * (control[1] - from[1]),
  ];
  const curve = [start, towards(start), towards(end), end] as const;
  return { curve, middle: pointOn(curve, 0.5) };
}

/** A loop over the state, beside its other loops: around each other they would share their labels. */
function loop({ x, y, w, h }: StateBox, nth: number, count: number): Route {
  const apart = Math.min(1.9, (w - 1.5) / Math.max(count - 1, 1));
  const middleX = x + (nth - (count - 1) / 2) * apart;
  const [top, size] = [y - h / 2, 0.7];
  const curve = [
    [middleX - 0.6, top],
    [middleX - 0.6 - size, top - 2 * size],
    [middleX + 0.6 + size, top - 2 * size],
    [middleX + 0.6, top],
  ] as const;
  return { curve, middle: pointOn(curve, 0.5), over: Math.sign(middleX - x) };
}

/** How much of a curve lies under the boxes of other states. */
function hidden({ curve }: Route, others: readonly StateBox[]): number {
  let covered = 0;
  for (let t = 0.05; t < 1; t += 0.05) {
    const [x, y] = pointOn(curve, t);
    const under = others.some(
      box => Math.abs(x - box.x) < box.w / 2 + 0.2 && Math.abs(y - box.y) < box.h / 2 + 0.2,
    );
    if (under) covered++;
  }
  return covered;
}

/** The ways of all transitions whose states are there, beside each other and around other states. */
export function routes(
  { transitions }: ProgramDesign,
  boxes: ReadonlyMap<string, StateBox>,
): Map<string, Route> {
  const pair = (from: string, to: string) => `${from} ${to}`;
  const counts = new Map<string, number>();
  for (const { from, to } of transitions) {
    counts.set(pair(from, to), (counts.get(pair(from, to)) ?? 0) + 1);
  }
  const drawn = new Map<string, number>();
  const ways = new Map<string, Route>();
  for (const { id, from, to } of transitions) {
    const [a, b] = [boxes.get(from), boxes.get(to)];
    if (!a || !b) continue;
    const nth = drawn.get(pair(from, to)) ?? 0;
    drawn.set(pair(from, to), nth + 1);
    const count = counts.get(pair(from, to)) ?? 1;
    if (from === to) {
      ways.set(id, loop(a, nth, count));
      continue;
    }
    const alone = !counts.has(pair(to, from));
    const bow = alone ? (nth - (count - 1) / 2) * 1.2 : 0.6 + 1.2 * nth;
    const others = [...boxes.values()].filter(box => box !== a && box !== b);
    let [best, least] = [bowed(a, b, bow), Number.POSITIVE_INFINITY];
    for (const aside of [0, 1, -1, 2, -2, 3, -3]) {
      const way = bowed(a, b, bow + aside);
      const covered = hidden(way, others);
      if (covered < least) [best, least] = [way, covered];
      if (covered === 0) break;
    }
    ways.set(id, best);
  }
  return ways;
}

const touches = ({ x0, y0, x1, y1 }: Box, [x, y]: Point): boolean =>
  x > x0 - 1e-6 && x < x1 + 1e-6 && y > y0 - 1e-6 && y < y1 + 1e-6;

function covers([x, y]: Point, w: number, h: number, states: readonly Box[]): boolean {
  const area = areaOf({ x, y, w, h });
  return states.some(state => overlap(area, state) > 0);
}

/** The middle of a label that stands over a loop. */
export const overLoop = (
  { middle, over = 0 }: Pick<Route, "middle" | "over">,
  w: number,
  h: number,
  gap: number,
): Point => [middle[0] + over * (w / 2 - 0.7), middle[1] - h / 2 - gap];

/** The arrow at the state in which the program starts. */
export interface StartMark {
  dot: Point;
  /** Where the arrow meets the state. */
  tip: Point;
}

/** Puts the start's mark at the first side of its state where no transition passes, or the freest. */
export function startMark(
  { x, y, w, h }: StateBox,
  ways: Iterable<Route>,
  others: Iterable<StateBox>,
): StartMark {
  const passing = [...ways].flatMap(({ curve }) =>
    Array.from({ length: 21 }, (_, i) => pointOn(curve, i / 20)),
  );
  const boxes = [...others].map(areaOf);
  const sides = [
    [-1, 0],
    [0, -1],
    [1, 0],
    [0, 1],
  ] as const;
  let freest: StartMark = { dot: [x, y], tip: [x, y] };
  let most = -1;
  for (const [dx, dy] of sides) {
    const tip: Point = [x + (dx * w) / 2, y + (dy * h) / 2];
    const dot: Point = [tip[0] + dx, tip[1] + dy];
    const along = [0.1, 0.4, 0.7, 1, 1.3].map(
      (far): Point => [tip[0] + far * dx, tip[1] + far * dy],
    );
    const built = along.some(point => boxes.some(box => touches(box, point)));
    const room = built ? 0 : distanceBetween(along, passing);
    if (room > 0.5) return { dot, tip };
    if (room > most) [freest, most] = [{ dot, tip }, room];
  }
  return freest;
}

/** The distance between the nearest two points of two lists. */
function distanceBetween(some: readonly Point[], others: readonly Point[]): number {
  let least = Number.POSITIVE_INFINITY;
  for (const [px, py] of some) {
    for (const [qx, qy] of others) least = Math.min(least, (px - qx) ** 2 + (py - qy) ** 2);
  }
  return Math.sqrt(least);
}

/** Boxes that cover a curve like a line of that width. */
function stroke({ curve }: Pick<Route, "curve">, width: number): Box[] {
  const [a, b, c, d] = curve;
  const length = [a, b, c].reduce((sum, [x, y], i) => {
    const [nextX, nextY] = [b, c, d][i] ?? [x, y];
    return sum + Math.hypot(nextX - x, nextY - y);
  }, 0);
  const pieces = Math.min(Math.ceil(length / width), 60);
  return Array.from({ length: pieces }, (_, i) =>
    boxAround(pointOn(curve, (i + 0.5) / pieces), width / 2, width / 2),
  );
}

/** A place for a label, and what it would cover there. */
interface Choice {
  place: Point;
  area: Box;
  hidden: number;
  astray: number;
  cost: number;
}

/**
 * Places labels of the given sizes beside their curves, where they cover the least. `marks` are kept
 * clear as the states are.
 */
export function labelPlaces(
  ways: ReadonlyMap<string, Route>,
  sizes: ReadonlyMap<string, readonly [w: number, h: number]>,
  boxes: Iterable<StateBox>,
  gap: number,
  frame: Box,
  marks: readonly Box[] = [],
): Map<string, Point> {
  const states = [...[...boxes].map(areaOf), ...marks];
  const lines = [...ways].map(([id, way]) => {
    const pieces = stroke(way, Math.min(3 * gap, 0.8));
    return { id, pieces, room: boxOfAll(pieces) };
  });
  const placed: Box[] = [];
  const places = new Map<string, Point>();
  for (const [id, { curve, middle, over }] of ways) {
    const [w, h] = sizes.get(id) ?? [0, 0];
    const [start, , , end] = curve;
    const beside = [0.5, 0.35, 0.65, 0.2, 0.8, 0.42, 0.58, 0.27, 0.73, 0.12, 0.88].flatMap(t => {
      const [x, y] = pointOn(curve, t);
      const [[ax, ay], [bx, by]] = [pointOn(curve, t - 0.05), pointOn(curve, t + 0.05)];
      const length = Math.hypot(bx - ax, by - ay) || 1;
      const [nx, ny] = [(by - ay) / length, (ax - bx) / length];
      const off = (Math.abs(nx) * w + Math.abs(ny) * h) / 2 + gap;
      // outside a curve, above a straight line
      const bow = [
        middle[0] - (start[0] + end[0]) / 2,
        middle[1] - (start[1] + end[1]) / 2,
      ] as const;
      const out = Math.hypot(...bow) > 0.1 ? nx * bow[0] + ny * bow[1] : -ny;
      const sides = out < -1e-6 ? [-1, 1] : [1, -1];
      // square to the curve, or `level` with the point, where a long label may have more room; beside
      // a level curve that would be far away
      return sides.map(side => (further: number, level = false): Point => {
        const away = (off + further) * side;
        return level && Math.abs(nx) > 0.1 ? [x + away / nx, y] : [x + nx * away, y + ny * away];
      });
    });
    if (over !== undefined) {
      beside.unshift(further => overLoop({ middle, over }, w, h, gap + further));
    }
    // without room between its two states, the label goes above or below them
    const own = states.filter(box => touches(box, start) || touches(box, end));
    const past = (place: (further: number) => Point): Point => {
      let further = 0;
      while (further < 4 && covers(place(further), w + gap, h + gap, own)) further += 0.1;
      return place(further);
    };
    const line = stroke({ curve }, gap);
    const solid = [...states, ...placed];
    const covered = (area: Box, things: readonly Box[]) =>
      things.reduce((sum, thing) => sum + overlap(area, thing), 0);
    const cheapest = (points: readonly Point[], known?: Choice): Choice | undefined =>
      points.reduce((best, place, i) => {
        // of places that are as good, the first
        const late = i * 1e-6 * w * h;
        if (best && late >= best.cost) return best;
        const area = areaOf({ x: place[0], y: place[1], w, h });
        // a label over a state or another label can't be read
        const hidden = covered(area, solid);
        const outside = w * h - overlap(area, frame);
        const least = 10 * outside + 3 * hidden + late;
        if (best && least >= best.cost) return best;
        // at another's curve it would be read as that one's condition
        let astray = 0;
        for (const { id: of, pieces, room } of lines) {
          if (of !== id && overlap(area, room) > 0) astray += covered(area, pieces);
        }
        const cost = least + 10 * astray + covered(area, line);
        return best && cost >= best.cost ? best : { place, area, hidden, astray, cost };
      }, known);
    let best = cheapest(beside.map(place => place(0)));
    // beside its curve a label is found at once, even if an edge of it touches something
    if (best && best.hidden > 0.12 * w * h) {
      best = cheapest([...beside.map(place => place(0, true)), ...beside.map(past)], best);
    }
    if (best && best.astray > 0) {
      const further = [0.3, 0.6, 0.9].flatMap(away => beside.map(place => place(away)));
      best = cheapest(further, best);
    }
    if (!best) continue;
    const { place, area } = best;
    placed.push(area);
    places.set(id, place);
  }
  return places;
}
