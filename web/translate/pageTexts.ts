import { applyLanguage, renderLanguageButton } from "../i18n/languageChoice.ts";
import { setNumberLanguage } from "../i18n/numbers.ts";
import { studioTexts } from "../i18n/studioTexts.ts";
import { byId } from "../page/dom.ts";
import { writeLabels } from "../tools/widgets/buttons.ts";
import type { TranslationWorkbench } from "./app.ts";
import { fillList, option } from "./setup.ts";

/** The texts that stand on the page whatever it shows. */
const pageTexts: Readonly<Record<string, string>> = {
  wTitle: "tw_title",
  wLab: "tw_labLink",
  wStudio: "tw_studioLink",
  wIntro: "tw_intro",
  hSetup: "tw_setup",
  lWhat: "tw_what",
  tWhatLab: "tw_whatLab",
  tWhatStudio: "tw_whatStudio",
  tWhatLesson: "tw_whatLesson",
  lLessonSel: "tw_lessonPick",
  lPackFile: "tw_lessonFile",
  lSource: "tw_source",
  lTarget: "tw_target",
  lTranslators: "tw_translators",
  wStart: "tw_start",
  lResume: "tw_resume",
  hWork: "tw_work",
  wUnsavedText: "tw_unsaved",
  wSaveCopy: "tw_saveCopy",
  wNoRows: "tw_noRows",
  wPrev: "tw_prev",
  wNext: "tw_next",
  hCheck: "tw_check",
  lReviewers: "tw_reviewers",
  tReviewed: "tw_reviewed",
  lNote: "tw_note",
  wPreview: "tw_preview",
  wDisplay: "tw_display",
  tDevice: "device",
  wExport: "tw_export",
  hHand: "tw_hand",
  wCopy: "tw_copy",
};

/** Writes every text of the page in the interface language. */
export function translate(app: TranslationWorkbench): void {
  const { lang } = app;
  const text = (key: string) => app.text(key);
  applyLanguage(studioTexts, lang);
  setNumberLanguage(studioTexts.shownLanguage(lang));
  document.title = text("tw_title");
  writeLabels(pageTexts, text);
  renderLanguageButton(byId("wLang"), lang);
  byId("wFrame").title = text("tw_frame");
  byId("wFilter").setAttribute("aria-label", text("tw_filter"));
  byId("wRows").setAttribute("aria-label", text("tw_work"));
  for (const [id, key] of [
    ["wTargetOther", "tw_targetOther"],
    ["wSearch", "tw_search"],
  ] as const) {
    const field = byId<HTMLInputElement>(id);
    field.placeholder = text(key);
    field.setAttribute("aria-label", text(key));
  }
  fillList(
    "wDevice",
    ["phone", "tablet", "full"].map(device => option(device, text(`d_${device}`))),
  );
  fillList(
    "wFilter",
    ["all", "todo", "problems"].map(filter => option(filter, text(`tw_filter_${filter}`))),
  );
}
