import { sha256Hex } from "../../core/src/packs/services.ts";
import {
  decodeProject,
  encodeProject,
  fromBase64,
  type ProjectRecord,
  toBase64,
} from "./project.ts";
import type { ProjectStore } from "./projectStores.ts";

/** The storage that a device's native application offers: bytes in named slots. */
export interface NativeProjectBridge {
  save(content: { slot: string; data: string; sha256: string }): Promise<{
    /** The hash of the data that the device stored. */
    sha256: string;
    /** Identifies this write. */
    generation?: unknown;
  }>;
  load(place: { slot: string }): Promise<{
    found: boolean;
    data?: string;
    sha256?: string;
    source?: "current" | "previous";
    damaged?: unknown[];
    generation?: unknown;
  }>;
}

/** Where loaded bytes came from: `previous` when the latest write was damaged. */
export interface LoadInfo {
  readonly source: "current" | "previous" | null;
  readonly damaged: readonly unknown[];
  readonly generation: unknown;
}

/**
 * Stores projects through a device's native application. Every transfer is verified by its SHA-256,
 * and operations run one after the other.
 */
export class NativeProjectStore implements ProjectStore {
  readonly plugin: NativeProjectBridge;
  /** Details of the last load of the current project. */
  lastLoad: LoadInfo = { source: null, damaged: [], generation: null };
  private queue: Promise<unknown> = Promise.resolve();

  constructor(plugin: NativeProjectBridge) {
    this.plugin = plugin;
  }

  /** Runs the operation after all earlier ones, whether they succeed or not. */
  run<Result>(operation: () => Promise<Result>): Promise<Result> {
    const result = this.queue.then(operation);
    this.queue = result.catch(() => {});
    return result;
  }

  saveBytes(slot: string, bytes: Uint8Array): Promise<{ generation: unknown; sha256: string }> {
    return this.run(async () => {
      const sha256 = sha256Hex(bytes);
      const answer = await this.plugin.save({ slot, data: toBase64(bytes), sha256 });
      if (answer.sha256 !== sha256) {
        throw new Error("the device confirmed different data than was sent");
      }
      return { generation: answer.generation ?? null, sha256 };
    });
  }

  loadBytes(slot: string): Promise<{ bytes: Uint8Array; info: LoadInfo } | undefined> {
    return this.run(async () => {
      const answer = await this.plugin.load({ slot });
      const info: LoadInfo = {
        source: answer.found ? (answer.source ?? "current") : null,
        damaged: answer.damaged ?? [],
        generation: answer.generation ?? null,
      };
      const bytes = answer.found ? fromBase64(answer.data ?? "") : undefined;
      if (bytes && sha256Hex(bytes) !== answer.sha256) {
        throw new Error("the saved project did not arrive intact (checksum)");
      }
      if (slot === "current") this.lastLoad = info;
      return bytes && { bytes, info };
    });
  }

  async save(project: ProjectRecord): Promise<void> {
    await this.saveBytes("current", encodeProject(project));
  }

  async load(): Promise<unknown> {
    const saved = await this.loadBytes("current");
    return saved && decodeProject(saved.bytes);
  }

  async clear(): Promise<never> {
    throw new Error("clearing saved projects is not supported on this device");
  }
}
