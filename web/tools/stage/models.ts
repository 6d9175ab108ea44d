import type { Group } from "three";

/** Reads a binary glTF model. The loader is fetched only when a lesson has a model. */
export async function parseModel(bytes: Uint8Array | undefined, asset: string): Promise<Group> {
  try {
    if (!bytes) throw new Error("the lesson has no such file");
    const { GLTFLoader } = await import("three/examples/jsm/loaders/GLTFLoader.js");
    const { scene } = await new GLTFLoader().parseAsync(bytes.slice().buffer, "");
    return scene;
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    throw new Error(`GLB '${asset}' could not be parsed: ${message}`);
  }
}
