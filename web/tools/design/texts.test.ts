import { describe, expect, it } from "vitest";
import {
  outOfRangeError,
  requireRunLength,
} from "../../../core/src/engines/automation/refusals.ts";
import { instabilityError } from "../../../core/src/engines/structures/instability.ts";
import type { ThermalDesign } from "../../../core/src/engines/thermal/document.ts";
import { overheatingError } from "../../../core/src/engines/thermal/overheating.ts";
import type { EngineError } from "../../../core/src/protocol/engine.ts";
import { samplePack } from "../../../core/src/testing/loadedPack.ts";
import { programEngineError } from "./program/texts.ts";
import { scaleTicks } from "./scaleLegend.ts";
import { structureEngineError } from "./structure/texts.ts";
import { TemperatureTrace, thermalChartBodies } from "./thermal/chart.ts";
import { thermalEngineError, thermalObjectNamer } from "./thermal/texts.ts";

function thrownBy(action: () => void): EngineError {
  try {
    action();
  } catch (error) {
    return error as EngineError;
  }
  throw new Error("nothing was thrown");
}

describe("an engine's refusal in the learner's words", () => {
  const tooLong = thrownBy(() => requireRunLength(20000, 0.02, "robot"));
  const range = { what: "variable", id: "n", value: "11", range: "0..10" } as const;
  it.each([
    [
      structureEngineError,
      instabilityError({ node: "c", moves: "x" }, 2),
      /node <c> can move sideways/,
    ],
    [structureEngineError, instabilityError({ node: "c" }, 2), /Node <c> is not joined/],
    [thermalEngineError, overheatingError("pot", -274.2, 0), /<pot> would reach -274 °C/],
    [
      programEngineError,
      outOfRangeError(range, "x"),
      /<n> would become 11, but it can only be 0\.\.10\./,
    ],
    [programEngineError, tooLong, /a run is at most 300 s/],
  ] as const)("%o tells of it", (words, { code, message }, expected) => {
    // the run's client writes the code in its own way and appends the place
    for (const [told, text] of [
      [code, message],
      [`ENGINE_${code.toUpperCase()}`, `${message} [design/x/0]`],
    ] as const) {
      expect(words(told, text, "en", id => `<${id}>`)).toMatch(expected);
    }
    expect(words(code, "something else", "en", id => id)).toBeNull();
    expect(words("invalid_argument", message, "en", id => id)).toBeNull();
  });
});

const design: ThermalDesign = {
  schemaVersion: "0.1",
  kind: "thermal",
  materials: [],
  bodies: [
    { id: "tea", material: "m", initial: 80, x: 0, y: 0, nameKey: "part.tea" },
    { id: "block", material: "m", initial: 20, x: 1, y: 0 },
    { id: "bath", material: "m", initial: 20, x: 2, y: 0, fixed: true },
  ],
  links: [{ id: "l1", a: "block", b: "ambient", area: 1 }],
  sensors: ["s1", "s2"].map(id => ({ id, body: "block" })),
};

it("names thermal things as the lesson does, else by what they are", () => {
  const pack = samplePack({ design });
  pack.locales.set("en", new Map([["part.tea", "Tea"]]));
  const name = thermalObjectNamer(
    pack,
    () => design,
    () => "en",
  );
  expect(name("body", "tea")).toBe("Tea");
  expect(name("link", "l1")).toBe("BLOCK – the surroundings");
  expect(name("sensor", "s1")).toBe("thermometer on BLOCK");
  const charted = (of: ThermalDesign) => thermalChartBodies(of, name).map(({ label }) => label);
  expect(charted(design)).toEqual(["BLOCK"]);
  expect(charted({ ...design, sensors: [] })).toEqual(["Tea", "BLOCK"]);
});

it("keeps one sample for each moment of the latest run, at most 600", () => {
  const trace = new TemperatureTrace();
  const add = (time: number, tea: number) =>
    trace.add({ time, temperatures: { tea } }, ["tea", "gone"]);
  add(0, 80);
  add(0, 90);
  for (let time = 1; time <= 600; time++) add(time, 90 - time / 10);
  expect(trace.counts()).toEqual({ tea: 301 });
  expect([trace.points("tea")[0], trace.points("tea").at(-1)]).toEqual([
    [0, 90],
    [600, 30],
  ]);
  add(0, 70);
  expect(trace.points("tea")).toEqual([[0, 70]]);
});

it.each([
  [20, 60, [20, 30, 40, 50, 60]],
  [-3.3, 12.7, [-3.3, 0, 5, 10, 12.7]],
  [0, 0.3, [0]],
  [5, 5, [5]],
])("marks a scale from %d to %d", (low, high, ticks) => {
  expect(scaleTicks(low, high)).toEqual(ticks);
});
