import { encodeUtf8 } from "../../core/src/protocol/bytes.ts";
import { labEnglishTexts, labTexts } from "../i18n/labTexts.ts";
import { canonicalLanguageTag, pseudoLocales } from "../i18n/languageTags.ts";
import { type InterfaceLocale, validateInterfaceLocale } from "../i18n/localeTables.ts";
import type { LabApp } from "./app.ts";
import { maxFileBytes } from "./catalog.ts";
import { importTranslation } from "./translations.ts";

const maxTranslationLength = 1_048_576;
const maxNameLength = 120;

/** A framing page shows a lesson, or interface texts, in this page. */
export async function onPreviewMessage(app: LabApp, event: MessageEvent): Promise<void> {
  if (event.source !== window.parent || event.origin !== location.origin) return;
  const message = (event.data ?? {}) as Record<string, unknown>;
  if (message.type === "vornalis-preview-catalog") {
    previewTexts(app, message.catalog);
    return;
  }
  const { bytes, name = "preview", translation } = message;
  if (message.type !== "vornalis-preview" || !(bytes instanceof ArrayBuffer)) return;
  if (bytes.byteLength > maxFileBytes) return;
  const adopted = await app.importBytes(
    new Uint8Array(bytes),
    String(name).slice(0, maxNameLength),
  );
  if (adopted && typeof translation === "string" && translation.length <= maxTranslationLength) {
    await importTranslation(app, encodeUtf8(translation), "preview");
  }
}

/** Shows the page in texts that are being written; those with a fault are left out. */
function previewTexts(app: LabApp, sent: unknown): void {
  const table = (sent ?? {}) as Partial<InterfaceLocale>;
  const { language, strings } = table;
  if (typeof language !== "string" || canonicalLanguageTag(language) !== language) return;
  if (pseudoLocales.has(language) || table.namespace !== "lab") return;
  if (typeof strings !== "object" || strings === null) return;
  const catalog: InterfaceLocale = {
    language,
    namespace: "lab",
    status: "partial",
    translators: [{ name: "preview" }],
    reviewers: [],
    updated: "",
    strings: strings as Record<string, string>,
  };
  const faulty = new Set(validateInterfaceLocale(catalog, labEnglishTexts).map(p => p.key));
  catalog.strings = {
    // every other language falls back on the English texts
    ...(language === labEnglishTexts.language && labEnglishTexts.strings),
    ...Object.fromEntries(Object.entries(strings).filter(([key]) => !faulty.has(key))),
  };
  labTexts.register(catalog);
  app.lang = language;
  app.translate();
}
