import { Box3, Vector3 } from "three";
import { expect, test } from "vitest";
import { corners, frameBoxes, type Lens, lookFrom, screenShare, tightFit } from "./framing.ts";

const box = (x0: number, y0: number, z0: number, x1: number, y1: number, z1: number) =>
  new Box3(new Vector3(x0, y0, z0), new Vector3(x1, y1, z1));
const extent = ({ min, max }: Box3) =>
  [...min.toArray(), ...max.toArray()].map(value => Number(value.toFixed(6)));

test("the framed bounds keep a floor and far flat things from dwarfing the model", () => {
  const block = box(-0.5, 0, -0.5, 0.5, 1, 0.5);
  expect(frameBoxes([])).toBeNull();
  expect(extent(frameBoxes([block])!.bounds)).toEqual([-0.5, 0, -0.5, 0.5, 1, 0.5]);

  const onBoard = frameBoxes([block, box(-10, -0.5, -10, 10, 0, 10)])!;
  expect(extent(onBoard.bounds)).toEqual([-0.5, -0.1, -0.5, 0.5, 1, 0.5]);
  expect(onBoard.floorY).toBeCloseTo(-0.1);

  // the strip isn't under everything, so it is no floor; a quarter of its length is near enough
  const besideStrip = frameBoxes([block, box(1, 0, -0.1, 41, 0.01, 0.1)])!;
  expect(extent(besideStrip.bounds)).toEqual([-0.5, 0, -0.5, 10.5, 1, 0.5]);
  expect(besideStrip.floorY).toBe(Number.NEGATIVE_INFINITY);
});

const lens = (aspect: number, inset = 0, left = 0): Lens => ({
  tanVertical: 0.4,
  tanHorizontal: 0.4 * aspect,
  inset,
  left,
  right: 0,
});

test.each([
  ["from the front", [0, 0, 1], lens(1.6)],
  ["from above and aside, on a portrait canvas", [1, 2, 2], lens(0.5)],
  ["over a covered band", [1, 0.5, -1], lens(1.6, 0.3)],
  ["beside a covered band", [1, 0.5, 2], lens(0.8, 0, 0.2)],
  ["straight down", [0, 1, 0], lens(1)],
])("a fitted box fills the view %s", (_, from, seen) => {
  const bounds = box(-2, 0, -1, 3, 1.5, 0.5);
  const direction = new Vector3(...(from as [number, number, number])).normalize();
  const { target, distance } = tightFit(bounds, direction, seen);
  const eye = target.clone().addScaledVector(direction, distance);
  const view = direction.clone().negate();
  const right =
    Math.abs(view.y) === 1
      ? new Vector3(1, 0, 0)
      : new Vector3().crossVectors(view, new Vector3(0, 1, 0)).normalize();
  const up = new Vector3().crossVectors(right, view);

  const places = corners(bounds).map(corner => {
    const offset = corner.sub(eye);
    const depth = offset.dot(view);
    expect(depth).toBeGreaterThan(0);
    return {
      x: offset.dot(right) / depth / seen.tanHorizontal,
      y: offset.dot(up) / depth / seen.tanVertical,
    };
  });
  const xs = places.map(({ x }) => x);
  const ys = places.map(({ y }) => y);
  const edge = 1 / 1.08 + 1e-9;
  expect(Math.max(...xs)).toBeLessThanOrEqual(edge);
  expect(Math.min(...xs)).toBeGreaterThanOrEqual(-edge * (1 - 2 * seen.left));
  expect(Math.max(...ys)).toBeLessThanOrEqual(edge);
  expect(Math.min(...ys)).toBeGreaterThanOrEqual(-edge * (1 - 2 * seen.inset));
  // one direction is filled from edge to edge
  const across = (Math.max(...xs) - Math.min(...xs)) / (2 * edge * (1 - seen.left));
  const upward = (Math.max(...ys) - Math.min(...ys)) / (2 * edge * (1 - seen.inset));
  expect(Math.max(across, upward)).toBeCloseTo(1, 6);
});

test("the model is turned when that fills the screen clearly better", () => {
  const bench = box(-4, 0, -0.2, 4, 0.5, 0.2);
  const aside = new Vector3(1, 0.3, 1).normalize();
  const portrait = lens(0.5);
  const turned = lookFrom(bench, aside, portrait, true);
  expect(screenShare(bench, turned, portrait)).toBeGreaterThan(
    1.2 * screenShare(bench, aside, portrait),
  );
  expect(turned.y).toBeCloseTo(aside.y);

  const cube = box(-1, -1, -1, 1, 1, 1);
  const front = new Vector3(0, 0, 1);
  expect(lookFrom(cube, front, lens(1), false)).toEqual(front);
  expect(screenShare(cube, front, lens(1))).toBeCloseTo(1 / 1.08 ** 2, 6);
});
