const latin = "[kMGmµnuhcd]?(?:Ω|V|A|W|F|Hz|N|J|Pa|g|m|s|L|l|h|K|t|bar|min|rad)|[kMG]i?B|rpm";
const cyrillic =
  "(?:[кМГмнсд]|мк)?(?:Ом|В|А|Вт|Ф|Гц|Н|Дж|Па|г|м|с|л|ч|К|т|бар|мин|рад)|[кМГ]и?Б|об";

/** A unit's symbol without the word that it may be part of. */
export const unit = `(?:${latin}|${cyrillic}|°[CF]?|%)[²³]?(?![\\p{Script=Latin}\\p{Script=Cyrillic}])`;

const gap = new RegExp(`(?<=\\p{N}[\\u200e\\u2069]*) (?=${unit})`, "gu");

// Only Firefox parts "m/s" as well. Elsewhere it stays as it is written, for searches in the page.
const partsLatin = globalThis.CSS?.supports("-moz-orient: inline") ?? false;
const slash = new RegExp(`/(?=\\(?${partsLatin ? "" : "(?!\\p{Script=Latin})"}${unit})`, "gu");

/**
 * Keeps each number of the text on one line with its unit, and units such as "м/с" whole, by marks
 * that are never seen.
 */
export function wholeQuantities(text: string): string {
  return text.replace(gap, "\u00a0").replace(slash, "/\u2060");
}
