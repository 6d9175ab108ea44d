import { labText, labTexts } from "../i18n/labTexts.ts";
import { readLanguageChoice } from "../i18n/languageChoice.ts";
import { openLanguageDialog } from "../i18n/languageDialog.ts";
import { studioTexts } from "../i18n/studioTexts.ts";
import { labBasePath } from "../page/catalog.ts";
import { byId } from "../page/dom.ts";
import { wireFileChoice } from "../page/fileChoice.ts";
import { languageChooser } from "../page/language.ts";
import { withIcon } from "../tools/widgets/buttons.ts";
import type { IconName } from "../tools/widgets/icons.ts";
import type { TranslationWorkbench } from "./app.ts";
import { showOtherTarget } from "./setup.ts";
import { splitNameList } from "./work.ts";

const icons: Readonly<Record<string, IconName>> = {
  lPackFile: "open",
  lResume: "open",
  wPreview: "eye",
  wExport: "download",
  wSaveCopy: "download",
  wPrev: "back",
  wNext: "forward",
};

/** Makes everything that always stands on the page do its work. */
export function wire(app: TranslationWorkbench): void {
  const click = (id: string, run: () => unknown) => byId(id).addEventListener("click", run);
  const typed = (id: string, take: (value: string) => unknown) => {
    const field = byId<HTMLInputElement>(id);
    field.addEventListener("input", () => take(field.value));
  };
  for (const [id, icon] of Object.entries(icons)) withIcon(byId(id), icon);

  for (const radio of document.querySelectorAll("[name=wWhat]")) {
    radio.addEventListener("change", () => app.whatChanged());
  }
  const lessons = byId<HTMLSelectElement>("wLessonSel");
  lessons.addEventListener("change", () => {
    const { value } = lessons;
    if (value) void app.openLesson(`${labBasePath}packs/${value}`, value);
  });
  wireFileChoice(byId("lPackFile"), byId("wPackFile"), (file, done) => {
    void app.openLessonFile(file).then(done);
  });
  byId("wTarget").addEventListener("change", showOtherTarget);
  click("wStart", () => app.begin());
  wireFileChoice(byId("lResume"), byId("wResume"), (file, done) => {
    void app.resume(file).then(done);
  });
  click("wLang", () =>
    openLanguageDialog({
      namespace: "studio",
      lang: () => app.lang,
      choice: readLanguageChoice,
      choose: languageChooser([studioTexts, labTexts], (tag, loaded) => {
        app.lang = tag;
        app.render();
        if (!loaded) app.tell(() => labText(tag, "langLoadFailed", { name: tag }));
      }),
      opener: byId("wLang"),
      helpLink: false,
    }),
  );

  typed("wTranslators", value => {
    byId<HTMLInputElement>("wTranslators").setCustomValidity("");
    if (!app.work) return;
    app.work.translators = splitNameList(value);
    app.changed(false);
  });
  typed("wReviewers", value => {
    if (!app.work) return;
    app.work.reviewers = splitNameList(value).map(name => ({ name }));
    app.changed();
  });
  const reviewed = byId<HTMLInputElement>("wReviewed");
  reviewed.addEventListener("change", () => {
    if (!app.work) return;
    app.work.reviewed = reviewed.checked;
    app.changed();
  });
  typed("wNote", value => {
    if (!app.work) return;
    app.work.note = value;
    app.changed(false);
  });

  const find = () => {
    app.rows.choose();
    app.rows.render();
  };
  byId("wFilter").addEventListener("change", find);
  byId("wSearch").addEventListener("input", find);
  click("wPrev", () => app.rows.turnPage(-1));
  click("wNext", () => app.rows.turnPage(1));

  click("wPreview", () => app.preview.open());
  click("wDisplay", () => app.preview.checkDisplay());
  click("wExport", () => app.handoff.exportWork());
  click("wSaveCopy", () => app.handoff.saveCopy());
  click("wCopy", () => app.handoff.copy());
}
