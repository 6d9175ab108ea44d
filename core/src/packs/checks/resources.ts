/*
 * Totals what a lesson pack asks of a device and measures the totals against two sets of limits:
 * fixed ceilings, and the amounts that the pack's own manifest declares. Counting is kept apart
 * from judging, so the totals can be had without a review. In the check, a total above its ceiling
 * is reported as that alone; only a total within the ceiling is then compared with the manifest.
 */
import type { PackResources } from "../../documents/manifest.ts";
import type { SceneDocument } from "../../documents/scene.ts";
import type { LessonPack } from "../../lesson/pack.ts";
import type { PackReview } from "./review.ts";
import { visualTriangles } from "./scene.ts";

/** The resources that a pack uses, and those that its manifest declares. */
export interface PackResourceUse {
  bodies: number;
  nodes: number;
  components: number;
  links: number;
  logicComponents: number;
  triangles: number;
  /** An upper estimate of the memory that the scene needs. */
  memoryMB: number;
  declared: PackResources;
}

export function packResourceUse(pack: LessonPack): PackResourceUse {
  const { scene, circuit, mechanism, logic, assets, manifest } = pack;
  const bodies = scene.bodies?.length ?? 0;
  // A model counts again for each visual that shows it, while a texture below counts once per
  // asset.
  const triangles = scene.visuals.reduce((sum, visual) => sum + visualTriangles(visual, assets), 0);
  let textureBytes = 0;
  // The defaults run from left to right, so an asset without `pixels` gets width times height, and
  // one without a size adds nothing. A 1024 by 1024 image gives 1048576 pixels and 5592405 bytes,
  // about 5.3 MB.
  for (const { width = 0, height = 0, pixels = width * height } of assets.values()) {
    // four bytes per pixel, and a third more for the mipmaps
    textureBytes += Math.floor((pixels * 16) / 3);
  }
  const bytes = textureBytes + triangles * 100 + bodies * 4096 + countColliders(scene) * 1024;
  return {
    bodies,
    nodes: circuit?.nodes.length ?? 0,
    components: circuit?.components.length ?? 0,
    links: mechanism?.links.length ?? 0,
    logicComponents: logic?.components.length ?? 0,
    triangles,
    memoryMB: bytes / megabyte,
    declared: manifest.resources,
  };
}

/** The limits of the smallest supported device, a phone with 2 GB. */
const ceilings = {
  bodies: 200,
  colliders: 400,
  triangles: 100000,
  joints: 200,
  textureDimension: 2048,
  memoryMB: 256,
  /** What the models of all visuals add to the scene. */
  modelObjects: 1000,
};
const megabyte = 1048576;

const countColliders = ({ bodies = [] }: SceneDocument) =>
  bodies.reduce((sum, body) => sum + body.colliders.length, 0);

export function checkResources(review: PackReview): void {
  const { scene, assets } = review.pack;
  const { bodies, triangles, memoryMB: memory, declared } = packResourceUse(review.pack);
  const colliders = countColliders(scene);
  let textureDimension = 0;
  for (const { width = 0, height = 0 } of assets.values()) {
    // The longest side counts, not the area: a 4096 by 16 image breaks the ceiling of 2048.
    textureDimension = Math.max(textureDimension, width, height);
  }

  // Joints have no declared limit here, so their ceiling stands in both places and the comparison
  // with the manifest can't fail for them.
  for (const [resource, used, ceiling, allowed] of [
    ["bodies", bodies, ceilings.bodies, declared.maxBodies],
    ["colliders", colliders, ceilings.colliders, declared.maxColliders],
    ["triangles", triangles, ceilings.triangles, declared.maxTriangles],
    ["joints", scene.joints?.length ?? 0, ceilings.joints, ceilings.joints],
    [
      "texture dimension",
      textureDimension,
      ceilings.textureDimension,
      declared.maxTextureDimension,
    ],
  ] as const) {
    if (used > ceiling) {
      const message = `${resource}: ${used} exceeds the Android 2 GB profile ceiling of ${ceiling}`;
      review.report("LIMIT_EXCEEDED", message, "scene");
    } else {
      // A limit that the manifest leaves out counts as 0.
      review.declared(used, allowed, `${resource}: scene uses ${used}`);
    }
  }

  // A model with no known object count adds 1, so that many such models still reach the ceiling.
  const modelObjects = scene.visuals.reduce((sum, { geometry }) => {
    return sum + (geometry.kind === "primitive" ? 0 : (assets.get(geometry.asset)?.objects ?? 1));
  }, 0);
  if (modelObjects > ceilings.modelObjects) {
    const message = `objects of models: ${modelObjects} exceeds the Android 2 GB profile ceiling of ${ceilings.modelObjects}`;
    review.report("LIMIT_EXCEEDED", message, "scene");
  }

  if (memory > ceilings.memoryMB) {
    const message = `computed peak memory ${memory.toFixed(1)} MB exceeds ${ceilings.memoryMB} MB`;
    review.report("LIMIT_EXCEEDED", message, "scene");
  } else if (memory > declared.estimatedPeakMemoryMB) {
    review.report(
      "RESOURCE_UNDERDECLARED",
      `computed peak memory ${memory.toFixed(2)} MB exceeds declared ${declared.estimatedPeakMemoryMB}`,
      "manifest.json#/resources/estimatedPeakMemoryMB",
    );
  }
}
