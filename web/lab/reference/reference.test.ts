import { fileURLToPath } from "node:url";
import { describe, expect, it } from "vitest";
import type { CircuitDocument } from "../../../core/src/documents/circuit.ts";
import type { LogicDocument } from "../../../core/src/documents/logic.ts";
import type { SceneDocument, SceneVisual } from "../../../core/src/documents/scene.ts";
import { buildLesson, listLessons } from "../../../core/src/node/library.ts";
import { loadPack } from "../../../core/src/packs/loadPack.ts";
import { createEngineRegistry } from "../../../core/src/run/engines.ts";
import { layoutSchematic, type SchematicLayout } from "./circuitLayout.ts";
import { countRouteCollisions, layoutLogicScheme, routeAroundGates } from "./logicLayout.ts";

const library = fileURLToPath(new URL("../../../lessons", import.meta.url));
const registry = createEngineRegistry();
const packs = listLessons(library)
  .filter(({ group }) => group === "circuits" || group === "logic")
  .map(({ group, name }) => loadPack(buildLesson(library, group, name, registry).bytes));

/** The cells of a net's wires, and the neighbours that they join. */
function cellsOf({ runs }: SchematicLayout["wires"][number]) {
  const joins = runs.flatMap(([x1, y1, x2, y2]) => {
    const length = Math.max(x2 - x1, y2 - y1);
    const [dx, dy] = [Math.sign(x2 - x1), Math.sign(y2 - y1)];
    return Array.from({ length }, (_, i) => [
      `${x1 + i * dx},${y1 + i * dy}`,
      `${x1 + (i + 1) * dx},${y1 + (i + 1) * dy}`,
    ]);
  });
  return { joins, cells: new Set(joins.flat()) };
}

/** A diagram must say the same as the circuit: each node in one piece, and no two run together. */
function expectFaithful(layout: SchematicLayout) {
  expect(layout.problems).toEqual([]);
  const used = new Set<string>();
  for (const wire of layout.wires) {
    const { joins, cells } = cellsOf(wire);
    const reached = new Set([...cells].slice(0, 1));
    for (let size = 0; size < reached.size; ) {
      size = reached.size;
      for (const join of joins) {
        if (join.some(cell => reached.has(cell))) for (const cell of join) reached.add(cell);
      }
    }
    expect(reached.size, `pieces of ${wire.net}`).toBe(cells.size);
    for (const join of joins) {
      expect(used, `${wire.net} on another wire`).not.toContain(join.join());
      used.add(join.join());
    }
    const ends = layout.parts.flatMap(({ nets, body, ends }) => {
      const [[ax, ay], [bx, by]] = ends;
      const symbol = body && (ax + ay > bx + by ? [body[1], body[0]] : body);
      return (symbol ?? ends).filter((_, i) => nets[i] === wire.net);
    });
    for (const end of ends) expect(cells, `${wire.net} at its parts`).toContain(end.join());
  }
}

describe("diagrams of the library", () => {
  const circuits = packs
    .filter(pack => pack.circuit)
    .map(pack => [pack.manifest.id, pack] as const);
  it.each(circuits)("%s shows its circuit", (_, { circuit, scene }) => {
    expectFaithful(layoutSchematic(circuit!, scene));
  });

  const logic = packs.filter(pack => pack.logic).map(pack => [pack.manifest.id, pack] as const);
  it.each(logic)("%s shows its logic", (_, pack) => {
    const { problems, ok, design, offer } = layoutLogicScheme(pack.logic!, pack.scene);
    expect(problems).toEqual([]);
    expect(ok).toBe(true);
    for (const wire of design.wires) {
      const route = routeAroundGates(design, offer, wire);
      expect(countRouteCollisions(design, offer, wire, route), wire.id).toBe(0);
    }
  });
});

type Place = [x: number, z: number];

/** A scene with a bar for each part, lying along x unless it stands along z. */
function bench(parts: Record<string, Place | { at: Place; turn: number; length?: number }>) {
  const visuals = Object.entries(parts).map(([component, place]): SceneVisual => {
    const { at, turn, length = 0.6 } = Array.isArray(place) ? { at: place, turn: 0 } : place;
    return {
      id: `v_${component}`,
      body: null,
      local: { position: [at[0], 0, at[1]], rotation: { eulerDeg: [0, turn, 0] } },
      geometry: { kind: "primitive", shape: { type: "box", size: [length, 0.1, 0.1] } },
      material: "steel",
      component,
    };
  });
  return { visuals } as SceneDocument;
}

const resistor = (id: string, a: string, b: string, resistance = 10) =>
  ({ id, type: "resistor", ports: { a, b }, resistance }) as const;
const source = {
  id: "bat1",
  type: "voltage-source",
  ports: { p: "x", n: "y" },
  voltage: 5,
} as const;
const wire = (id: string, a: string, b: string) => ({ id, type: "wire", ports: { a, b } }) as const;
const circuit = (...components: CircuitDocument["components"]): CircuitDocument => {
  const nodes = new Set(components.flatMap(({ ports }) => Object.values(ports)));
  return { schemaVersion: "0.1", ground: "y", nodes: [...nodes].map(id => ({ id })), components };
};

describe("circuit diagrams", () => {
  it("turn parts without port markers towards what they join", () => {
    // both as they lie would cross their wires between them
    const layout = layoutSchematic(
      circuit(source, resistor("r1", "y", "x")),
      bench({ bat1: [0, 0], r1: [0, 1] }),
    );
    expectFaithful(layout);
    const [battery, load] = layout.parts;
    expect(battery!.ends[0][0]).toBe(load!.ends[1][0]);
  });

  it("join the nodes of wires that the scene doesn't show, and leave out an ideal voltmeter", () => {
    const layout = layoutSchematic(
      circuit(
        source,
        resistor("r1", "x", "z"),
        wire("w1", "z", "y"),
        resistor("m", "x", "y", 1e12),
      ),
      bench({ bat1: [0, 0], r1: [0, 1] }),
    );
    expectFaithful(layout);
    expect(layout.parts.map(({ id }) => id)).toEqual(["bat1", "r1"]);
    expect(layout.nodeAt.get("z")).toEqual(layout.nodeAt.get("y"));
  });

  it("lead a slanting wire round a corner", () => {
    const slant = { at: [0.8, 0.5] as Place, turn: -45, length: 1.4 };
    const layout = layoutSchematic(
      circuit(source, resistor("r1", "z", "x"), wire("w1", "y", "z")),
      bench({ bat1: [0, 0], r1: [1.6, 1.2], w1: slant }),
    );
    expectFaithful(layout);
  });

  const loop = circuit(source, resistor("r1", "x", "y"));
  it.each([
    ["a part is missing in the scene", bench({ bat1: [0, 0] }), "r1 is not on the board"],
    ["two parts stand on each other", bench({ bat1: [0, 0], r1: [0, 0] }), "r1 on another symbol"],
    [
      "a part is too short",
      bench({ bat1: [0, 0], r1: { at: [0, 1], turn: 0, length: 0.2 } }),
      "on a symbol",
    ],
    ["the parts are far apart", bench({ bat1: [0, 0], r1: [1e9, 0] }), "too large"],
  ])("are not shown when %s", (_, scene, problem) => {
    const { ok, problems } = layoutSchematic(loop, scene);
    expect(ok).toBe(false);
    expect(problems.join()).toContain(problem);
  });
});

describe("logic diagrams", () => {
  const gate = (inputs?: number): LogicDocument => ({
    schemaVersion: "0.1",
    components: [
      { id: "a", type: "input" },
      { id: "g", type: "and", ...(inputs && { inputs }) },
      { id: "out", type: "output" },
    ],
    wires: [
      { id: "w1", from: { component: "a", port: "y" }, to: { component: "g", port: "d" } },
      { id: "w2", from: { component: "g", port: "y" }, to: { component: "out", port: "a" } },
      { id: "w3", from: { component: "a", port: "y" }, to: { component: "out", port: "a" } },
    ],
  });

  it("give a gate the inputs that its wires need, spread close parts and go round them", () => {
    const scene = bench({ a: [0, 0], g: [0.5, 0], out: [1, 0] });
    const { ok, design, offer } = layoutLogicScheme(gate(2), scene);
    expect(ok).toBe(true);
    const [a, g] = design.parts;
    expect(design.parts.map(({ item }) => item)).toEqual(["switch", "and", "lamp"]);
    expect(g!.inputs).toBe(4);
    expect(g!.x - a!.x).toBe(4.5);
    const past = design.wires[2]!;
    expect(countRouteCollisions(design, offer, past, routeAroundGates(design, offer, past))).toBe(
      0,
    );
  });

  it.each([
    ["two parts stand on one place", bench({ a: [0, 0], g: [0, 0], out: [1, 0] }), "on one place"],
    ["a part is missing", bench({ a: [0, 0], g: [1, 0] }), "out is not on the board"],
  ])("are not shown when %s", (_, scene, problem) => {
    const { ok, problems } = layoutLogicScheme(gate(), scene);
    expect(ok).toBe(false);
    expect(problems.join()).toContain(problem);
  });
});
