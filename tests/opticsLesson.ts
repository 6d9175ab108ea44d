import "../core/src/node/index.ts";
import type { OpticsDesign } from "../core/src/engines/optics/document.ts";
import type { OpticsEditorOptions } from "../core/src/engines/optics/editing.ts";
import type { DesignChallenge } from "../core/src/lesson/designEditor.ts";
import { samplePack } from "../core/src/testing/samplePack.ts";

interface LightTask {
  design: Omit<OpticsDesign, "schemaVersion" | "kind">;
  options: OpticsEditorOptions;
  challenges: Omit<DesignChallenge, "titleKey" | "textKey">[];
  texts: Record<string, string>;
}

/** A lesson on a bench that the learner may change; a challenge's texts have its id as key. */
function lightLesson({ design, options, challenges, texts }: LightTask): Uint8Array {
  return samplePack(({ manifest, documents }) => {
    Object.assign(manifest, { formatVersion: "0.6", id: "org.vornalis.test.light" });
    manifest.compat.requiredEngines = [
      { id: "vornalis.optics", min: "0.0.1", maxExclusive: "9.0.0" },
    ];
    manifest.entry.design = "design.json";
    documents.design = { schemaVersion: "0.1", kind: "optics", ...design };
    const { scene, experiment, lesson } = documents;
    for (const member of ["environment", "physicsMaterials", "bodies"]) delete scene[member];
    scene.visuals = [];
    Object.assign(experiment.determinism, {
      ...{ engine: "vornalis.optics", integrator: "static", fixedTimestep: 0.01 },
    });
    experiment.parameters = [
      { id: "unused", labelKey: "title", unit: "1", min: 0, max: 1, default: 0 },
    ];
    experiment.stop = [{ type: "time", seconds: 0.1 }];
    experiment.measurements = [
      { id: "time", labelKey: "title", quantity: "elapsed_time", unit: "s" },
    ];
    const [expected] = experiment.expected;
    expected.outcomes = [{ measurement: "time", value: 0.1, tolerance: { abs: 0.01 } }];
    lesson.designEditor = {
      kind: "optics",
      optics: options,
      challenges: challenges.map(one => ({ ...one, titleKey: one.id, textKey: one.id })),
    };
    documents["locales/en"].strings = {
      title: "An optical bench",
      ...Object.fromEntries(challenges.map(({ id }) => [id, id])),
      ...texts,
    };
  });
}

/** A submarine's deck hides a ship from the eye; one mirror stands where it doesn't help. */
export const periscopeLesson = () =>
  lightLesson({
    design: {
      bench: { width: 60, height: 40 },
      sources: [
        { id: "ship", nameKey: "ship", type: "beam", x: 5, y: 33, angle: 0, rays: 3, width: 3 },
      ],
      mirrors: [{ id: "old", x: 20, y: 33, angle: 90, length: 8 }],
      blocks: [{ id: "deck", nameKey: "deck", x: 25, y: 14, angle: 90, length: 27 }],
      screens: [{ id: "eye", nameKey: "eye", x: 55, y: 7, angle: 90, length: 8 }],
    },
    options: {
      operations: ["add_mirror", "rotate", "move", "delete"],
      mirrorLengths: [8],
      fixed: ["ship", "deck", "eye"],
      area: [8, 2, 52, 38],
      maxMirrors: 2,
    },
    challenges: [
      {
        id: "see",
        goals: [{ key: "hits:eye", op: "eq", value: 3 }],
        solution: {
          mirrors: [
            { id: "m1", x: 35, y: 33, angle: 135, length: 8 },
            { id: "m2", x: 35, y: 7, angle: 135, length: 8 },
          ],
        },
      },
    ],
    texts: { ship: "Ship", deck: "Deck", eye: "Eye" },
  });

const lens = { x: 40, y: 13, angle: 90, length: 12, focal: 10 } as const;

/** An eye that bends light too strongly, with a block of jelly before it that may be of two kinds. */
export const glassesLesson = () =>
  lightLesson({
    design: {
      bench: { width: 60, height: 26 },
      materials: [
        { id: "gel", nameKey: "gel", n: 1.1, color: [0.6, 0.85, 0.7] },
        { id: "glass", nameKey: "glass", n: 1.5, color: [0.55, 0.75, 0.95] },
      ],
      sources: [
        { id: "far", nameKey: "far", type: "beam", x: 4, y: 13, angle: 0, rays: 5, width: 8 },
      ],
      lenses: [{ id: "eye", nameKey: "eye", ...lens }],
      screens: [{ id: "retina", nameKey: "retina", x: 52, y: 13, angle: 90, length: 16 }],
      media: [{ id: "slab", material: "gel", shape: "rect", x: 14, y: 3, w: 6, h: 20, angle: 30 }],
    },
    options: {
      operations: ["add_lens", "focal", "material", "move"],
      focals: [55, -20, -55],
      lensLengths: [14],
      materials: ["gel", "glass"],
      fixed: ["far", "eye", "retina"],
    },
    challenges: [
      {
        id: "sharp",
        goals: [{ key: "spot_width:retina", op: "le", value: 0.1 }],
        solution: {
          lenses: [
            { id: "eye", nameKey: "eye", ...lens },
            { id: "l1", x: 35, y: 13, angle: 90, length: 14, focal: -55 },
          ],
        },
      },
    ],
    texts: {
      ...{ far: "Far lamp", eye: "Eye lens", retina: "Retina", gel: "Jelly", glass: "Glass" },
    },
  });
