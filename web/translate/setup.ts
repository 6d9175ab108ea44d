import { html, nothing, render, type TemplateResult } from "lit-html";
import { packText } from "../../core/src/lesson/pack.ts";
import { appSourceLanguage, autonymOf, knownLanguages } from "../i18n/languageTags.ts";
import { entryText } from "../page/catalog.ts";
import { byId, setText } from "../page/dom.ts";
import type { TranslationWorkbench } from "./app.ts";
import { languageLabel } from "./texts.ts";

/** Draws the choice of what to translate, and keeps what is chosen where it is still offered. */
export function renderSetup(app: TranslationWorkbench): void {
  const { lang, lesson } = app;
  const forLesson = app.what() === "lesson";
  byId("wLessonPick").hidden = !forLesson;

  fillList("wLessonSel", [
    option("", app.text("tw_lessonNone")),
    ...app.catalog.map(entry => {
      const title = entryText(entry.title, lang);
      return option(entry.file, title.text ?? entry.id, title.lang);
    }),
  ]);
  // so that a lesson that couldn't be opened can be chosen again
  choose("wLessonSel", lesson?.file ?? "");
  const title = lesson && packText(lesson.pack, lesson.pack.manifest.titleKey, lang);
  setText(byId("wLessonName"), forLesson && lesson ? `${title} - ${lesson.file}` : "");

  const own = forLesson ? (lesson?.pack.manifest.locales ?? []) : [appSourceLanguage];
  // a lesson's languages are known when it is chosen
  byId("wSourceField").hidden = own.length === 0;
  fillList(
    "wSource",
    own.map(tag => option(tag, `${autonymOf(tag)} (${tag})`, tag)),
  );
  const others = knownLanguages
    .filter(({ tag }) => !own.includes(tag))
    .sort((a, b) => a.english.localeCompare(b.english, "en"));
  fillList("wTarget", [
    option("", app.text("tw_targetChoose")),
    ...others.map(({ tag, autonym, english }) => {
      const name = languageLabel("en", tag);
      return option(tag, autonym === english ? name : `${name} - ${english}`, tag);
    }),
    option("other", app.text("tw_targetOtherOption")),
  ]);
  showOtherTarget();
}

/** The field for a tag stands there only for a language that isn't listed. */
export function showOtherTarget(): void {
  byId("wTargetOther").hidden = byId<HTMLSelectElement>("wTarget").value !== "other";
}

/** Chooses the language of a work that was opened from a file. */
export function chooseTarget(tag: string): void {
  const list = byId<HTMLSelectElement>("wTarget");
  list.value = tag;
  if (list.value === tag) return;
  list.value = "other";
  byId<HTMLInputElement>("wTargetOther").value = tag;
}

export function option(value: string, text: string, lang?: string): TemplateResult {
  return html`<option value=${value} lang=${lang ?? nothing}>${text}</option>`;
}

/** Draws the options of a list. It keeps its choice, or takes the first one. */
export function fillList(id: string, options: readonly TemplateResult[]): void {
  const list = byId<HTMLSelectElement>(id);
  const { value } = list;
  render(options, list);
  choose(id, value);
}

function choose(id: string, value: string): void {
  const list = byId<HTMLSelectElement>(id);
  list.value = value;
  if (list.selectedIndex < 0) list.selectedIndex = 0;
}
