import { loadLocales, resolveLanguage, saveLanguageChoice } from "../i18n/languageChoice.ts";
import type { TextCatalog } from "../i18n/textCatalog.ts";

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

/**
 * Makes the function that the language dialog calls with the learner's choice. `show` gets the
 * language once its texts are there, or couldn't be had.
 */
export function languageChooser(
  texts: readonly TextCatalog[],
  show: (tag: string, loaded: boolean) => void,
): (choice: string) => Promise<void> {
  let latest = 0;
  return async choice => {
    const turn = ++latest;
    saveLanguageChoice(choice);
    const tag = resolveLanguage(choice);
    const loaded = await ensureLanguage(texts, tag);
    // a slow language must not replace the one chosen after it
    if (turn === latest) show(tag, loaded);
  };
}
