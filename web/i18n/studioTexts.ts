import english from "../locales/en/studio.json";
import russian from "../locales/ru/studio.json";
import { isRightToLeft, languageFallbacks, scriptAwareParents } from "./languageTags.ts";
import { type InterfaceLocale, tableText } from "./localeTables.ts";
import { formatPlainNumber } from "./numbers.ts";
import { TextCatalog, type TextParameters } from "./textCatalog.ts";

export const studioEnglishTexts = english as InterfaceLocale;
export const studioRussianTexts = russian as InterfaceLocale;

/** The texts of the Studio and of the Translation workbench. */
export const studioTexts = new TextCatalog("studio", studioEnglishTexts, languageFallbacks, {
  parents: scriptAwareParents,
  isolate: isRightToLeft,
  num: formatPlainNumber,
});
studioTexts.register(studioRussianTexts);

/** The key of one of the Studio's texts. */
export type StudioKey = keyof (typeof english)["strings"];

export function studioText(tag: string, key: StudioKey, parameters?: TextParameters): string {
  return studioTexts.t(tag, key, parameters);
}

export function isStudioKey(key: string): key is StudioKey {
  return tableText(studioEnglishTexts, key) !== undefined;
}

/** A text in both lesson languages, for the names and labels that the Studio writes into a lesson. */
export function studioTextPair(key: StudioKey): { en: string; ru: string } {
  return { en: studioText("en", key), ru: studioText("ru", key) };
}
