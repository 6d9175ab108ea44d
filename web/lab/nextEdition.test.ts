import { expect, test } from "vitest";
import type { StructureDesign } from "../../core/src/engines/structures/document.ts";
import { samplePack } from "../../core/src/testing/loadedPack.ts";
import { designInEdition } from "./nextEdition.ts";

test("of a learner's bars only those go whose node the lesson's next edition no longer has", () => {
  /** Bars are written as the two nodes that they join. */
  const truss = (nodes: string, ...bars: string[]): StructureDesign => ({
    ...{ schemaVersion: "0.1", kind: "structure", supports: [{ node: "a", type: "pin" }] },
    materials: [{ id: "steel", E: 210, density: 7850, yield: 235 }],
    nodes: [...nodes].map((id, i) => ({ id, x: i * i, y: i })),
    members: bars.map(bar => {
      const [a = "", b = ""] = bar;
      return { id: bar, a, b, material: "steel", area: 100 };
    }),
    loads: [],
  });
  const lessonWith = (design: StructureDesign) => {
    const structure = { operations: ["add_member" as const], areas: [100] };
    const designEditor = { kind: "structure" as const, structure, challenges: [] };
    return samplePack({ design, lesson: { designEditor } as never });
  };
  const [before, now] = [truss("abcd", "ab", "cd"), truss("abc", "ab")].map(lessonWith);
  const own = truss("abcd", "ab", "cd", "ac", "ad");
  expect(designInEdition(now!, own, before!)).toEqual(truss("abc", "ab", "ac"));
});
