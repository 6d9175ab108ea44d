import "../core/src/node/index.ts";
import type { FluidDesign, FluidPipe } from "../core/src/engines/fluid-networks/document.ts";
import type { FluidEditorOptions } from "../core/src/engines/fluid-networks/editing.ts";
import type { DesignChallenge } from "../core/src/lesson/designEditor.ts";
import { samplePack } from "../core/src/testing/samplePack.ts";

interface WaterTask {
  design: Omit<FluidDesign, "schemaVersion" | "kind">;
  options: FluidEditorOptions;
  challenges: Omit<DesignChallenge, "titleKey" | "textKey">[];
  texts?: Record<string, string>;
}

/** A lesson on a pipe network that the learner may change; a challenge's texts have its id as key. */
export function waterLesson({ design, options, challenges, texts }: WaterTask): Uint8Array {
  return samplePack(({ manifest, documents }) => {
    Object.assign(manifest, { formatVersion: "0.6", id: "org.vornalis.test.water" });
    manifest.compat.requiredEngines = [
      { id: "vornalis.fluid-networks", min: "0.0.1", maxExclusive: "9.0.0" },
    ];
    manifest.entry.design = "design.json";
    documents.design = { schemaVersion: "0.1", kind: "fluid", ...design };
    const { scene, experiment, lesson } = documents;
    for (const member of ["environment", "physicsMaterials", "bodies"]) delete scene[member];
    scene.visuals = [];
    experiment.determinism = {
      ...experiment.determinism,
      ...{ engine: "vornalis.fluid-networks", integrator: "static", fixedTimestep: 0.01 },
    };
    experiment.parameters = [
      { id: "unused", labelKey: "title", unit: "1", min: 0, max: 1, default: 0 },
    ];
    experiment.stop = [{ type: "time", seconds: 0.1 }];
    experiment.measurements = [
      { id: "time", labelKey: "title", quantity: "elapsed_time", unit: "s" },
    ];
    const [expected] = experiment.expected;
    expected.outcomes = [{ measurement: "time", value: 0.1, tolerance: { abs: 1 } }];
    lesson.designEditor = {
      kind: "fluid",
      fluid: options,
      challenges: challenges.map(one => ({ ...one, titleKey: one.id, textKey: one.id })),
    };
    documents["locales/en"].strings = {
      title: "A pipe network",
      ...Object.fromEntries(challenges.map(({ id }) => [id, id])),
      ...texts,
    };
  });
}

const water = { density: 1000, viscosity: 1 };

/** A spring above a village, whose main pipe is shut. */
export function villageLesson(): Uint8Array {
  const pipes: FluidPipe[] = [
    { id: "main", a: "spring", b: "mill", length: 20, diameter: 6, valve: { opening: 0 } },
    { id: "east", a: "mill", b: "school", length: 20, diameter: 6 },
    { id: "south", a: "school", b: "farm", length: 20, diameter: 6 },
  ];
  const ring: FluidPipe = { id: "p1", a: "spring", b: "farm", length: 4.2, diameter: 6 };
  const houses = ["mill", "school", "farm"];
  for (const id of houses) {
    pipes.push({ id: `${id}_tap`, a: id, b: `${id}_house`, length: 10, diameter: 2 });
  }
  return waterLesson({
    design: {
      fluid: water,
      nodes: [
        { id: "spring", nameKey: "spring", x: 0, y: 0, z: 2 },
        { id: "mill", nameKey: "mill", x: 3, y: 2, z: 0 },
        { id: "school", nameKey: "school", x: 6, y: 0, z: 0 },
        { id: "farm", nameKey: "farm", x: 3, y: -2, z: 0 },
        { id: "mill_house", x: 5, y: 3, z: 0 },
        { id: "school_house", x: 8, y: 0, z: 0 },
        { id: "farm_house", x: 5, y: -3, z: 0 },
      ],
      pipes,
      tanks: [{ id: "pool", nameKey: "pool", node: "spring", level: 0.5 }],
      outlets: houses.map(id => ({ id: `${id}_out`, node: `${id}_house` })),
    },
    options: {
      operations: ["pipe", "delete", "diameter", "valve", "pump"],
      diameters: [6, 2, 12],
      pressures: [20, 200],
      lockedPipes: ["main", "mill_tap", "school_tap", "farm_tap"],
      maxPipes: 8,
    },
    challenges: [
      {
        id: "ring",
        goals: houses.map(id => ({ key: `outflow:${id}_out`, op: "ge", value: 0.7 })),
        solution: { pipes: [...pipes, ring] },
      },
    ],
    texts: {
      ...{ spring: "Spring", mill: "Mill", school: "School", farm: "Farm", pool: "Spring pool" },
    },
  });
}

/** A bag that drips through a needle, seen from the side. */
export function dripLesson(): Uint8Array {
  const nodes = (height: number) => [
    { id: "bag", nameKey: "bag", x: 0, y: 0, z: height },
    { id: "hand", nameKey: "hand", x: 0.6, y: 0, z: 0 },
    { id: "vein", x: 0.9, y: 0, z: 0 },
  ];
  const needle = (diameter: number) => [
    { id: "tube", a: "bag", b: "hand", length: 1.8, diameter: 3 },
    { id: "needle", nameKey: "needle", a: "hand", b: "vein", length: 0.3, diameter },
  ];
  return waterLesson({
    design: {
      fluid: water,
      nodes: nodes(0.5),
      pipes: needle(0.4),
      tanks: [{ id: "drip", nameKey: "bag", node: "bag", level: 0.1 }],
      outlets: [{ id: "patient", nameKey: "patient", node: "vein" }],
    },
    options: {
      operations: ["elevation", "diameter", "tank", "fluid"],
      view: "side",
      diameters: [0.4, 0.6, 0.8],
      elevations: [0.5, 1, 1.5],
      levels: [0.1, 0.2],
      fluids: [water, { nameKey: "blood", density: 1060, viscosity: 3.5 }],
      fixedNodes: ["hand", "vein"],
      lockedPipes: ["tube"],
    },
    challenges: [
      {
        id: "higher",
        goals: [{ key: "outflow:patient", op: "ge", value: 0.13 }],
        solution: { nodes: nodes(1.5), pipes: needle(0.6) },
      },
    ],
    texts: { bag: "Bag", hand: "Hand", needle: "Needle", patient: "Patient", blood: "Blood" },
  });
}
