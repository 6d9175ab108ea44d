import type { FluidPipe } from "../../../../core/src/engines/fluid-networks/document.ts";
import type { Point } from "../../boards/boxes.ts";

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
 * How far each pipe lies beside the straight line, for a distance of 1 between pipes that join the same
 * two nodes. Seen from end `a` to end `b`, positive numbers are on one side.
 */
export function pipeOffsets(pipes: readonly FluidPipe[]): Map<string, number> {
  const bundles = new Map<string, FluidPipe[]>();
  for (const pipe of pipes) {
    const ends = [pipe.a, pipe.b].sort().join(" ");
    bundles.set(ends, [...(bundles.get(ends) ?? []), pipe]);
  }
  return new Map(
    [...bundles.values()].flatMap(bundle =>
      bundle.map(({ id, a, b }, i) => {
        // parallel pipes may have opposite directions, so the side is counted from the same node
        const side = a < b ? 1 : -1;
        return [id, side * (i - (bundle.length - 1) / 2)] as const;
      }),
    ),
  );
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
  const offsets = pipeOffsets(pipes);
  const routes = new Map<string, PipeRoute>();
  for (const pipe of pipes) {
    const [a, b] = [places.get(pipe.a), places.get(pipe.b)];
    if (!a || !b) continue;
    const length = Math.hypot(b[0] - a[0], b[1] - a[1]);
    if (length < 1e-9) continue;
    const along: Point = [(b[0] - a[0]) / length, (b[1] - a[1]) / length];
    const off = apart * (offsets.get(pipe.id) ?? 0);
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
