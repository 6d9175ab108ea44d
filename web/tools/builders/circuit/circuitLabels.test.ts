import { expect, test } from "vitest";
import type { CircuitPart } from "../../../../core/src/lesson/builderTasks.ts";
import { placeWords } from "./circuitLabels.ts";

const sheet = { x0: -0.5, y0: -0.5, x1: 20.5, y1: 12.5 };
const resistor = (id: string, x: number, y: number, rot: 0 | 90 = 0) => ({
  part: { id, type: "resistor", x, y, rot, value: 30 } satisfies CircuitPart,
  ...{ name: id.toUpperCase(), value: "30 Ω", results: ["50.0 mA", "1.50 V"] },
});

test("words have their usual places where nothing is in the way", () => {
  const placed = placeWords([resistor("r1", 5, 5), resistor("r2", 12, 5, 90)], [], 0.3, sheet);
  const [lying, upright] = [placed.get("r1")!, placed.get("r2")!];
  expect(lying.name).toMatchObject({ lines: ["R1 30 Ω"], x: 5, anchor: "middle" });
  expect(lying.results).toMatchObject({ lines: ["50.0 mA", "1.50 V"], x: 5 });
  expect(lying.name.y).toBeLessThan(5);
  expect(lying.results!.y).toBeGreaterThan(5);
  expect(upright.name).toMatchObject({ lines: ["R2 30 Ω"], anchor: "start" });
  expect(upright.results!.x).toBe(upright.name.x);
});

test("on a small board no word covers another, and every part keeps its name", () => {
  const size = 0.85;
  const row = [1, 3, 5, 7, 9].map((x, i) => resistor(`r${i + 1}`, x + 1, 5));
  const placed = placeWords(
    row,
    [
      [
        [1, 5],
        [6, 10],
      ],
    ],
    size,
    sheet,
  );
  const boxes = [...placed.values()].flatMap(({ name, results }) =>
    [name, ...(results ? [results] : [])].map(({ lines, x, y }) => {
      const half = 0.3 * size * Math.max(...lines.map(line => line.length));
      return { x0: x - half, x1: x + half, y0: y - 0.8 * size, y1: y + (lines.length - 1) * size };
    }),
  );
  for (const [i, a] of boxes.entries()) {
    for (const b of boxes.slice(i + 1)) {
      const shared = Math.min(a.x1, b.x1) - Math.max(a.x0, b.x0);
      const apart = a.y1 <= b.y0 || b.y1 <= a.y0;
      expect(apart || shared < 0.3 * size).toBe(true);
    }
  }
  for (const { part, name } of row) {
    expect(placed.get(part.id)!.name.lines[0]).toMatch(new RegExp(`^${name}`));
  }
});

test("results keep clear of a wire that leaves their part at a slant", () => {
  const { results } = placeWords(
    [resistor("r1", 5, 5)],
    [
      [
        [4, 5],
        [7, 9],
      ],
    ],
    0.3,
    sheet,
  ).get("r1")!;
  expect(results!.x).not.toBe(5);
});
