import { transact } from "./database.ts";
import type { ProjectRecord } from "./project.ts";

/** Keeps the one current project of this device. */
export interface ProjectStore {
  /**
   * Resolves when the project is safely stored. After a failure the previous one is still there.
   */
  save(record: ProjectRecord): Promise<void>;
  /** The saved project, still to be validated, or undefined. */
  load(): Promise<unknown>;
}

const projects = ["vornalis", "projects"] as const;
const currentProject = "current";

/** The project store of a plain browser. */
export class IndexedDbProjectStore implements ProjectStore {
  async save(record: ProjectRecord): Promise<void> {
    await transact(...projects, "readwrite", store => store.put(record, currentProject));
  }

  load(): Promise<unknown> {
    return transact(...projects, "readonly", store => store.get(currentProject));
  }

  clear(): Promise<void> {
    return transact(...projects, "readwrite", store => store.delete(currentProject));
  }
}

/** After this time a lesson opens without its stored translations. */
const translationsMs = 1000;
const translations = ["vornalis-translations", "translations"] as const;

/** The lesson translations that were imported on this device, each for one version of a pack. */
export class TranslationLibrary {
  static key(packId: string, version: string, locale = ""): string {
    return `${packId}@${version}#${locale}`;
  }

  async put(packId: string, version: string, locale: string, text: string): Promise<void> {
    const key = TranslationLibrary.key(packId, version, locale);
    await transact(...translations, "readwrite", store => store.put(text, key));
  }

  async forPack(packId: string, version: string): Promise<string[]> {
    const prefix = TranslationLibrary.key(packId, version);
    const range = IDBKeyRange.bound(prefix, `${prefix}\uffff`);
    const kept = await transact(
      ...translations,
      "readonly",
      store => store.getAll(range),
      translationsMs,
    );
    return kept.filter(text => typeof text === "string");
  }

  remove(packId: string, version: string, locale: string): Promise<void> {
    const key = TranslationLibrary.key(packId, version, locale);
    return transact(...translations, "readwrite", store => store.delete(key));
  }
}
