import {
  canonicalLanguageTag,
  isolateDirection,
  languageParents,
  placeholderPattern,
  primaryLanguage,
} from "./languageTags.ts";
import { type InterfaceLocale, type TranslationStatus, tableText } from "./localeTables.ts";
import { wholeQuantities } from "./quantities.ts";

export type TextParameters = Readonly<Record<string, string | number>>;

export interface TextCatalogOptions {
  /** The tags whose texts a reader of the tag can read, the tag itself first. */
  parents?: (tag: string) => readonly string[];
  /** Whether filled-in values must be isolated from the direction of the text around them. */
  isolate?: (tag: string) => boolean;
  num?: (x: number) => string;
}

/**
 * The interface texts of one namespace in every language that has been registered. A missing text
 * comes from the next language in the chain, which ends with the source language.
 */
export class TextCatalog {
  readonly namespace: string;
  readonly sourceLanguage: string;
  private readonly tables = new Map<string, InterfaceLocale>();
  private readonly chains = new Map<string, readonly string[]>();
  private readonly ownTextSets = new Map<string, ReadonlySet<string>>();
  private readonly shownLanguages = new Map<string, string>();
  private readonly fallbacks: (tag: string) => readonly string[];
  private readonly parents: (tag: string) => readonly string[];
  private readonly isolate: (tag: string) => boolean;
  private readonly num: (x: number) => string;

  constructor(
    namespace: string,
    source: InterfaceLocale,
    fallbacks: (tag: string) => readonly string[] = () => [],
    options: TextCatalogOptions = {},
  ) {
    this.namespace = namespace;
    this.sourceLanguage = source.language;
    this.fallbacks = fallbacks;
    this.parents = options.parents ?? languageParents;
    this.isolate = options.isolate ?? (() => false);
    this.num = options.num ?? String;
    this.requireNamespace(source);
    this.tables.set(source.language, source);
  }

  get source(): InterfaceLocale {
    return this.tables.get(this.sourceLanguage)!;
  }

  get keys(): string[] {
    return Object.keys(this.source.strings);
  }

  /** The registered languages, the source language first. */
  get languages(): string[] {
    return [...this.tables.keys()];
  }

  /** Adds a language's texts, or replaces them. The table isn't validated. */
  register(table: InterfaceLocale): void {
    this.requireNamespace(table);
    const tag = canonicalLanguageTag(table.language);
    if (!tag) throw new Error(`${table.language}: not a language tag`);
    this.tables.set(tag, table);
    this.chains.clear();
    this.ownTextSets.clear();
    this.shownLanguages.clear();
  }

  private requireNamespace(table: InterfaceLocale): void {
    if (table.namespace !== this.namespace) {
      throw new Error(`${table.language}/${table.namespace}: not the ${this.namespace} texts`);
    }
  }

  catalog(tag: string): InterfaceLocale | undefined {
    return this.tables.get(canonicalLanguageTag(tag) ?? tag);
  }

  has(tag: string): boolean {
    return this.catalog(tag) !== undefined;
  }

  /** The languages in which a text is looked up, in order. */
  chain(tag: string): readonly string[] {
    let chain = this.chains.get(tag);
    if (!chain) {
      const parents = this.parents(tag);
      chain = [...new Set([...parents, ...parents.flatMap(this.fallbacks), this.sourceLanguage])];
      this.chains.set(tag, chain);
    }
    return chain;
  }

  /** The unfilled text and the language that it is from. */
  lookup(tag: string, key: string): { text: string; from: string } | undefined {
    for (const from of this.chain(tag)) {
      const table = this.tables.get(from);
      const text = table && tableText(table, key);
      if (text) return { text, from };
    }
    return tableText(this.source, key) === "" ? { text: "", from: this.sourceLanguage } : undefined;
  }

  /** The text to show. An unknown key shows as itself. */
  t(tag: string, key: string, parameters: TextParameters = {}): string {
    const found = this.lookup(tag, key);
    if (!found) return key;
    const text = fillPlaceholders(found.text, parameters, this.isolate(tag), this.num);
    const kept = this.tables.get(found.from)?.keptInSource?.includes(key) ?? false;
    const origin = kept ? this.sourceLanguage : found.from;
    if (
      primaryLanguage(origin) !== primaryLanguage(shownLanguage) &&
      // A short word may be the same in both languages; then it isn't marked as foreign.
      (kept || !this.ownTexts(shownLanguage).has(found.text))
    ) {
      recordTextOrigin(text, origin, kept ? "kept" : "fallback");
    }
    return text;
  }

  /** All texts written in the tag's language. */
  ownTexts(tag: string): ReadonlySet<string> {
    let texts = this.ownTextSets.get(tag);
    if (!texts) {
      const own = this.chain(tag).filter(
        member => primaryLanguage(member) === primaryLanguage(tag),
      );
      texts = new Set(own.flatMap(member => Object.values(this.tables.get(member)?.strings ?? {})));
      this.ownTextSets.set(tag, texts);
    }
    return texts;
  }

  /** The language in which a page for `tag` is actually shown. */
  shownLanguage(tag: string): string {
    const known = this.shownLanguages.get(tag);
    if (known !== undefined) return known;
    const hasTexts = (member: string) =>
      Object.values(this.tables.get(member)?.strings ?? {}).some(text => text !== "");
    const shown = this.chain(tag).find(hasTexts) ?? this.sourceLanguage;
    this.shownLanguages.set(tag, shown);
    return shown;
  }

  completeness(tag: string): { translated: number; total: number; ratio: number } {
    const table = this.catalog(tag);
    const keys = this.keys;
    const translated = table ? keys.filter(key => tableText(table, key)).length : 0;
    return { translated, total: keys.length, ratio: keys.length ? translated / keys.length : 0 };
  }

  status(tag: string): TranslationStatus {
    const table = this.catalog(tag);
    const { translated, total } = this.completeness(tag);
    if (!table || translated === 0) return "fallback";
    const complete = table.status === "verified" || table.status === "needs-review";
    return translated < total && complete ? "partial" : table.status;
  }
}

/** Fills in each placeholder that has a value. Braces within a value aren't placeholders. */
export function fillPlaceholders(
  text: string,
  parameters: TextParameters,
  isolate: boolean,
  num: (x: number) => string,
): string {
  return text.replace(placeholderPattern, (placeholder, name: string) => {
    const value = Object.hasOwn(parameters, name) ? parameters[name] : undefined;
    if (value === undefined) return placeholder;
    const filled = typeof value === "number" ? num(value) : String(value);
    return isolate ? isolateDirection(filled) : filled;
  });
}

/** Why a text on the page is in another language than the page. */
export type TextOriginKind = "fallback" | "kept" | "content";

export interface TextOriginEntry {
  lang: string;
  kind: TextOriginKind;
}

const originLimit = 4000;

// Screen readers need the language of each text. Many modules put texts on the page, so the texts
// in other languages are remembered here by their content, and the elements are marked afterwards.
// The map is in order of use, the least recent first.
const origins = new Map<string, TextOriginEntry>();
let shownLanguage = "en";

/** Sets the page's language. Forgets the recorded texts, because they may no longer be foreign. */
export function setShownLanguage(tag: string): void {
  if (tag === shownLanguage) return;
  shownLanguage = tag;
  origins.clear();
}

export function recordTextOrigin(
  shown: string,
  lang: string,
  kind: TextOriginKind = "fallback",
): void {
  const text = wholeQuantities(shown.trim());
  if (text === "") return;
  const held = origins.get(text);
  const keep =
    held?.kind === "content" &&
    kind !== "content" &&
    primaryLanguage(held.lang) === primaryLanguage(lang);
  origins.delete(text);
  origins.set(text, keep ? held : { lang, kind });
  if (origins.size > originLimit) origins.delete(origins.keys().next().value!);
}

/** Records the given lesson texts that aren't in the page's language. */
export function markContentTexts(pairs: Iterable<readonly [text: string, lang: string]>): void {
  for (const [text, lang] of pairs) {
    if (primaryLanguage(lang) !== primaryLanguage(shownLanguage)) {
      recordTextOrigin(text, lang, "content");
    }
  }
}

export function textOrigin(text: string): TextOriginEntry | undefined {
  return origins.get(wholeQuantities(text.trim()));
}

export function hasTextOrigins(): boolean {
  return origins.size > 0;
}
