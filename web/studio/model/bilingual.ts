import { labTexts } from "../../i18n/labTexts.ts";
import type { InterfaceLocale } from "../../i18n/localeTables.ts";
import russian from "../../locales/ru/lab.json";

// a lesson speaks both languages with the Lab's words, whatever language its author reads
labTexts.register(russian as InterfaceLocale);

/** The languages that lessons are written in here; the first is the one that others fall back on. */
export const lessonLanguages = ["en", "ru"] as const;
export type LessonLanguage = (typeof lessonLanguages)[number];

/** A text of a lesson as its author wrote it; a language without text has no key. */
export type BilingualText = { [language in LessonLanguage]?: string };

/** A text that the Studio words itself, always in both languages. */
export type LabelPair = Record<LessonLanguage, string>;

export function isLessonLanguage(tag: string): tag is LessonLanguage {
  return lessonLanguages.some(language => language === tag);
}

/** The lesson language that serves readers of an interface language. */
export function contentLanguage(tag: string): LessonLanguage {
  return tag === "ru" || tag.startsWith("ru-") ? "ru" : "en";
}

export const bilingual = (en: string, ru: string): LabelPair => ({ en, ru });

/** The same construction in both languages. */
export function inBoth(word: (language: LessonLanguage) => string): LabelPair {
  return bilingual(word("en"), word("ru"));
}

/** The word as it begins a sentence. */
export const capital = (word: string): string => word.charAt(0).toUpperCase() + word.slice(1);

/** The author's text in that language, without blanks around it; empty where there is none. */
export function writtenText(text: BilingualText | undefined, language: LessonLanguage): string {
  return text?.[language]?.trim() ?? "";
}

/** The text in the first of the languages that has one; empty where none has. */
export function firstWritten(
  text: BilingualText | undefined,
  languages: readonly LessonLanguage[],
): string {
  return languages.map(language => writtenText(text, language)).find(Boolean) ?? "";
}

/** The author's text where there is one, else the automatic one. */
export function bilingualOr(text: BilingualText | undefined, automatic: LabelPair): LabelPair {
  return inBoth(language => writtenText(text, language) || automatic[language]);
}

/** Whether a text only says what the Studio would say by itself. */
export function isAutomatic(
  text: BilingualText,
  automatic: LabelPair,
  languages: readonly LessonLanguage[],
): boolean {
  // the library's lessons keep a number and its unit on one line
  return languages.every(
    language => writtenText(text, language).replaceAll("\u00a0", " ") === automatic[language],
  );
}
