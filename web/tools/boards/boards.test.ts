import { expect, test } from "vitest";
import { inReadingOrder, nextStop } from "./boardKeyboard.ts";
import type { KeyboardStop } from "./boardTarget.ts";
import { centredOn, frameAbove, pannedTo, revealing, zoomAbout } from "./viewRect.ts";

const limits = { closest: 3, widest: 80 };

test.each([
  // view width, factor, the new width
  ["within the limits", 20, 1.25, 25],
  ["up to the widest", 70, 1.25, 80],
  ["down to the closest", 3.5, 0.8, 3],
  ["out of a view that is wider already", 100, 1.25, 100],
  ["into a view that is wider still", 100, 0.9, 90],
  ["into a view that is closer already", 2, 0.8, 2],
  ["out of a view that is closer already", 2, 1.25, 2.5],
])("zooming %s", (_, from, factor, to) => {
  const view = { x: 1, y: 2, w: from, h: from / 2 };
  const zoomed = zoomAbout(view, factor, 4, 3, limits);
  expect(zoomed.w).toBeCloseTo(to);
  expect(zoomed.h).toBeCloseTo(to / 2);
  // the point keeps its place on the screen
  expect((4 - zoomed.x) / zoomed.w).toBeCloseTo(3 / from);
  expect((3 - zoomed.y) / zoomed.h).toBeCloseTo(1 / (from / 2));
});

test("a view is framed above what covers its bottom, and moved no further than needed", () => {
  const rect = { x: 0, y: 0, w: 10, h: 5 };
  expect(frameAbove(rect, 200, 150, 50)).toEqual({ x: 0, y: 0, w: 10, h: 7.5 });
  expect(frameAbove(rect, 200, 100, 60)).toBe(rect);

  const view = { x: 2, y: 1, w: 4, h: 2 };
  expect(centredOn(view, 9.5, 2, rect)).toEqual({ x: 6, y: 1, w: 4, h: 2 });
  expect(centredOn({ ...view, w: 12 }, 9.5, 2, rect)).toMatchObject({ x: -1 });
  expect(revealing(view, 3, 2, 0.6)).toEqual(view);
  expect(revealing(view, 7, 0, 0.5)).toEqual({ x: 3.5, y: -0.5, w: 4, h: 2 });
});

test("a drawing can't be pulled out of view", () => {
  const area = [0, 0, 20, 10] as const;
  const whole = { x: -1, y: -1, w: 22, h: 12 };
  expect(pannedTo(whole, 3, -4, area)).toEqual({ ...whole, x: 3, y: -4 });
  expect(pannedTo(whole, 99, -99, area)).toEqual({ ...whole, x: 10, y: -7 });
  const near = { x: 4, y: 4, w: 4, h: 2 };
  expect(pannedTo(near, -99, 99, area)).toEqual({ ...near, x: -2, y: 9 });
  expect(pannedTo(whole, 0, 99, [0, 5, 20, 5])).toMatchObject({ y: 2 });
  // one that was already further away doesn't jump
  expect(pannedTo({ ...near, x: -8 }, -9, 4, area).x).toBe(-8);
});

test("the keyboard visits everything once, row by row, and goes round", () => {
  const stop = (id: string, x: number, y: number) => ({ target: { kind: "part", id }, x, y });
  // b, c and d lie in one row although their heights differ
  const stops = inReadingOrder([
    stop("e", 0, 3),
    stop("d", 9, 1.2),
    stop("b", 1, 1.1),
    stop("c", 5, 1),
    stop("a", 4, 0),
  ]);
  const names = stops.map(({ target }) => target.id);
  expect(names).toEqual(["a", "b", "c", "d", "e"]);

  const from = (x: number, y: number, direction: 1 | -1) =>
    nextStop(stops, [x, y], direction)?.target.id;
  expect([from(4, 0, 1), from(0, 3, 1), from(4, 0, -1), from(5, 1, -1)]).toEqual([
    "b",
    "a",
    "e",
    "b",
  ]);
  expect([from(3, 1, 1), from(3, 1, -1), from(8, 8, 1), from(0, -1, -1)]).toEqual([
    "c",
    "b",
    "a",
    "e",
  ]);
  expect(nextStop([], [0, 0], 1)).toBeUndefined();

  // two things at one place are two stops
  const twins = [stop("a", 0, 0), stop("b", 2, 0), stop("c", 2, 0), stop("d", 4, 0)];
  const tour: KeyboardStop[] = [twins[0]!];
  for (let i = 0; i < 4; i++) tour.push(nextStop(twins, [tour[i]!.x, 0], 1, tour[i])!);
  expect(tour.map(({ target }) => target.id)).toEqual(["a", "b", "c", "d", "a"]);
  // one that the drawing has moved since is still the one to go on from
  expect(nextStop(twins, [9, 9], 1, stop("a", 9, 9))?.target.id).toBe("b");
});
