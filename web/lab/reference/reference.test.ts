import { fileURLToPath } from "node:url";
import { it } from "vitest";
import { createEngineRegistry } from "../../../core/src/engines/index.ts";
import { buildLesson, listLessons } from "../../../core/src/node/library.ts";
import { loadPack } from "../../../core/src/packs/loadPack.ts";
import { layoutSchematic } from "./circuitLayout.ts";

const library = fileURLToPath(new URL("../../../lessons", import.meta.url));
const registry = createEngineRegistry();
it("x", () => {
  for (const { group, name } of listLessons(library)) {
    if (group !== "circuits") continue;
    const pack = loadPack(buildLesson(library, group, name, registry).bytes);
    const t = performance.now();
    const l = layoutSchematic(pack.circuit!, pack.scene);
    console.log(
      name,
      performance.now() - t,
      l.problems,
      l.size,
      JSON.stringify(l.parts),
      JSON.stringify(l.wires),
      l.dots,
      [...l.nodeAt],
    );
  }
});
