import { boardPictureKeys, labText, labTexts } from "../i18n/labTexts.ts";
import { applyLanguage, renderLanguageButton } from "../i18n/languageChoice.ts";
import { setNumberLanguage } from "../i18n/numbers.ts";
import { type StudioKey, studioText, studioTexts } from "../i18n/studioTexts.ts";
import { markContentTexts, type TextParameters } from "../i18n/textCatalog.ts";
import { byId, setHidden } from "../page/dom.ts";
import { setBoardNames, setKeyboardTexts } from "../tools/texts/boardTexts.ts";
import { setButtonLabel, writeLabels } from "../tools/widgets/buttons.ts";
import type { StudioApp } from "./app.ts";
import { isLessonLanguage } from "./model/bilingual.ts";

/** The texts that stand on the page whatever it shows. */
const pageTexts = {
  sAppTitle: "appTitle",
  sNew: "newLesson",
  sPreview: "preview",
  sExport: "export",
  sOpen: "openPack",
  sDraftsOpen: "drafts",
  sTranslate: "toWorkbench",
  sLab: "lab",
  sDraftsTitle: "dr_title",
  sDraftsNote: "dr_note",
  sDraftsLabel: "dr_switch",
  drBackup: "dr_backup",
  drRestore: "dr_restore",
  deleteDraft: "deleteDraft",
  sDraftsClose: "close",
  sNeedTitle: "needTitle",
  sNeedLead: "needLead",
  sNeedClose: "close",
  sPreviewTitle: "previewTitle",
  sPreviewReload: "reload",
  sPreviewClose: "close",
  sDeviceLabel: "device",
} as const satisfies Readonly<Record<string, StudioKey>>;

const pageNames: Readonly<Record<string, StudioKey>> = {
  sNav: "navLabel",
  sMore: "more",
  sDrafts: "drafts",
};

/** Writes every text of the page in the interface language. */
export function translate({ lang, textsPreview }: Pick<StudioApp, "lang" | "textsPreview">): void {
  const text = (key: StudioKey, vars?: TextParameters) => studioText(lang, key, vars);
  applyLanguage(studioTexts, lang);
  setNumberLanguage(studioTexts.shownLanguage(lang));
  document.title = text("appTitle");
  setBoardNames((id, name) => {
    // the boards of several panels have a prefix before their own name
    const own = [...boardPictureKeys.keys()].find(board => id.endsWith(board));
    return own ? labText(lang, boardPictureKeys.get(own)!) : name;
  });
  setKeyboardTexts((key, parameters) => labTexts.t(lang, key, parameters));
  writeLabels(pageTexts, key => studioTexts.t(lang, key));
  for (const id of ["sNew", "sPreview", "sExport"] as const) byId(id).title = text(pageTexts[id]);
  for (const [id, key] of Object.entries(pageNames)) byId(id).setAttribute("aria-label", text(key));
  byId("sMore").title = text("more");
  byId("sFrame").title = text("previewFrame");
  byId("sTranslate").title = text("toWorkbenchLabel");
  setHidden(byId("sTranslate"), textsPreview);
  setButtonLabel(byId("draftsNote"), text("dr_short", { sec: text("drafts") }));
  renderLanguageButton(byId("sLang"), lang);
  const sizes = [text("d_phone"), text("d_tablet"), text("d_full")];
  const devices = byId<HTMLSelectElement>("sDevice");
  for (const [i, option] of [...devices.options].entries()) option.text = sizes[i]!;
}

/** Lesson texts stand among those of the page, which may be in another language. */
export function markContent(app: StudioApp): void {
  markContentTexts(contentLanguages(app));
}

/** Every lesson text on the page with its language. */
export function contentLanguages({ draft, panels }: Pick<StudioApp, "draft" | "panels">) {
  const found: [text: string, language: string][] = [];
  const visit = (value: unknown): void => {
    if (typeof value !== "object" || value === null) return;
    // thousands of points on a large board
    if (Array.isArray(value) && typeof value[0] === "number") return;
    for (const key of Object.keys(value)) {
      const member = (value as Readonly<Record<string, unknown>>)[key];
      if (typeof member !== "string") visit(member);
      else if (isLessonLanguage(key)) found.push([member, key]);
    }
  };
  visit(draft);
  for (const { pack } of panels.all()) {
    for (const [language, texts] of pack?.locales ?? []) {
      for (const text of texts.values()) found.push([text, language]);
    }
  }
  return found;
}
