/*
 * Computes manifest values from the documents themselves: the format version, the resource figures
 * and the set of text keys. The three functions don't depend on each other. Where the lesson has a
 * mechanism or logic builder, the figures cover the builder's limits as well as what the documents
 * already hold.
 */
import { logicLimits } from "../builders/logic/offer.ts";
import { mechanismLimits } from "../builders/mechanism/offer.ts";
import type { EntryName, FormatVersion, PackResources } from "../documents/manifest.ts";
import type { LessonPack } from "../lesson/pack.ts";
import { packResourceUse } from "./checks/resources.ts";

// Derives what a manifest states about its documents, for code that writes packs.

/** The oldest format that knows every document of the lesson. */
export function neededFormat({
  lesson,
  circuit,
  mechanism,
  logic,
  design,
}: { readonly [name in EntryName]?: object | null }): FormatVersion {
  const has = (member: string) => lesson != null && Object.hasOwn(lesson, member);
  // Newest first, because the first match decides: a circuit beside a `logicBuilder` gives "0.5",
  // not "0.3". The versions for whole documents must agree with `optionalEntries` in loadPack.ts,
  // which refuses a document under an older format.
  if (design || has("teacher") || has("playback")) return "0.6";
  if (logic || has("logicBuilder")) return "0.5";
  if (mechanism || has("mechanismBuilder")) return "0.4";
  if (circuit || has("builder")) return "0.3";
  return lesson ? "0.2" : "0.1";
}

/** The resources that every lesson declares at least. */
export const leastResources: PackResources = {
  estimatedPeakMemoryMB: 2,
  maxBodies: 0,
  maxColliders: 0,
  maxTriangles: 0,
  maxTextureDimension: 0,
};

/** The resources for the lesson's documents and for anything a learner may build in it. */
export function neededResources(pack: LessonPack): PackResources {
  const { scene, circuit, mechanism, logic, lesson } = pack;
  const use = packResourceUse(pack);
  // An asset without a width or height counts as 0, and the 0 in the later `Math.max` keeps a pack
  // without assets from yielding -Infinity.
  const sides = [...pack.assets.values()].map(({ width = 0, height = 0 }) =>
    Math.max(width, height),
  );
  const resources: PackResources = {
    ...leastResources,
    maxBodies: use.bodies,
    maxColliders: (scene.bodies ?? []).reduce((sum, body) => sum + body.colliders.length, 0),
    maxTriangles: use.triangles,
    estimatedPeakMemoryMB: Math.max(leastResources.estimatedPeakMemoryMB, Math.ceil(use.memoryMB)),
    maxTextureDimension: Math.max(0, ...sides),
  };
  if (circuit) {
    resources.maxNodes = use.nodes;
    resources.maxComponents = use.components;
  }
  const linkage = lesson?.mechanismBuilder;
  if (mechanism || linkage) {
    const joints = mechanism?.joints.length ?? 0;
    // The larger figure wins, so an initial mechanism beyond the builder's limit is still covered.
    resources.maxLinks = Math.max(use.links, linkage ? mechanismLimits.parts + 1 : 0);
    resources.maxMechanismJoints = Math.max(joints, linkage ? mechanismLimits.joints : 0);
  }
  const gates = lesson?.logicBuilder;
  if (logic || gates) {
    const wires = logic?.wires.length ?? 0;
    resources.maxLogicComponents = Math.max(use.logicComponents, gates ? logicLimits.parts : 0);
    resources.maxLogicWires = Math.max(wires, gates ? logicLimits.wires : 0);
  }
  return resources;
}

/** Every text key that the documents name. */
export function textKeysOf(documents: readonly unknown[]): Set<string> {
  const keys = new Set<string>();
  const walk = (value: unknown): void => {
    if (typeof value !== "object" || value === null) return;
    for (const [name, member] of Object.entries(value)) {
      // Array items have their index as name, so strings directly in an array are never collected.
      if (typeof member === "string" && name.endsWith("Key")) keys.add(member);
      else walk(member);
    }
  };
  documents.forEach(walk);
  return keys;
}
