import type { ExperimentDeterminism, ExperimentDocument } from "../documents/experiment.ts";
import type { SceneBody, SceneDocument } from "../documents/scene.ts";
import type { LessonPack } from "../lesson/pack.ts";

export interface PackParts
  extends Partial<Pick<LessonPack, "circuit" | "mechanism" | "logic" | "design" | "lesson">> {
  scene?: Partial<SceneDocument>;
  experiment?: Partial<ExperimentDocument>;
  determinism?: Partial<ExperimentDeterminism>;
}

/** A loaded pack around a few documents, for tests and benchmarks; it ends after one second. */
export function samplePack(parts: PackParts): LessonPack {
  const { scene, experiment, determinism, ...documents } = parts;
  const engine = determinism?.engine ?? "vornalis.rigid-body";
  return {
    manifest: {
      format: "vornpack",
      formatVersion: "0.6",
      id: "vornalis.sample",
      version: "1.0.0",
      defaultLocale: "en",
      locales: ["en"],
      titleKey: "pack.title",
      descriptionKey: "pack.description",
      domain: "other",
      license: { spdx: "CC0-1.0", file: "licenses/LICENSE.txt" },
      authors: [{ name: "VORNALIS" }],
      compat: {
        core: { min: "0.1.0", maxExclusive: "0.2.0" },
        requiredEngines: [{ id: engine, min: "0.1.0", maxExclusive: "0.2.0" }],
        views: ["3d"],
      },
      resources: {
        estimatedPeakMemoryMB: 1,
        maxBodies: 0,
        maxColliders: 0,
        maxTriangles: 0,
        maxTextureDimension: 0,
      },
      entry: { scene: "scene/scene.json", experiment: "experiment/experiment.json" },
      contents: [],
    },
    scene: {
      schemaVersion: "0.1",
      units: { length: "m", mass: "kg", time: "s", angle: "deg" },
      coordinateSystem: { handedness: "right", up: "y" },
      materials: [],
      visuals: [],
      views: [
        { id: "main", type: "3d", mode: "perspective", position: [0, 2, 5], target: [0, 0, 0] },
      ],
      ...scene,
    },
    experiment: {
      schemaVersion: "0.1",
      id: "sample",
      titleKey: "experiment.title",
      objectiveKey: "experiment.objective",
      parameters: [],
      determinism: {
        engine,
        fixedTimestep: 0.01,
        integrator: "semi-implicit-euler",
        solverIterations: 20,
        seed: 1,
        precision: "float64",
        ...determinism,
      },
      launch: { initialState: "from_scene", trigger: "user_start" },
      stop: [{ type: "time", seconds: 1 }],
      measurements: [],
      expected: [],
      ...experiment,
    },
    lesson: null,
    circuit: null,
    mechanism: null,
    logic: null,
    design: null,
    ...documents,
    locales: new Map(),
    sha256: "0".repeat(64),
    files: new Map(),
    assets: new Map(),
  };
}

/**
 * A 1 kg cube of 0.2 m on a plank that is 10 m long and tilted down towards +x by the parameter
 * `angle`; both touch with the friction of the parameter `friction`.
 */
export function slopeScene(cube: Partial<SceneBody> = {}): Partial<SceneDocument> {
  return {
    environment: { gravity: [0, -9.81, 0], frictionCombine: "min" },
    physicsMaterials: [
      {
        id: "wood",
        staticFriction: { $param: "friction" },
        kineticFriction: { $param: "friction" },
        restitution: 0,
      },
    ],
    bodies: [
      {
        id: "plank",
        type: "static",
        transform: { rotation: { eulerDeg: [0, 0, { $param: "angle", scale: -1 }] } },
        colliders: [
          { id: "board", shape: { type: "box", size: [10, 0.1, 1] }, physicsMaterial: "wood" },
        ],
      },
      {
        id: "cube",
        type: "dynamic",
        mass: 1,
        transform: { parent: "plank", position: [-4, 0.15, 0] },
        colliders: [
          { id: "hull", shape: { type: "box", size: [0.2, 0.2, 0.2] }, physicsMaterial: "wood" },
        ],
        ...cube,
      },
    ],
  };
}

/** The slope's two parameters: a friction coefficient and degrees. */
export function slopeParameters(friction: number, angle: number): ExperimentDocument["parameters"] {
  return [
    { id: "friction", labelKey: "p.friction", unit: "1", default: friction, min: 0, max: 2 },
    { id: "angle", labelKey: "p.angle", unit: "deg", default: angle, min: 0, max: 80 },
  ];
}
