import {
  loadLocales,
  readLanguageChoice,
  resolveLanguage,
  saveLanguageChoice,
} from "../i18n/languageChoice.ts";
import { type LanguageDialogOptions, openLanguageDialog } from "../i18n/languageDialog.ts";
import type { TextCatalog } from "../i18n/textCatalog.ts";
import { latestOnly } from "./latestOnly.ts";

/** Loads the texts that a page shows in a language. Returns false when they couldn't be had; the page still works. */
export async function ensureLanguage(texts: readonly TextCatalog[], tag: string): Promise<boolean> {
  try {
    await loadLocales(tag, texts);
    return true;
  } catch (error) {
    console.warn(`texts of ${tag} not loaded:`, error);
    return false;
  }
}

export interface LanguageButtonOptions
  extends Pick<LanguageDialogOptions, "namespace" | "lang" | "helpLink"> {
  texts: readonly TextCatalog[];
  /** Gets the chosen language once its texts are there, or couldn't be had. */
  show(tag: string, loaded: boolean): void;
}

/** Lets a button open the dialog in which the reader chooses the page's language. */
export function wireLanguageButton(
  opener: HTMLElement,
  { texts, show, ...options }: LanguageButtonOptions,
): void {
  const ask = latestOnly();
  const choose = async (choice: string) => {
    const latest = ask();
    saveLanguageChoice(choice);
    const tag = resolveLanguage(choice);
    const loaded = await ensureLanguage(texts, tag);
    // a slow language must not replace the one chosen after it
    if (latest()) show(tag, loaded);
  };
  const choice = () => {
    const kept = readLanguageChoice();
    // the page's address may have asked for another language
    return resolveLanguage(kept) === options.lang() ? kept : options.lang();
  };
  opener.addEventListener("click", () =>
    openLanguageDialog({ ...options, choice, choose, opener }),
  );
}
