import { type LessonPack, packText } from "../../../core/src/lesson/pack.ts";

/**
 * The title of a saved lesson by language, for the home screen; without texts for a pack that
 * doesn't pass the check. A long check would hold the page on every visit, so the title is kept by
 * the pack's hash.
 */
export interface SavedTitle {
  sha256: string;
  texts: Readonly<Record<string, string>> | null;
}

const storageKey = "vornalis.savedTitle";

export function titleOf(sha256: string, pack: LessonPack | null): SavedTitle {
  if (!pack) return { sha256, texts: null };
  const { titleKey, defaultLocale } = pack.manifest;
  // the lesson's own language comes first: it is shown to whoever reads none of them
  const locales = new Set([defaultLocale, ...pack.locales.keys()]);
  const texts = Array.from(locales, locale => [locale, packText(pack, titleKey, locale)]);
  return { sha256, texts: Object.fromEntries(texts) };
}

export function keepTitle(title: SavedTitle): void {
  try {
    localStorage.setItem(storageKey, JSON.stringify(title));
  } catch {
    // the next visit checks the pack again
  }
}

export function keptTitle(sha256: string): SavedTitle | undefined {
  try {
    const title: SavedTitle | null = JSON.parse(localStorage.getItem(storageKey) ?? "null");
    return title?.sha256 === sha256 ? title : undefined;
  } catch {
    return undefined;
  }
}
