import type { OpticsMedium, OpticsSegment } from "./document.ts";

export type Point = readonly [x: number, y: number];

export const degreesPerRadian = 180 / Math.PI;

/** The unit vector at an angle in degrees, counter-clockwise from +x. */
export function directionOf(angle: number): Point {
  return [Math.cos(angle / degreesPerRadian), Math.sin(angle / degreesPerRadian)];
}

export function dot([ax, ay]: Point, [bx, by]: Point): number {
  return ax * bx + ay * by;
}

/** The point that lies `distance` from `origin` along `direction`. */
export function along([x, y]: Point, [dx, dy]: Point, distance: number): Point {
  return [x + dx * distance, y + dy * distance];
}

export function segmentEnds({ x, y, angle, length }: OpticsSegment): [Point, Point] {
  const direction = directionOf(angle);
  return [along([x, y], direction, -length / 2), along([x, y], direction, length / 2)];
}

export function mediumCorners(medium: OpticsMedium): Point[] {
  if (medium.shape === "polygon") return medium.points;
  const { x, y, w, h, angle = 0 } = medium;
  const [cos, sin] = directionOf(angle);
  const corners: Point[] = [
    [-w / 2, -h / 2],
    [w / 2, -h / 2],
    [w / 2, h / 2],
    [-w / 2, h / 2],
  ];
  return corners.map(([dx, dy]) => [
    x + w / 2 + dx * cos - dy * sin,
    y + h / 2 + dx * sin + dy * cos,
  ]);
}

/** Whether a line from the point crosses the outline an odd number of times. */
export function pointInPolygon([x, y]: Point, corners: readonly Point[]): boolean {
  let inside = false;
  let [previousX, previousY] = corners.at(-1)!;
  for (const [cornerX, cornerY] of corners) {
    const spansHeight = cornerY > y !== previousY > y;
    if (
      spansHeight &&
      x < ((previousX - cornerX) * (y - cornerY)) / (previousY - cornerY) + cornerX
    ) {
      inside = !inside;
    }
    [previousX, previousY] = [cornerX, cornerY];
  }
  return inside;
}

/** Whether two segments cross; touching isn't crossing. */
export function segmentsCross([p, q]: readonly [Point, Point], [r, s]: readonly [Point, Point]) {
  return turn(p, q, r) * turn(p, q, s) < 0 && turn(r, s, p) * turn(r, s, q) < 0;
}

/** The sides of a closed outline, each from its corner to the next. */
export function outline(corners: readonly Point[]): [Point, Point][] {
  return corners.map((corner, i) => [corner, corners[(i + 1) % corners.length]!]);
}

/** 1 when the way over the three points turns left, -1 when it turns right, 0 when it's straight. */
function turn(p: Point, q: Point, r: Point): number {
  return Math.sign((q[0] - p[0]) * (r[1] - p[1]) - (q[1] - p[1]) * (r[0] - p[0]));
}
