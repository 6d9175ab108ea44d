import "../core/src/node/index.ts";
import { mechanismLimits } from "../core/src/builders/mechanism/offer.ts";
import {
  fourBar,
  joint,
  link,
  slider,
  support,
} from "../core/src/builders/mechanism/sampleMechanism.ts";
import { createEngineRegistry } from "../core/src/engines/index.ts";
import type { MechanismBuilderTask, MechanismDesign } from "../core/src/lesson/builderTasks.ts";
import { buildLesson } from "../core/src/node/library.ts";
import { jsonFileBytes, writePack } from "../core/src/packs/archiveWriter.ts";
import { loadPack } from "../core/src/packs/loadPack.ts";

/** A motor that swings a lever, which pushes as many pistons as fit. */
function pistons(): MechanismDesign {
  const design = fourBar([2, 0.2, 2, 1.5], 60);
  const { parts, joints } = design;
  design.traces = [{ part: "rocker", point: "b" }];
  parts.push(support("s3", 1));
  for (let i = 0; parts.length + 2 <= mechanismLimits.parts; i++) {
    const [rod, piston] = [`rod${i}`, `piston${i}`];
    const length = 1.6 + 0.08 * i;
    parts.push(link(rod, length, -50), slider(piston, 3 + 0.1 * i));
    joints.push(
      joint(`push${i}`, "rocker.b", `${rod}.a`),
      joint(`wrist${i}`, `${rod}.b`, `${piston}.pin`),
      joint(`slide${i}`, "s3.pin", `${piston}.pin`, { type: "prismatic" }),
    );
  }
  return design;
}

/** A lesson that begins with as many parts as a mechanism may have, all of them moving. */
export function largestMechanism(): Uint8Array {
  const { bytes } = buildLesson("lessons", "mechanisms", "four-bar", createEngineRegistry());
  const { manifest, lesson, files } = loadPack(bytes);
  const mechanismBuilder: MechanismBuilderTask = {
    planes: [{ id: "wall", frame: { position: [0, 2, 0] } }],
    area: { min: [-1, -1], max: [3, 2] },
    palette: [
      { type: "support", max: 3 },
      { type: "slider", max: 5 },
      { type: "link", max: 8, length: { default: 1, min: 0.1, max: 2 } },
    ],
    joints: ["revolute", "prismatic"],
    initial: pistons(),
  };
  const { contents, ...head } = manifest;
  for (const engine of head.compat.requiredEngines) {
    engine.features = [...new Set([...(engine.features ?? []), "prismatic"])];
  }
  return writePack(
    head,
    new Map(
      contents.map(({ path, role }) => {
        const changed = role === "lesson" && jsonFileBytes({ ...lesson, mechanismBuilder });
        return [path, { role, bytes: changed || files.get(path)! }];
      }),
    ),
  );
}
