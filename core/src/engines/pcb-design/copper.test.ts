/*
 * Checks the copper distance code in two ways. Segment pairs from a repeatable sequence are
 * measured by `closestSegmentPoints` and again by a slower, independent calculation, and the two
 * must agree. A table worked out by hand then fixes the gap and the marked point that
 * `copperShapeGap` gives for pairs of shapes.
 */
import { expect, test } from "vitest";
import {
  type CopperForm,
  capsule,
  closestSegmentPoints,
  copperShapeGap,
  type Point,
  rectangle,
} from "./copper.ts";

const dot = (ax: number, ay: number, bx: number, by: number) => ax * bx + ay * by;

/** Where segments don't cross, they are closest at one of their ends. */
function distanceByEnds(a: Point, b: Point, c: Point, d: Point): number {
  const side = (p: Point, q: Point, r: Point) =>
    (q[0] - p[0]) * (r[1] - p[1]) - (q[1] - p[1]) * (r[0] - p[0]);
  // Strict signs leave touching and collinear segments to the end distances below, which give 0
  // where they meet.
  if (side(a, b, c) * side(a, b, d) < 0 && side(c, d, a) * side(c, d, b) < 0) return 0;
  const toSegment = (p: Point, q: Point, r: Point) => {
    const [x, y] = [r[0] - q[0], r[1] - q[1]];
    const square = dot(x, y, x, y);
    // A segment without length would give 0 / 0, and the NaN would spread into the minimum.
    const t = square === 0 ? 0 : dot(p[0] - q[0], p[1] - q[1], x, y) / square;
    const at = Math.min(1, Math.max(0, t));
    return Math.hypot(p[0] - q[0] - at * x, p[1] - q[1] - at * y);
  };
  return Math.min(toSegment(a, c, d), toSegment(b, c, d), toSegment(c, a, b), toSegment(d, a, b));
}

test("the distance of segments on a grid, with its parallel, touching and empty ones", () => {
  let seed = 7;
  const place = () => {
    seed = (seed * 1103515245 + 12345) % 2 ** 31;
    // The seed stays below 2 ** 31, so the shift keeps it positive and the result runs from 0 to
    // 5.
    return (seed >> 8) % 6;
  };
  const point = (): Point => [place() * 12.7, place() * 0.635];
  for (let i = 0; i < 20000; i++) {
    const [a, b, c, d] = [point(), point(), point(), point()];
    const { distance, p, q } = closestSegmentPoints(a, b, c, d);
    expect(Math.abs(distance - distanceByEnds(a, b, c, d)), `${[a, b, c, d]}`).toBeLessThan(1e-9);
    expect(Math.abs(Math.hypot(p[0] - q[0], p[1] - q[1]) - distance)).toBeLessThan(1e-12);
  }
});

test("gaps between discs, traces and rectangular pads", () => {
  const pad = rectangle(0, 0, 2, 1);
  const disc = (x: number, y: number, r: number) => capsule([x, y], [x, y], r);
  // Each row holds two shapes, their gap and the mark's x and y. The first discs have centres 5
  // apart, so the gap is 5 - 1 - 2 = 2, and the mark lies midway between the centres, at 2.5.
  const cases: [CopperForm, CopperForm, number, number, number][] = [
    [disc(0, 0, 1), disc(5, 0, 2), 2, 2.5, 0],
    [disc(0, 0, 1), disc(0, 0, 2), -3, 0, 0],
    [pad, rectangle(5, 0, 1, 1), 2, 3, 0],
    [pad, rectangle(6, 5, 1, 1), 3 * Math.SQRT2, 3.5, 2.5],
    [pad, rectangle(3, 0, 2, 1), -1, 1.5, 0],
    // past a corner, beside a side, across, inside, and along an edge
    [disc(5, 5, 1), pad, 4, 3.5, 3],
    [pad, capsule([-5, 4], [5, 4], 0.5), 2.5, 2, 2.5],
    [capsule([-4, 0], [4, 0], 0.25), pad, -0.25, 0, 0],
    [disc(1, 0, 0.25), pad, -0.25, 1, 0],
    [capsule([-2, 1], [2, 1], 0.25), pad, -0.25, 0, 1],
  ];
  for (const [a, b, gap, x, y] of cases) {
    const found = copperShapeGap(a, b);
    expect(found.gap).toBeCloseTo(gap, 12);
    expect([found.x, found.y]).toEqual([x, y]);
  }
});
