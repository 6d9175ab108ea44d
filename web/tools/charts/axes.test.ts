import { expect, test } from "vitest";
import { axisTicks, type ChartPoint, chartAxes, niceStep, thinSeries } from "./axes.ts";

test("steps are 1, 2 or 5 at every size", () => {
  for (let power = -9; power <= 15; power++) {
    expect(niceStep(Number(`1e${power}`))).toBe(Number(`2e${power - 1}`));
  }
  expect(niceStep(0)).toBe(1);
});

test("axes end on whole steps around the points", () => {
  const cases: [ChartPoint[], [number, number] | undefined, number[]][] = [
    [[], undefined, [1, 0, 1, 0.2, 0.2]],
    [
      [
        [0, 20],
        [1, 20],
      ],
      undefined,
      [1, 19, 21, 0.2, 0.5],
    ],
    [
      [
        [0, 20.5],
        [37.2, 80.3],
      ],
      undefined,
      [40, 20, 100, 10, 20],
    ],
    [
      [
        [0, 20],
        [1, 30],
      ],
      [0, 100],
      [1, 0, 100, 0.2, 20],
    ],
  ];
  for (const [points, range, expected] of cases) {
    const { xMax, yMin, yMax, xStep, yStep } = chartAxes([points], 0, range);
    expect([xMax, yMin, yMax, xStep, yStep]).toEqual(expected);
  }
  const huge = chartAxes([[[0, 1e17]]]);
  expect(axisTicks(huge.yMin, huge.yMax, huge.yStep).length).toBeLessThan(12);
  expect(axisTicks(0, 1, 0.2)).toEqual([0, 0.2, 0.4, 0.6, 0.8, 1]);
  expect(axisTicks(-2e-8, 4e-8, 2e-8)).toEqual([-2e-8, 0, 2e-8, 4e-8]);
});

test("a growing series stays bounded and keeps its ends", () => {
  const points = Array.from({ length: 601 }, (_, i) => i);
  thinSeries(points);
  expect(points).toHaveLength(301);
  for (let i = 601; i < 5000; i++) {
    points.push(i);
    thinSeries(points);
  }
  expect(points.length).toBeLessThanOrEqual(600);
  expect(points[0]).toBe(0);
  expect(points.at(-1)).toBe(4999);
  expect([...points].sort((a, b) => a - b)).toEqual(points);
});
