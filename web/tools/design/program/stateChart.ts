import type { ProgramDesign } from "../../../../core/src/engines/automation/document.ts";
import { type Box, chooseLabelBox, overlap } from "../../texts/svg.ts";

type Point = readonly [x: number, y: number];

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

/** A loop over the state, the next one around it. */
function loop({ x, y, h }: StateBox, nth: number): Route {
  const [top, size] = [y - h / 2, 0.7 + 0.45 * nth];
  const curve = [
    [x - 0.6, top],
    [x - 0.6 - size, top - 2 * size],
    [x + 0.6 + size, top - 2 * size],
    [x + 0.6, top],
  ] as const;
  return { curve, middle: pointOn(curve, 0.5) };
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
    if (from === to) {
      ways.set(id, loop(a, nth));
      continue;
    }
    const alone = !counts.has(pair(to, from));
    const count = counts.get(pair(from, to)) ?? 1;
    const bow = alone ? (nth - (count - 1) / 2) * 0.8 : 0.6 + 0.8 * nth;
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

const covers = ([x, y]: Point, w: number, h: number, states: readonly Box[]): boolean =>
  states.some(state => overlap(areaOf({ x, y, w, h }), state) > 0);

/** Places labels of the given sizes beside their curves, where they cover the least. */
export function labelPlaces(
  ways: ReadonlyMap<string, Route>,
  sizes: ReadonlyMap<string, readonly [w: number, h: number]>,
  boxes: Iterable<StateBox>,
  gap: number,
  frame: Box,
): Map<string, Point> {
  const states = [...boxes].map(areaOf);
  const along = [...ways.values()].flatMap(({ curve }) =>
    [0.1, 0.3, 0.5, 0.7, 0.9].map(t => {
      const [x, y] = pointOn(curve, t);
      return { x0: x - gap / 2, y0: y - gap / 2, x1: x + gap / 2, y1: y + gap / 2 };
    }),
  );
  const placed: Box[] = [];
  const places = new Map<string, Point>();
  for (const [id, { curve, middle }] of ways) {
    const [w, h] = sizes.get(id) ?? [0, 0];
    const [start, , , end] = curve;
    const beside = [0.5, 0.35, 0.65, 0.2, 0.8].flatMap(t => {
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
      return sides.map(side => (further: number): Point => {
        const away = (off + further) * side;
        return [x + nx * away, y + ny * away];
      });
    });
    // without room between its two states, the label goes above or below them
    const own = states.filter(box => touches(box, start) || touches(box, end));
    const past = (place: (further: number) => Point): Point => {
      let further = 0;
      while (further < 4 && covers(place(further), w + gap, h + gap, own)) further += 0.1;
      return place(further);
    };
    const taken = [
      // a label over a state or another label can't be read
      ...[...states, ...placed].flatMap(box => [box, box, box]),
      ...along,
    ];
    const areas = (points: readonly Point[]) => points.map(([x, y]) => areaOf({ x, y, w, h }));
    let candidates = beside.map(place => place(0));
    let best = chooseLabelBox(areas(candidates), taken, frame);
    const near = areas(candidates)[best];
    // beside its curve a label is found at once, even if an edge of it touches something
    const hidden = near ? [...states, ...placed].map(box => overlap(near, box)) : [];
    if (Math.max(0, ...hidden) > 0.12 * w * h) {
      candidates = [...candidates, ...beside.map(past)];
      best = chooseLabelBox(areas(candidates), taken, frame);
    }
    const [place, area] = [candidates[best], areas(candidates)[best]];
    if (!place || !area) continue;
    placed.push(area);
    places.set(id, place);
  }
  return places;
}
