import { expect, test } from "vitest";
import type {
  CircuitBuilderTask,
  CircuitDesign,
  CircuitDesignWire,
  CircuitPart,
} from "../../lesson/builderTasks.ts";
import { createEngineRegistry } from "../../run/engines.ts";
import { RunSession } from "../../run/session.ts";
import { samplePack } from "../../testing/loadedPack.ts";
import { circuitLabPack, circuitSignature, compileCircuitDesign } from "./compile.ts";
import { circuitPortPosition } from "./parts.ts";
import { circuitBuilderMetrics, circuitPartReadings } from "./readings.ts";
import { validateCircuitDesign } from "./validate.ts";

const task: CircuitBuilderTask = {
  board: { width: 20, height: 10 },
  maxWires: 20,
  palette: [
    { type: "voltage-source", max: 2, value: { default: 9 } },
    { type: "resistor", max: 4, value: { default: 100, min: 1, max: 1000 } },
    { type: "switch", max: 3 },
  ],
};

const place = { x: 5, y: 5, rot: 0 as const };
const battery = (id: string, value = 9): CircuitPart => ({
  id,
  type: "voltage-source",
  ...place,
  value,
});
const resistor = (id: string, value = 100): CircuitPart => ({
  id,
  type: "resistor",
  ...place,
  value,
});
const contact = (id: string, closed: boolean): CircuitPart => ({
  id,
  type: "switch",
  ...place,
  closed,
});

/** Wires are written "part.port part.port" and called w1, w2, … */
function design(parts: CircuitPart[], ...wires: string[]): CircuitDesign {
  const end = (name: string) => {
    const [part, port] = name.split(".");
    return { part, port } as CircuitDesignWire["a"];
  };
  return {
    version: 1,
    parts,
    wires: wires.map((wire, i) => {
      const [a, b] = wire.split(" ") as [string, string];
      return { id: `w${i + 1}`, a: end(a), b: end(b) };
    }),
  };
}

/** Runs the design in the engine as a lesson does, whose length is bound to a parameter. */
function run(drawn: CircuitDesign) {
  const compiled = compileCircuitDesign(drawn, task);
  const lesson = samplePack({
    determinism: { engine: "vornalis.electrical-dc", integrator: "static" },
    experiment: {
      parameters: [{ id: "length", labelKey: "l", unit: "s", default: 0.02, min: 0.01, max: 1 }],
      stop: [{ type: "time", seconds: { $param: "length" } }],
    },
  });
  const session = new RunSession(circuitLabPack(lesson, compiled), createEngineRegistry());
  session.run();
  expect(session.tick).toBe(2);
  return {
    compiled,
    readings: circuitPartReadings(drawn, compiled, session.lastState),
    metrics: circuitBuilderMetrics(drawn, compiled, session.lastState),
  };
}

test("two equal resistors in series and in parallel", () => {
  const parts = [battery("v1"), resistor("r1"), resistor("r2")];
  const series = run(design(parts, "v1.p r1.a", "r1.b r2.a", "r2.b v1.n")).metrics;
  expect(series).toMatchObject({ series_pair: 1, parallel_pair: 0, active_resistor_count: 2 });
  expect(series.equivalent_resistance).toBeCloseTo(200, 9);
  expect(series.total_power_dissipated).toBeCloseTo(81 / 200, 12);

  const parallel = run(design(parts, "v1.p r1.a", "r1.a r2.b", "r1.b v1.n", "v1.n r2.a")).metrics;
  expect(parallel).toMatchObject({ series_pair: 0, parallel_pair: 1 });
  expect(parallel.battery_current).toBeCloseTo(0.18, 12);
});

test("a part behind an open switch has no voltage to speak of, the switch neither", () => {
  const drawn = design(
    [battery("v1"), resistor("r1"), resistor("r2", 1), contact("s1", false), resistor("lost")],
    "v1.p r1.a",
    "r1.b v1.n",
    "r1.a s1.a",
    "s1.b r2.a",
  );
  const { compiled, readings, metrics } = run(drawn);
  expect(compiled.issues).toEqual([
    { severity: "info", code: "unused_parts", parts: ["lost"] },
    { severity: "info", code: "floating_parts", parts: ["s1"] },
  ]);
  expect(compiled.circuit?.components.at(-1)).toEqual({
    id: "tie1",
    type: "resistor",
    ports: { a: "n_r2_a", b: "n_v1_n" },
    resistance: 1e12,
  });
  expect(readings.get("s1")).toEqual({ current: 0, voltage: null, power: null, closed: false });
  expect(readings.get("r2")?.current).toBeCloseTo(0, 15);
  expect(readings.has("lost")).toBe(false);
  expect(metrics.open_switch_voltage).toBe(0);
});

test("every wired part is counted, also behind an open switch; a loose one isn't", () => {
  const parts = [battery("v1"), resistor("r1"), contact("s1", false), resistor("r2")];
  const wires = ["v1.p r1.a", "r1.b v1.n", "v1.p s1.a", "s1.b r2.a"];
  expect(run(design([...parts, resistor("r3")], ...wires)).metrics).toMatchObject({
    battery_count: 1,
    resistor_count: 2,
    active_resistor_count: 1,
    switch_count: 1,
    switch_open_count: 1,
  });
});

test("an open switch in a loop holds the battery's voltage; no current means no resistance", () => {
  const parts = [battery("v1"), contact("s1", false), resistor("r1")];
  const { metrics } = run(design(parts, "v1.p s1.a", "s1.b r1.a", "r1.b v1.n"));
  expect(metrics.open_switch_voltage).toBeCloseTo(9, 9);
  expect(metrics.equivalent_resistance).toBe(Infinity);
});

test.each<[string, CircuitDesign, object[]]>([
  [
    "nothing is wired",
    design([resistor("r1")]),
    [
      { severity: "info", code: "unused_parts", parts: ["r1"] },
      { severity: "error", code: "no_battery", parts: [] },
    ],
  ],
  [
    "two circuits that don't touch",
    design(
      [battery("v1"), resistor("r1"), battery("v2"), resistor("r2")],
      "v1.p r1.a",
      "r1.b v1.n",
      "v2.p r2.a",
      "r2.b v2.n",
    ),
    [{ severity: "error", code: "separate_circuits", parts: ["v2", "r2"] }],
  ],
  [
    "a wire across the battery, beside an open switch whose tie is not mentioned",
    design([battery("v1"), contact("s1", false)], "v1.p v1.n", "v1.p s1.a"),
    [
      { severity: "info", code: "floating_parts", parts: ["s1"] },
      { severity: "error", code: "short_circuit", parts: ["v1", "w1"] },
    ],
  ],
])("no circuit: %s", (_, drawn, issues) => {
  const compiled = compileCircuitDesign(drawn, task);
  expect(compiled).toMatchObject({ ok: false, circuit: null, issues });
  expect(circuitSignature(compiled)).toBe("");
  expect(() => circuitLabPack(samplePack({}), compiled)).toThrow("the design does not compile");
});

test("the signature follows the circuit and not the drawing", () => {
  const of = (parts: CircuitPart[]) =>
    circuitSignature(compileCircuitDesign(design(parts, "v1.p r1.a", "r1.b v1.n"), task));
  const first = of([battery("v1"), resistor("r1")]);
  expect(of([battery("v1"), { ...resistor("r1"), x: 9, rot: 90 }])).toBe(first);
  expect(of([battery("v1"), resistor("r1", 101)])).not.toBe(first);
});

test("a learner may call a part tie1", () => {
  const parts = [battery("v1"), resistor("tie1"), contact("s1", false)];
  const { metrics } = run(design(parts, "v1.p tie1.a", "tie1.b v1.n", "v1.p s1.a"));
  expect(metrics.battery_current).toBeCloseTo(0.09, 12);
});

test("ports lie one unit from the centre on whole coordinates, the first one backwards", () => {
  const at = (rot: 0 | 90 | 180 | 270, port: string) =>
    circuitPortPosition({ type: "voltage-source", x: 3, y: 4, rot }, port);
  expect([at(0, "p"), at(0, "n"), at(90, "p"), at(180, "n"), at(270, "n")]).toEqual([
    [2, 4],
    [4, 4],
    [3, 3],
    [2, 4],
    [3, 3],
  ]);
});

test.each<[string, unknown, string[]]>([
  ["not a design (version 1)", null, []],
  ["more than 24 parts", design(Array.from({ length: 25 }, (_, i) => resistor(`r${i}`))), []],
  ['bad or duplicate part id "R1"', design([resistor("R1")]), []],
  ["bad or duplicate part id undefined", { version: 1, parts: [null], wires: [] }, []],
  [
    "part type 'constructor' is not offered by this lesson or engine",
    design([{ ...resistor("r1"), type: "constructor" as never }]),
    ["r1"],
  ],
  [
    "at most 2 part(s) of type voltage-source",
    design([battery("v1"), battery("v2"), battery("v3")]),
    ["v3"],
  ],
  ["part outside the board", design([{ ...resistor("r1"), x: 20.5 }]), ["r1"]],
  // a value that can't be compared, and one that can't be printed
  ["part outside the board", design([{ ...resistor("r1"), y: { toString: 1 } as never }]), ["r1"]],
  [
    'value {"toString":1} is not allowed for resistor',
    design([resistor("r1", { toString: 1 } as never)]),
    ["r1"],
  ],
  ["value 1001 is not allowed for resistor", design([resistor("r1", 1001)]), ["r1"]],
  // the lesson sets no bounds for batteries, the engine does
  ["value 10000000 is not allowed for voltage-source", design([battery("v1", 1e7)]), ["v1"]],
  [
    "a switch has a boolean 'closed' and no value",
    design([{ ...contact("s1", true), value: 1 }]),
    ["s1"],
  ],
  ['bad or duplicate wire id "w1"', design([battery("v1"), resistor("w1")], "v1.p w1.a"), []],
  ["wire w1 ends at an unknown port", design([battery("v1")], "v1.p v1.b"), ["w1"]],
  ["wire w1 connects a port to itself", design([battery("v1")], "v1.p v1.p"), ["w1"]],
])("refused: %s", (detail, drawn, parts) => {
  expect(validateCircuitDesign(drawn as CircuitDesign, task)).toEqual([
    { severity: "error", code: "invalid_design", parts, detail },
  ]);
});
