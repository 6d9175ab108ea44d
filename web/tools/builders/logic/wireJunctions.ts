import type { BoardPoint } from "../../../../core/src/builders/logic/geometry.ts";

/** The points at which the wires of one output part from each other, and a dot belongs. */
export function wireJunctions(routes: readonly (readonly BoardPoint[])[]): BoardPoint[] {
  if (routes.length < 2) return [];
  const segments = routes.flatMap(route =>
    route.slice(1).map((end, i) => segmentBetween(route[i]!, end)),
  );
  const corners = new Map(routes.flat().map(point => [point.join(), point]));
  return [...corners.values()].filter(point => {
    const ways = new Set<string>(); // in which a wire leaves the point
    const [x, y] = point;
    for (const { ends, x0, y0, x1, y1 } of segments) {
      if (x < x0 || x > x1 || y < y0 || y > y1) continue;
      for (const end of ends) {
        const way = [Math.sign(end[0] - x), Math.sign(end[1] - y)];
        if (way[0] !== 0 || way[1] !== 0) ways.add(way.join());
      }
    }
    return ways.size > 2;
  });
}

/** A straight piece of wire, with the box in which its points lie, its ends included. */
const segmentBetween = (from: BoardPoint, to: BoardPoint) => ({
  ends: [from, to],
  x0: Math.min(from[0], to[0]) - 1e-9,
  y0: Math.min(from[1], to[1]) - 1e-9,
  x1: Math.max(from[0], to[0]) + 1e-9,
  y1: Math.max(from[1], to[1]) + 1e-9,
});
