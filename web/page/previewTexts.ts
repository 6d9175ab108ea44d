import { canonicalLanguageTag, pseudoLocales } from "../i18n/languageTags.ts";
import { type InterfaceLocale, validateInterfaceLocale } from "../i18n/localeTables.ts";
import type { TextCatalog } from "../i18n/textCatalog.ts";
import { recordOf, textsType } from "./previewMessages.ts";

/**
 * Takes the texts that a framing page is writing into the page's own; those with a fault are left
 * out. Returns their language, or undefined if the message holds no texts for this page.
 */
export function takeSentTexts(texts: TextCatalog, event: MessageEvent): string | undefined {
  const { type, catalog } = recordOf(event);
  if (type !== textsType) return undefined;
  const sent = (catalog ?? {}) as Partial<InterfaceLocale>;
  const { language, strings } = sent;
  if (typeof language !== "string" || canonicalLanguageTag(language) !== language) return undefined;
  if (pseudoLocales.has(language) || sent.namespace !== texts.namespace) return undefined;
  if (typeof strings !== "object" || strings === null) return undefined;
  const table: InterfaceLocale = {
    language,
    namespace: texts.namespace,
    status: "partial",
    translators: [{ name: "preview" }],
    reviewers: [],
    updated: "",
    strings: strings as Record<string, string>,
  };
  const { source } = texts;
  const faulty = new Set(validateInterfaceLocale(table, source).map(problem => problem.key));
  table.strings = {
    // every other language falls back on the source texts
    ...(language === source.language && source.strings),
    ...Object.fromEntries(Object.entries(strings).filter(([key]) => !faulty.has(key))),
  };
  texts.register(table);
  return language;
}
