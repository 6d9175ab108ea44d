import { labText } from "./labTexts.ts";
import {
  appSourceLanguage,
  autonymOf,
  canonicalLanguageTag,
  languageInfo,
  matchPreferredLanguage,
  primaryLanguage,
  pseudoLocales,
  textDirection,
} from "./languageTags.ts";
import { type InterfaceLocale, pseudoLocalize, translationStatus } from "./localeTables.ts";
import { setShownLanguage, type TextCatalog } from "./textCatalog.ts";

/** The choice to follow the device's language. */
export const automatic = "auto";

const storageKey = "vornalis.language";

/** Returns the choice stored on this device: `auto` or a language tag. */
export function readLanguageChoice(): string {
  try {
    return canonicalLanguageTag(localStorage.getItem(storageKey) ?? "") ?? automatic;
  } catch {
    return automatic;
  }
}

export function saveLanguageChoice(choice: string): void {
  try {
    localStorage.setItem(storageKey, choice);
  } catch {
    // Without storage the choice lasts as long as the page.
  }
}

/** The language to offer on this device when nothing has been chosen. */
export function detectLanguage(): string {
  const preferences = navigator.languages.length ? navigator.languages : [navigator.language];
  return matchPreferredLanguage(preferences) ?? appSourceLanguage;
}

export function resolveLanguage(choice: string): string {
  return choice === automatic ? detectLanguage() : choice;
}

/**
 * Returns the language that a page starts in. One in the page's address overrides the stored
 * choice.
 */
export function startLanguage(addressLanguage: string | null | undefined): string {
  return addressLanguage
    ? (canonicalLanguageTag(addressLanguage) ?? appSourceLanguage)
    : resolveLanguage(readLanguageChoice());
}

// The English tables come with the pages, and the Russian one with the authors' pages.
const localeChunks = new Map(
  Object.entries(
    import.meta.glob<InterfaceLocale>(
      ["../locales/*/*.json", "!../locales/en/*.json", "!../locales/ru/studio.json"],
      {
        import: "default",
      },
    ),
  ),
);

/** Fetches the tables that the catalogues need for a language and don't have yet. */
export async function loadLocales(tag: string, catalogs: readonly TextCatalog[]): Promise<void> {
  const pseudo = pseudoLocales.get(tag);
  for (const catalog of catalogs) {
    if (pseudo) {
      if (!catalog.has(tag)) catalog.register(pseudoLocalize(catalog.source, pseudo));
      continue;
    }
    for (const member of catalog.chain(tag)) {
      const load = localeChunks.get(`../locales/${member}/${catalog.namespace}.json`);
      if (load && !catalog.has(member)) catalog.register(await load());
    }
  }
}

/** Sets the page's language and direction to those in which the catalogue can show the texts. */
export function applyLanguage(catalog: TextCatalog, tag: string): void {
  const shown = catalog.shownLanguage(tag);
  setShownLanguage(shown);
  document.documentElement.lang = shown;
  document.documentElement.dir = textDirection(shown);
}

export function renderLanguageButton(button: HTMLElement, tag: string): void {
  const code = document.createElement("span");
  code.translate = false;
  code.textContent = primaryLanguage(tag).toUpperCase();
  button.replaceChildren(code);
  const label = labText(tag, "langButton", { name: autonymOf(tag) });
  button.setAttribute("aria-label", label);
  button.title = label;
  button.setAttribute("aria-haspopup", "dialog");
}

/** The name of a language as readers of `interfaceTag` call it. */
export function languageName(interfaceTag: string, tag: string): string {
  try {
    const names = new Intl.DisplayNames([interfaceTag, "en"], {
      type: "language",
      fallback: "none",
    });
    const name = names.of(tag);
    if (name) return name;
  } catch {
    // A browser that doesn't know the tag can't name it either.
  }
  return languageInfo(tag)?.english ?? tag;
}

/** Describes how complete the shipped texts of a language are. */
export function translationStatusLabel(
  interfaceTag: string,
  tag: string,
  namespace: string,
): string {
  if (tag === appSourceLanguage) return labText(interfaceTag, "langSt_source");
  const { translated, total, status } = translationStatus(tag, namespace);
  switch (status) {
    case "partial":
      return labText(interfaceTag, "langSt_partial", { n: translated, total });
    case "verified":
      return labText(interfaceTag, "langSt_verified");
    case "needs-review":
      return labText(interfaceTag, "langSt_needsReview");
    case "fallback":
      return labText(interfaceTag, "langSt_fallback");
  }
}

/** Removes accents and capitals, so that "yoruba" finds "Yorùbá". */
export function foldForSearch(text: string): string {
  return text.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();
}
