import type { LessonCatalogEntry } from "../../core/src/packs/catalog.ts";
import { labText } from "../i18n/labTexts.ts";
import { type LocalizedTexts, pickLocalized, pickLocalizedKey } from "../i18n/languageTags.ts";
import { byId } from "../page/dom.ts";
import type { LabApp } from "./app.ts";

/** The base of every fetched path and of the page's addresses. */
export const labBasePath = "./";
/** The largest file that is read from disk or taken from a framing page. */
export const maxFileBytes = 25 * 1024 * 1024;

export const lessonNamePattern = /^[a-z0-9][a-z0-9-]{0,80}$/;
export const packFilePattern = /^[a-z0-9][a-z0-9.-]{0,120}\.vornpack$/;

/** Loads the library's list. Without it the library is empty and the page still works. */
export async function loadCatalog(app: LabApp): Promise<void> {
  let entries: unknown;
  try {
    const response = await fetch(`${labBasePath}packs/catalog.json`);
    if (response.ok) entries = await response.json();
  } catch {
    // no connection to the page's own files, or not a catalogue
  }
  app.catalog = Array.isArray(entries) ? entries : [];
  fillSamples(app);
}

/** Returns the open lesson's entry, if the library has this version of it. */
export function entryNow(app: LabApp): LessonCatalogEntry | undefined {
  const manifest = app.pack?.manifest;
  return app.catalog.find(e => e.id === manifest?.id && e.version === manifest.version);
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

/** Refills the hidden list of all lessons, through which automation opens them. */
export function fillSamples(app: LabApp): void {
  const list = byId<HTMLSelectElement>("samples");
  list.replaceChildren(new Option(labText(app.lang, "lessons"), ""));
  let place: HTMLElement = list;
  let group: string | undefined;
  for (const entry of app.catalog) {
    if (entry.group !== undefined && entry.group !== group) {
      group = entry.group;
      const heading = document.createElement("optgroup");
      heading.label = labText(app.lang, `grp_${group}`);
      list.append(heading);
      place = heading;
    }
    const title = entryText(entry.title, app.lang);
    const option = new Option(title.text ?? entry.id, entry.file);
    option.lang = title.lang;
    place.append(option);
  }
}
