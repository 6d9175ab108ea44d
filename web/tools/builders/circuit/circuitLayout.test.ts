import { describe, expect, test } from "vitest";
import { compileCircuitDesign } from "../../../../core/src/builders/circuit/compile.ts";
import { circuitPartReadings } from "../../../../core/src/builders/circuit/readings.ts";
import { readCircuit } from "../../../../core/src/engines/electrical-dc/circuit.ts";
import { solveCircuit } from "../../../../core/src/engines/electrical-dc/solve.ts";
import type {
  CircuitDesign,
  CircuitDesignWire,
  CircuitPart,
} from "../../../../core/src/lesson/builderTasks.ts";
import type { EngineState } from "../../../../core/src/protocol/messages.ts";
import { seededRandom } from "../../../../core/src/testing/designRuns.ts";
import { type Box, gapBetween, overlap } from "../../boards/boxes.ts";
import { extents } from "./circuitLabels.ts";
import { CircuitLayout, type CircuitRun } from "./circuitLayout.ts";

// What is drawn says the same as what was computed.

const board = { width: 16, height: 10 };
const texts = {
  label: ({ id, value }: CircuitPart) => ({ name: id.toUpperCase(), value: `${value} Ω` }),
  resultLines: () => ["−225 mA", "4.50 V", "1.01 W"],
};

/** A battery and resistors side by side: each end is joined to the same end of a part before it. */
function sideBySide(places: readonly (readonly [number, number])[], pick = (_: number) => 0) {
  const parts = places.map(([x, y], i): CircuitPart => {
    const what = i === 0 ? { id: "b1", type: "voltage-source" } : { id: `r${i}`, type: "resistor" };
    return { ...(what as Pick<CircuitPart, "id" | "type">), x, y, rot: 0, value: 9 * (i + 1) };
  });
  const wires = parts.slice(1).flatMap(({ id }, i) =>
    (["a", "b"] as const).map((port, side): CircuitDesignWire => {
      const other = pick(i + 1);
      const pole = (["p", "n"] as const)[side]!;
      const b = { part: parts[other]!.id, port: other === 0 ? pole : port };
      return { id: `w${2 * i + side}`, a: { part: id, port }, b };
    }),
  );
  return { version: 1, parts, wires } satisfies CircuitDesign;
}

function run(design: CircuitDesign): CircuitRun {
  const compiled = compileCircuitDesign(design, {
    board,
    palette: [
      { type: "voltage-source", max: 1, value: { default: 9 } },
      { type: "resistor", max: 9, value: { default: 9 } },
    ],
  });
  const { nodes, ...circuit } = compiled.circuit!;
  const { branches, nodes: all, ground } = readCircuit({ ...circuit, nodes: nodes.map(n => n.id) });
  const state = { circuit: solveCircuit(branches, all, ground) } as unknown as EngineState;
  return { compiled, readings: circuitPartReadings(design, compiled, state) };
}

/** The words of a circuit, with their parts, in a view with so many pixels to a board unit. */
function wordsOf(design: CircuitDesign, scale: number, lines: number) {
  const seen = { ...design, carried: undefined };
  const words = new CircuitLayout(board, texts).wordsAtParts(seen, run(design), 13 / scale, lines);
  return design.parts.flatMap(part => {
    const { name, results } = words.get(part.id)!;
    return [name, results].flatMap(text => (text ? [{ part, box: text.box }] : []));
  });
}

const seeds = Array.from({ length: 40 }, (_, seed) => seed);
const grid = [1, 4, 7].flatMap(y => [2, 6, 10, 14].map(x => [x, y] as const));

function anyCircuit(seed: number): CircuitDesign {
  const random = seededRandom(seed);
  const below = (end: number) => Math.floor(random() * end);
  const free = [...grid];
  const places = [1, 2, 3, 4, 5].map(() => free.splice(below(free.length), 1)[0]!);
  return sideBySide(places, below);
}

test("drawn currents never lie on each other, and where they meet as much comes in as goes out", () => {
  for (const design of seeds.map(anyCircuit)) {
    const seen = { ...design, carried: undefined };
    const flows = new CircuitLayout(board, texts).currents(seen, run(design));
    const name = (point: readonly number[]) => point.map(at => at.toFixed(3)).join();
    const sums = new Map<string, number>();
    const add = (point: readonly number[], current: number) =>
      sums.set(name(point), (sums.get(name(point)) ?? 0) + current);
    for (const { current, a2d, b2d } of flows) {
      add(a2d, -current);
      add(b2d, current);
    }
    for (const sum of sums.values()) expect(sum).toBeCloseTo(0, 9);
    const lines = flows.map(({ a2d, b2d }) => [name(a2d), name(b2d)].sort().join(" "));
    expect(new Set(lines).size).toBe(lines.length);
    // by its name a current's dots go on from where they are
    expect(new Set(flows.map(({ id }) => id)).size).toBe(flows.length);
  }
});

describe("the words at a part", () => {
  const away = (box: Box, { type, x, y }: CircuitPart) => {
    const { top, bottom } = extents[type];
    return gapBetween(box, { x0: x - 0.7, y0: y - top, x1: x + 0.7, y1: y + bottom });
  };

  test.each([
    ["a phone", 24, 1],
    ["a tablet", 34, 2],
  ])("are nearest to it and cover no others on %s", (_, scale, lines) => {
    for (const design of seeds.map(anyCircuit)) {
      const words = wordsOf(design, scale, lines);
      for (const [i, { part, box }] of words.entries()) {
        const near = design.parts.map(other => away(box, other));
        expect(away(box, part)).toBe(Math.min(...near));
        for (const other of words.slice(i + 1)) expect(overlap(box, other.box)).toBe(0);
      }
    }
  });

  test.each([
    ["a phone", 24, 1],
    ["a desktop", 45, 2],
  ])("keep off the wires of parts side by side on %s", (_, scale, lines) => {
    const design = sideBySide([
      [8, 8],
      [8, 5],
      [8, 2],
    ]);
    const words = wordsOf(design, scale, lines);
    expect(words).toHaveLength(6);
    // the wires run up and down at 7 and 9
    for (const { box } of words)
      for (const x of [7, 9])
        expect(box.x0 < x && x < box.x1 && box.y1 > 2 && box.y0 < 8).toBe(false);
  });
});
