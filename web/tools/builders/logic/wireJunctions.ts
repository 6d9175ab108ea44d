import type { BoardPoint } from "../../../../core/src/builders/logic/geometry.ts";

/** The points at which the wires of one output part from each other, and a dot belongs. */
export function wireJunctions(routes: readonly (readonly BoardPoint[])[]): BoardPoint[] {
  if (routes.length < 2) return [];
  const segments = routes.flatMap(route =>
    route.slice(1).map((end, i) => [route[i]!, end] as const),
  );
  const corners = new Map(routes.flat().map(point => [point.join(), point]));
  return [...corners.values()].filter(point => {
    const ways = new Set<string>(); // in which a wire leaves the point
    for (const [from, to] of segments) {
      if (!isBetween(point, from, to)) continue;
      for (const end of [from, to]) {
        const way = [Math.sign(end[0] - point[0]), Math.sign(end[1] - point[1])];
        if (way[0] !== 0 || way[1] !== 0) ways.add(way.join());
      }
    }
    return ways.size > 2;
  });
}

/** Whether a point lies on a straight wire, its ends included. */
function isBetween([x, y]: BoardPoint, [x1, y1]: BoardPoint, [x2, y2]: BoardPoint): boolean {
  const within = (place: number, a: number, b: number) =>
    place >= Math.min(a, b) - 1e-9 && place <= Math.max(a, b) + 1e-9;
  return within(x, x1, x2) && within(y, y1, y2);
}
