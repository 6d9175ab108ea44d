import "../core/src/node/index.ts";
import { circuitLimits } from "../core/src/builders/circuit/parts.ts";
import { createEngineRegistry } from "../core/src/engines/index.ts";
import type {
  CircuitBuilderTask,
  CircuitDesignWire,
  CircuitPart,
} from "../core/src/lesson/builderTasks.ts";
import { buildLesson } from "../core/src/node/library.ts";
import { jsonFileBytes, writePack } from "../core/src/packs/archiveWriter.ts";
import { loadPack } from "../core/src/packs/loadPack.ts";

/** A lesson whose board begins with as many parts and wires as a circuit may have. */
export function largestCircuit(): Uint8Array {
  const { parts: partCount, wires: wireCount } = circuitLimits;
  const parts = Array.from({ length: partCount }, (_, i): CircuitPart => {
    const place = { x: 2 + 3 * (i % 6), y: 2 + 2.5 * Math.floor(i / 6), rot: 0 } as const;
    if (i === 0) return { id: "bat1", type: "voltage-source", ...place, value: 9 };
    if (i > 12) return { id: `s${i - 12}`, type: "switch", ...place, closed: true };
    return { id: `r${i}`, type: "resistor", ...place, value: 100 };
  });
  // every part leads to the next, and further on to others
  const wires = Array.from({ length: wireCount }, (_, i): CircuitDesignWire => {
    const from = parts[i % partCount]!;
    const to = parts[(i + 1 + Math.floor(i / partCount)) % partCount]!;
    return {
      id: `w${i}`,
      a: { part: from.id, port: from.type === "voltage-source" ? "n" : "b" },
      b: { part: to.id, port: to.type === "voltage-source" ? "p" : "a" },
    };
  });
  const builder: CircuitBuilderTask = {
    board: { width: 20, height: 12 },
    palette: [
      { type: "voltage-source", max: 1, value: { default: 9 } },
      { type: "resistor", max: 12, value: { default: 100 } },
      { type: "switch", max: 12 },
    ],
    initial: { version: 1, parts, wires },
  };

  const { bytes } = buildLesson("lessons", "circuits", "circuit-basics", createEngineRegistry());
  const { manifest, lesson, files } = loadPack(bytes);
  const { contents, ...head } = manifest;
  return writePack(
    head,
    new Map(
      contents.map(({ path, role }) => {
        const changed = role === "lesson" && jsonFileBytes({ ...lesson, builder });
        return [path, { role, bytes: changed || files.get(path)! }];
      }),
    ),
  );
}
