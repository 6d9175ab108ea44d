import type { FluidPipe } from "../../../../core/src/engines/fluid-networks/document.ts";
import type { Box } from "../../boards/boxes.ts";

export type Point = readonly [x: number, y: number];

/** How a pipe runs on the board: straight, or beside others that join the same two nodes. */
export interface PipeRoute {
  points: readonly Point[];
  /** The ends of the part between the bends. */
  from: Point;
  to: Point;
  /** Of that part. */
  length: number;
  /** The direction from end `a` to end `b`. */
  along: Point;
}

/**
 * Returns the routes by pipe, with the distance `apart` between parallel ones. A pipe without
 * visible length has no route.
 */
export function pipeRoutes(
  pipes: readonly FluidPipe[],
  places: ReadonlyMap<string, Point>,
  apart: number,
): Map<string, PipeRoute> {
  const ends = ({ a, b }: FluidPipe) => (a < b ? `${a} ${b}` : `${b} ${a}`);
  const bundles = new Map<string, string[]>();
  for (const pipe of pipes) {
    bundles.set(ends(pipe), [...(bundles.get(ends(pipe)) ?? []), pipe.id]);
  }
  const routes = new Map<string, PipeRoute>();
  for (const pipe of pipes) {
    const [a, b] = [places.get(pipe.a), places.get(pipe.b)];
    if (!a || !b) continue;
    const length = Math.hypot(b[0] - a[0], b[1] - a[1]);
    if (length < 1e-9) continue;
    const along: Point = [(b[0] - a[0]) / length, (b[1] - a[1]) / length];
    const bundle = bundles.get(ends(pipe)) ?? [];
    // parallel pipes may have opposite directions, so the side is counted from the same node
    const side = pipe.a < pipe.b ? 1 : -1;
    const off = side * apart * (bundle.indexOf(pipe.id) - (bundle.length - 1) / 2);
    const inset = off === 0 ? 0 : Math.min(apart, length / 4);
    const at = (way: number): Point => [
      a[0] + along[0] * way - along[1] * off,
      a[1] + along[1] * way + along[0] * off,
    ];
    const [from, to] = [at(inset), at(length - inset)];
    const points = off === 0 ? [a, b] : [a, from, to, b];
    routes.set(pipe.id, { points, from, to, length: length - 2 * inset, along });
  }
  return routes;
}

/** Returns small boxes along a pipe, which labels should not cover. */
export function boxesAlong({ from, to, length }: PipeRoute, size: number, step: number): Box[] {
  const count = Math.min(24, Math.max(2, Math.round(length / step)));
  return Array.from({ length: count + 1 }, (_, i) => {
    const x = from[0] + ((to[0] - from[0]) * i) / count;
    const y = from[1] + ((to[1] - from[1]) * i) / count;
    return { x0: x - size, y0: y - size, x1: x + size, y1: y + size };
  });
}
