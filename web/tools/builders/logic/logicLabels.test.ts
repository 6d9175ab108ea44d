import { expect, test } from "vitest";
import { placeLogicLabels } from "./logicLabels.ts";

const lamp = (id: string, x: number, y: number, label: string) => ({
  part: { id, item: "lamp", x, y, rot: 0 as const },
  type: "lamp" as const,
  label,
});
const board = [24, 14] as const;

test("a name stands over its part, and gives way to a wire", () => {
  const place = (...ways: [number, number][][]) =>
    placeLogicLabels([lamp("l1", 12, 7, "Lamp of Ben")], ways, 0.8, board).get("l1")!;
  const usual = place();
  expect(usual).toMatchObject({ lines: ["Lamp of Ben"], x: 12 });
  expect(usual.foot).toBeLessThan(7 - 0.7);
  // down to the lamp's input, where it would cross the name's first letters
  const aside = place([
    [4, 5],
    [9.4, 5],
    [9.4, 7],
    [10.5, 7],
  ]);
  expect(aside).toMatchObject({ lines: ["Lamp of Ben"], x: 12.5 });
  const between = place(
    [
      [9.8, 0],
      [9.8, 7],
    ],
    [
      [14.2, 0],
      [14.2, 12],
    ],
  );
  expect(between).toMatchObject({ lines: ["Lamp", "of Ben"], x: 12 });
  const under = place([
    [4, 6],
    [20, 6],
  ]);
  expect(under.foot).toBeGreaterThan(7 + 0.7);
});

test("between two others right above and below, a part has its name beside it", () => {
  const stack = [5.5, 7, 8.5].map((y, i) => lamp(`l${i}`, 12, y, "Lamp"));
  const { x, foot } = placeLogicLabels(stack, [], 0.8, board).get("l1")!;
  expect(x).toBeGreaterThan(12 + 1.5);
  expect(Math.abs(foot - 7)).toBeLessThan(0.7);
});

test("neighbours' names keep clear of each other and of the board's edge", () => {
  const placed = placeLogicLabels(
    [lamp("l1", 19.5, 7, "Green lamp"), lamp("l2", 22.5, 7, "Orange lamp")],
    [],
    0.8,
    board,
  );
  const [left, right] = [placed.get("l1")!, placed.get("l2")!];
  const half = ({ lines }: typeof left) => 0.335 * 0.8 * Math.max(...lines.map(l => l.length));
  const apart =
    right.x - half(right) >= left.x + half(left) || Math.abs(left.foot - right.foot) > 0.8;
  expect(apart).toBe(true);
  expect(right.x + half(right)).toBeLessThanOrEqual(24.5);
});
