import "../core/src/node/index.ts";
import type { ThermalDesign } from "../core/src/engines/thermal/document.ts";
import type { ThermalEditorOptions } from "../core/src/engines/thermal/editing.ts";
import type { DesignChallenge } from "../core/src/lesson/designEditor.ts";
import { samplePack } from "../core/src/testing/samplePack.ts";

interface HeatTask {
  design: Omit<ThermalDesign, "schemaVersion" | "kind">;
  options: ThermalEditorOptions;
  challenges: Omit<DesignChallenge, "titleKey" | "textKey">[];
  /** Seconds that a run lasts. */
  seconds: number;
  texts?: Record<string, string>;
}

/** A lesson on a heat network that the learner may change; a challenge's texts have its id as key. */
export function heatLesson({ design, options, challenges, seconds, texts }: HeatTask): Uint8Array {
  return samplePack(({ manifest, documents }) => {
    Object.assign(manifest, { formatVersion: "0.6", id: "org.vornalis.test.heat" });
    manifest.compat.requiredEngines = [
      { id: "vornalis.thermal", min: "0.0.1", maxExclusive: "9.0.0" },
    ];
    manifest.entry.design = "design.json";
    documents.design = { schemaVersion: "0.1", kind: "thermal", ...design };
    const { scene, experiment, lesson } = documents;
    for (const member of ["environment", "physicsMaterials", "bodies"]) delete scene[member];
    scene.visuals = [];
    experiment.determinism = {
      ...experiment.determinism,
      ...{ engine: "vornalis.thermal", integrator: "implicit-euler", fixedTimestep: 1 },
    };
    experiment.parameters = [
      { id: "unused", labelKey: "title", unit: "1", min: 0, max: 1, default: 0 },
    ];
    experiment.stop = [{ type: "time", seconds }];
    experiment.measurements = [
      { id: "time", labelKey: "title", quantity: "elapsed_time", unit: "s" },
    ];
    const [expected] = experiment.expected;
    expected.outcomes = [{ measurement: "time", value: seconds, tolerance: { abs: 1 } }];
    lesson.playback = { speed: 300 };
    lesson.designEditor = {
      kind: "thermal",
      thermal: options,
      challenges: challenges.map(one => ({ ...one, titleKey: one.id, textKey: one.id })),
    };
    documents["locales/en"].strings = {
      title: "A heat network",
      ...Object.fromEntries(challenges.map(({ id }) => [id, id])),
      ...texts,
    };
  });
}

/** A chip that nothing cools yet, beside a block of metal that stands in the air. */
export const chipLesson = () =>
  heatLesson({
    seconds: 600,
    design: {
      ambient: { temperature: 25 },
      materials: [
        {
          id: "metal",
          nameKey: "metal",
          ...{ conductivity: 200, density: 2700, specificHeat: 900, color: [0.7, 0.73, 0.78] },
        },
        {
          id: "gel",
          nameKey: "gel",
          ...{ conductivity: 0.6, density: 1000, specificHeat: 4186, color: [0.3, 0.55, 0.85] },
        },
      ],
      bodies: [
        { id: "chip", nameKey: "chip", material: "metal", mass: 0.2, initial: 25, x: 0, y: 0 },
        { id: "block", nameKey: "block", material: "metal", mass: 1, initial: 25, x: 5, y: 0 },
      ],
      links: [{ id: "air", a: "block", b: "ambient", area: 0.1, film: 10 }],
      heaters: [{ id: "work", body: "chip", power: 60 }],
      sensors: [{ id: "probe", body: "block", threshold: 80 }],
    },
    options: {
      operations: ["link", "delete", "layers", "film", "sensor", "move", "power"],
      materials: ["gel", "metal"],
      thicknesses: [20, 1],
      areas: [0.01],
      films: [10, 60],
      powers: [60, 2000],
      lockedLinks: ["air"],
      maxLinks: 3,
      maxLayers: 2,
    },
    challenges: [
      {
        id: "find",
        goals: [{ key: "reading:probe", op: "ge", value: 200 }],
        solution: { sensors: [{ id: "probe", body: "chip", threshold: 80 }] },
      },
      {
        id: "cool",
        goals: [{ key: "temperature:chip", op: "le", value: 80 }],
        solution: {
          links: [
            { id: "air", a: "block", b: "ambient", area: 0.1, film: 10 },
            {
              ...{ id: "l1", a: "chip", b: "block", area: 0.01 },
              layers: [{ material: "gel", thickness: 1 }],
            },
          ],
        },
      },
    ],
    texts: { chip: "Computer chip", block: "Metal block", metal: "Metal", gel: "Gel" },
  });
