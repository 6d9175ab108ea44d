import type { LessonCatalogEntry } from "../../core/src/packs/catalog.ts";
import { type LocalizedTexts, pickLocalized, pickLocalizedKey } from "../i18n/languageTags.ts";

/** The base of every fetched path and of the pages' addresses. */
export const labBasePath = "./";
/** The largest file that is read from disk or taken from a framing page. */
export const maxFileBytes = 25 * 1024 * 1024;

/** Fetches the library's list. Returns nothing when it can't be had. */
export async function fetchCatalog(): Promise<readonly LessonCatalogEntry[] | undefined> {
  try {
    const response = await fetch(`${labBasePath}packs/catalog.json`);
    const entries: unknown = response.ok && (await response.json());
    return Array.isArray(entries) ? entries : undefined;
  } catch {
    // no connection to the page's own files, or not a catalogue
    return undefined;
  }
}

/** Fetches a lesson of the library. */
export async function fetchPack(file: string): Promise<Uint8Array<ArrayBuffer>> {
  const response = await fetch(`${labBasePath}packs/${file}`);
  if (!response.ok) throw new Error(`${file}: HTTP ${response.status}`);
  return new Uint8Array(await response.arrayBuffer());
}

/** The direction an entry belongs to. */
export function groupOf(entry: LessonCatalogEntry): string {
  return entry.group ?? "other";
}

/** A text of an entry and the language that it is in. */
export function entryText(
  texts: LocalizedTexts | undefined,
  lang: string,
): { text: string | undefined; lang: string } {
  return { text: pickLocalized(texts, lang), lang: pickLocalizedKey(texts, lang) ?? "en" };
}
