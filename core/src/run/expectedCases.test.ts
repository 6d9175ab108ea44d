import { expect, test } from "vitest";
import { samplePack, slopeParameters, slopeScene } from "../testing/loadedPack.ts";
import { createEngineRegistry } from "./engines.ts";
import { runExpectedCase } from "./expectedCases.ts";

test("an expected case allows the larger of its two tolerances, to the very edge", () => {
  const slope = samplePack({
    scene: slopeScene(),
    experiment: {
      parameters: slopeParameters(0, 30),
      measurements: [
        { id: "v", labelKey: "m.v", quantity: "final_speed", unit: "m/s", body: "cube" },
        { id: "t", labelKey: "m.t", quantity: "elapsed_time", unit: "s" },
      ],
      expected: [
        {
          id: "steep",
          titleKey: "c.steep",
          parameters: { angle: 45 },
          outcomes: [
            { measurement: "v", value: 6.9, tolerance: { abs: 0.01, rel: 0.01 } },
            { measurement: "v", value: 6.9, tolerance: { abs: 0.01 } },
            // 1.1 - 1 is more than 0.1
            { measurement: "t", value: 1.1, tolerance: { abs: 0.1 } },
          ],
        },
      ],
    },
  });
  const result = runExpectedCase(slope, createEngineRegistry(), "steep");
  expect(result.outcomes.map(({ allowed, pass }) => [allowed, pass])).toEqual([
    [0.069, true],
    [0.01, false],
    [0.1, true],
  ]);
  expect(result).toMatchObject({ pass: false, ticks: 100, parameters: { friction: 0, angle: 45 } });
  expect(() => runExpectedCase(slope, createEngineRegistry(), "flat")).toThrow(
    "the experiment has no expected case 'flat'",
  );
});
