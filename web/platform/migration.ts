import { sha256Hex } from "../../core/src/packs/services.ts";
import { decodeUtf8, encodeUtf8 } from "../../core/src/protocol/bytes.ts";
import { messageOf } from "../../core/src/protocol/error.ts";
import type { NativeProjectStore } from "./deviceStore.ts";
import { encodeProject, type ProjectRecord } from "./project.ts";
import type { ProjectStore } from "./projectStores.ts";

export interface Migration {
  readonly status: "already" | "native-newer" | "nothing" | "invalid" | "migrated";
  /** Why the project is invalid, or the SHA-256 of the migrated project. */
  readonly detail?: string;
}

/**
 * Copies a project from the browser's storage to the native store, once per device. The browser's
 * copy stays. A failed migration isn't marked as done, so the next start tries again.
 */
export async function migrateToNativeStore(
  browser: Pick<ProjectStore, "load">,
  device: NativeProjectStore,
  validate: (record: unknown) => ProjectRecord | Promise<ProjectRecord>,
): Promise<Migration> {
  const marker = await device.loadBytes("migration");
  if (marker && JSON.parse(decodeUtf8(marker.bytes))?.done === true) return { status: "already" };
  const result = await move(browser, device, validate);
  const done = { done: true, from: "indexeddb", ...result };
  try {
    await device.saveBytes("migration", encodeUtf8(JSON.stringify(done)));
  } catch (error) {
    // the project is safe already; the next start finds it in the device's store
    console.warn("the move of the project isn't marked as done:", error);
  }
  return result;
}

async function move(
  browser: Pick<ProjectStore, "load">,
  device: NativeProjectStore,
  validate: (record: unknown) => ProjectRecord | Promise<ProjectRecord>,
): Promise<Migration> {
  if (await device.loadBytes("current")) return { status: "native-newer" };
  const record = await browser.load();
  if (record === undefined) return { status: "nothing" };
  let project: ProjectRecord;
  try {
    project = await validate(record);
  } catch (error) {
    return { status: "invalid", detail: messageOf(error) };
  }
  const { sha256, generation } = await device.saveBytes("current", encodeProject(project));
  const back = await device.loadBytes("current");
  if (!back || sha256Hex(back.bytes) !== sha256 || back.info.generation !== generation) {
    throw new Error("the moved project did not read back identical");
  }
  return { status: "migrated", detail: sha256 };
}
