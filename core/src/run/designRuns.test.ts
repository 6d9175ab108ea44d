import { expect, test } from "vitest";
import { designKindRules, designKinds } from "../designs/kinds.ts";
import type { StructureDesign } from "../engines/structures/document.ts";
import type { DesignGoal } from "../lesson/designEditor.ts";
import type { VornError } from "../protocol/error.ts";
import { samplePack } from "../testing/loadedPack.ts";
import { checkDesignGoals, goalHolds, initialDesign, mergeDesign } from "./designRuns.ts";
import { createEngineRegistry } from "./engines.ts";

const registry = createEngineRegistry();

/** A steel bar of 2 m that hangs from a wall and is pulled with 1000 N. */
const hanger: StructureDesign = {
  schemaVersion: "0.1",
  kind: "structure",
  materials: [{ id: "steel", E: 200, density: 7850, yield: 250 }],
  nodes: [
    { id: "wall", x: 0, y: 0 },
    { id: "tip", x: 2, y: 0 },
  ],
  members: [{ id: "bar", a: "wall", b: "tip", material: "steel", area: 100 }],
  supports: [
    { node: "wall", type: "pin" },
    { node: "tip", type: "roller" },
  ],
  loads: [{ node: "tip", fx: 1000, fy: 0 }],
};
const pack = samplePack({
  design: hanger,
  determinism: { engine: "vornalis.structures", integrator: "static" },
  experiment: { stop: [{ type: "time", seconds: 0.01 }] },
});
const goal = (op: DesignGoal["op"], value: number, key = "force:bar", tolerance?: number) => ({
  key,
  op,
  value,
  ...(tolerance === undefined ? {} : { tolerance }),
});

test.each([
  [goal("eq", 5), 5 + 5e-10, true],
  [goal("eq", 5), 5 + 5e-9, false],
  [goal("eq", 5, "v", 0), 5 + 5e-10, false],
  [goal("ne", 5, "v", 1), 5.5, false],
  [goal("le", 5), 5 + 5e-13, true],
  [goal("le", 5), 5.00000001, false],
  [goal("ge", 5), 5 - 5e-13, true],
  [goal("lt", 3), 3, false],
  [goal("gt", 3), 3, false],
  [goal("ne", 3), Number.NaN, false],
] as const)("%o for %d: %s", (wanted, value, holds) => {
  expect(goalHolds(wanted, { [wanted.key]: value })).toBe(holds);
  expect(goalHolds({ ...wanted, key: "constructor" }, { v: value })).toBe(false);
});

test("a design is judged by what its engine reports", () => {
  const goals = [goal("eq", 1000), goal("lt", 10, "max_stress"), goal("eq", 1, "unknown")];
  expect(checkDesignGoals(pack, registry, hanger, { goals })).toMatchObject({
    solved: false,
    failed: [goals[1], goals[2]],
    error: null,
  });

  const loose = mergeDesign(hanger, { supports: [] });
  const refused = checkDesignGoals(pack, registry, loose, { goals });
  expect(refused).toMatchObject({ solved: false, values: null, failed: goals });
  expect(refused.error?.code).toBe("ENGINE_UNSTABLE_STRUCTURE");
});

test("what refuses one pack's run says nothing of another pack with the same design", () => {
  const unused = { id: "p", labelKey: "p", unit: "1", default: 0, min: 0, max: 1 } as const;
  const parameters = (min: number) => ({
    ...pack,
    experiment: { ...pack.experiment, parameters: [{ ...unused, min }] },
  });
  const challenge = { goals: [goal("eq", 1000)] };
  const check = (min: number) => checkDesignGoals(parameters(min), registry, hanger, challenge);
  expect([check(0.5), check(0), check(0.5)].map(({ solved }) => solved)).toEqual([
    false,
    true,
    false,
  ]);
});

test("an editor starts from the patched design and leaves the pack alone", () => {
  const start = { loads: [] };
  const editable = { ...pack, lesson: { designEditor: { start } } } as unknown as typeof pack;
  const design = initialDesign(editable) as StructureDesign;
  expect(design).toEqual({ ...hanger, loads: [] });
  design.nodes.length = 0;
  expect(hanger.nodes).toHaveLength(2);
  expect(initialDesign(pack)).toEqual(hanger);
});

test("a kind that doesn't exist is refused, whatever its name", () => {
  for (const kind of ["constructor", "__proto__", "bridge"]) {
    expect(designKinds.get(kind)).toBeUndefined();
    const refusal = new RegExp(`unknown design kind '${kind}'`);
    expect(() => designKindRules(kind)).toThrow(refusal);
  }
  try {
    designKindRules("bridge");
  } catch (thrown) {
    expect((thrown as VornError).code).toBe("DESIGN_KIND");
  }
});
