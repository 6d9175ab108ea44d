import type { PackManifest } from "../documents/manifest.ts";
import { jsonFileBytes, type PackFile, writePack } from "../packs/archiveWriter.ts";
import { samplePack as loadedPack } from "./loadedPack.ts";

/** The parts of a small valid pack, loosely typed so that a test can break them. */
export interface SamplePack {
  // biome-ignore-start lint/suspicious/noExplicitAny: tests write what the types forbid
  manifest: any;
  documents: Record<string, any>;
  // biome-ignore-end lint/suspicious/noExplicitAny: as above
  /** Further files, or replacements for documents. */
  files: Record<string, PackFile>;
}

/** Returns the bytes of a pack in which a box falls for half a second, changed by `change`. */
export function samplePack(change: (pack: SamplePack) => void = () => {}): Uint8Array {
  const { manifest, scene, experiment } = loadedPack({
    scene: {
      environment: { gravity: [0, -9.81, 0], frictionCombine: "min" },
      materials: [{ id: "red", baseColor: [1, 0, 0, 1] }],
      physicsMaterials: [{ id: "wood", staticFriction: 0.4, kineticFriction: 0.3, restitution: 0 }],
      bodies: [
        {
          id: "box",
          type: "dynamic",
          transform: { position: [0, 5, 0] },
          mass: { $param: "mass" },
          colliders: [
            { id: "hull", shape: { type: "box", size: [1, 1, 1] }, physicsMaterial: "wood" },
          ],
        },
      ],
      visuals: [
        {
          id: "box",
          body: "box",
          material: "red",
          geometry: { kind: "primitive", shape: { type: "box", size: [1, 1, 1] } },
        },
      ],
    },
    determinism: { fixedTimestep: 0.001 },
    experiment: {
      titleKey: "title",
      objectiveKey: "title",
      parameters: [{ id: "mass", labelKey: "title", unit: "kg", default: 1, min: 1, max: 5 }],
      stop: [{ type: "time", seconds: 0.5 }],
      measurements: [
        { id: "speed", labelKey: "title", quantity: "final_speed", unit: "m/s", body: "box" },
      ],
      expected: [
        {
          id: "half_second",
          titleKey: "title",
          parameters: {},
          outcomes: [{ measurement: "speed", value: 4.905, tolerance: { rel: 0.001 } }],
        },
      ],
    },
  });
  const { core, views } = manifest.compat;
  const pack: SamplePack = {
    manifest: {
      ...manifest,
      formatVersion: "0.2",
      id: "org.vornalis.test.fall",
      titleKey: "title",
      descriptionKey: "title",
      compat: {
        core,
        requiredEngines: [{ id: "vornalis.rigid-body", min: "0.0.1", maxExclusive: "9.0.0" }],
        views,
      },
      resources: { ...manifest.resources, maxBodies: 1, maxColliders: 1, maxTriangles: 12 },
      entry: { scene: "scene.json", experiment: "experiment.json", lesson: "lesson.json" },
    },
    documents: {
      scene,
      experiment,
      lesson: { schemaVersion: "0.1", summaryKey: "title" },
      "locales/en": { locale: "en", strings: { title: "A falling box" } },
    },
    files: {
      "licenses/LICENSE.txt": { role: "license", bytes: new TextEncoder().encode("Free.\n") },
    },
  };
  change(pack);
  const files = new Map<string, PackFile>();
  for (const [name, document] of Object.entries(pack.documents)) {
    const role = (name.startsWith("locales/") ? "locale" : name) as PackFile["role"];
    files.set(`${name}.json`, { role, bytes: jsonFileBytes(document) });
  }
  for (const [path, file] of Object.entries(pack.files)) files.set(path, file);
  return writePack(pack.manifest as PackManifest, files);
}
