import statusIndex from "../locales/status.json";
import {
  appSourceLanguage,
  canonicalLanguageTag,
  type PseudoKind,
  placeholderNames,
  placeholderPattern,
} from "./languageTags.ts";

/** No table declares `fallback`; it is the status of a language without any texts. */
export const translationStatuses = ["verified", "needs-review", "partial", "fallback"] as const;
export type TranslationStatus = (typeof translationStatuses)[number];

export interface LocaleReviewer {
  name: string;
  date?: string;
}

/** The interface texts of one namespace in one language, as stored in `web/locales/<tag>/`. */
export interface InterfaceLocale {
  language: string;
  namespace: string;
  status: TranslationStatus;
  /** Marks the table that the others of its namespace translate. */
  role?: "source";
  /** The language and the revision of the texts that were translated. */
  source?: { language: string; revision: string };
  translators: { name: string }[];
  reviewers: LocaleReviewer[];
  note?: string;
  updated: string;
  /** Keys that keep the source text, because this language has no confirmed term. */
  keptInSource?: string[];
  strings: Record<string, string>;
}

/** Returns the table's text for a key. Unlike a plain lookup, it ignores inherited members. */
export function tableText(table: InterfaceLocale, key: string): string | undefined {
  return Object.hasOwn(table.strings, key) ? table.strings[key] : undefined;
}

export interface LocaleProblem {
  key?: string;
  problem: string;
  detail?: string;
}

const markup = /<\s*[a-z!/]/i;
/** Direction controls are refused too: they can make a text read as something else. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: finding them is the point
const controlCharacters = /[\0-\x08\x0b-\x1f\x7f\u202a-\u202e\u2066-\u2069]/g;

export function hasMarkup(text: string): boolean {
  return markup.test(text);
}

export function hasControlCharacters(text: string): boolean {
  return withoutControlCharacters(text) !== text;
}

export function withoutControlCharacters(text: string): string {
  return text.replace(controlCharacters, "");
}

/** Returns the problems of a translation of the source table. */
export function validateInterfaceLocale(
  table: InterfaceLocale,
  source: InterfaceLocale,
): LocaleProblem[] {
  const problems: LocaleProblem[] = [];
  const { language, namespace, status } = table;
  if (canonicalLanguageTag(language) !== language)
    problems.push({ problem: "language", detail: language });
  if (namespace !== source.namespace) problems.push({ problem: "namespace", detail: namespace });
  if (!translationStatuses.includes(status))
    problems.push({ problem: "status", detail: String(status) });

  for (const [key, text] of Object.entries(table.strings)) {
    const original = tableText(source, key);
    if (original === undefined) problems.push({ key, problem: "unknown_key" });
    else if (typeof text !== "string" || text.trim() === "")
      problems.push({ key, problem: "empty" });
    else problems.push(...textProblems(key, text, original));
  }

  for (const key of table.keptInSource ?? []) {
    const original = tableText(source, key);
    const text = tableText(table, key);
    if (original === undefined || text !== original)
      problems.push({ key, problem: "kept_in_source", detail: text ?? "missing" });
  }

  if (table.role !== "source") {
    const complete = Object.keys(source.strings).every(key => tableText(table, key));
    if ((status === "verified" || status === "needs-review") && !complete)
      problems.push({ problem: "complete_status", detail: status });
    if (status === "verified" && !table.reviewers?.length)
      problems.push({ problem: "verified_without_reviewer" });
  }
  return problems;
}

function* textProblems(key: string, text: string, original: string): Generator<LocaleProblem> {
  const expected = placeholderNames(original).join(",");
  const found = placeholderNames(text).join(",");
  if (expected !== found)
    yield { key, problem: "placeholders", detail: `${expected || "-"} / ${found || "-"}` };
  if (text.length > Math.max(200, 4 * original.length))
    yield { key, problem: "too_long", detail: String(text.length) };
  if (hasMarkup(text) && !hasMarkup(original)) yield { key, problem: "markup" };
  if (text !== text.normalize("NFC")) yield { key, problem: "not_nfc" };
  if (hasControlCharacters(text)) yield { key, problem: "control_chars" };
}

const accents = new Map(
  zip(
    "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ",
    "áƀçđéƒĝĥíĵķĺɱñóþʠŕšţúṽŵẋýžÁƁÇĐÉƑĜĤÍĴĶĹṀÑÓÞǪŔŠŢÚṼŴẊÝŽ",
  ),
);

function zip(plain: string, accented: string): [string, string][] {
  const signs = [...accented];
  return Array.from(plain, (letter, i) => [letter, signs[i]!]);
}

/**
 * Generates a test language with a text for every key: `XA` is accented and a third longer, `XB`
 * runs from right to left. Plain English on the page then shows a text that isn't in the tables.
 */
export function pseudoLocalize(source: InterfaceLocale, kind: PseudoKind): InterfaceLocale {
  const strings = Object.entries(source.strings).map(([key, text]) => [
    key,
    text && pseudoText(text, kind),
  ]);
  return {
    language: kind === "XA" ? "en-XA" : "ar-XB",
    namespace: source.namespace,
    status: "partial",
    source: { language: source.language, revision: "pseudo" },
    translators: [{ name: "pseudo-localisation" }],
    reviewers: [],
    note: "a check of the interface, not a language",
    updated: source.updated,
    strings: Object.fromEntries(strings),
  };
}

function pseudoText(text: string, kind: PseudoKind): string {
  // Splitting at a pattern with a group puts the placeholders' names at the odd indices.
  const accented = text
    .split(placeholderPattern)
    .map((piece, i) =>
      i % 2 ? `{${piece}}` : Array.from(piece, c => accents.get(c) ?? c).join(""),
    )
    .join("");
  return kind === "XA"
    ? `⟦${accented}${"·".repeat(Math.max(1, Math.round(text.length / 3)))}⟧`
    : `\u200f⟦\u202e${accented}\u202c⟧`;
}

export interface TranslationState {
  translated: number;
  total: number;
  status: TranslationStatus;
}

/** Computes the entry of `statusIndex` for one table file. */
export function tableState(table: InterfaceLocale, source: InterfaceLocale): TranslationState {
  const keys = Object.keys(source.strings);
  return {
    translated: keys.filter(key => tableText(table, key)).length,
    total: keys.length,
    status: table.status,
  };
}

/** How complete the shipped texts of a language are, without loading them. */
export function translationStatus(tag: string, namespace: string): TranslationState {
  const stateOf = (language: string) => {
    const index = statusIndex as Record<string, Record<string, TranslationState>>;
    const states = Object.hasOwn(index, language) ? index[language]! : {};
    return Object.hasOwn(states, namespace) ? states[namespace] : undefined;
  };
  return (
    stateOf(tag) ?? {
      translated: 0,
      total: stateOf(appSourceLanguage)?.total ?? 0,
      status: "fallback",
    }
  );
}
