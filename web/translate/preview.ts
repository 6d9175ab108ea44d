import { fetchPack } from "../page/catalog.ts";
import { byId, setText } from "../page/dom.ts";
import { latestOnly } from "../page/latestOnly.ts";
import { PreviewFrame } from "../page/previewFrame.ts";
import { sendLesson, sendTexts } from "../page/previewMessages.ts";
import type { TranslationWorkbench } from "./app.ts";
import { findDisplayFaults } from "./displayCheck.ts";
import { buildExportFile } from "./exportFile.ts";
import { blockedText } from "./handoff.ts";
import { checkedText, cleanTranslationText } from "./problems.ts";
import type { InterfaceSubject, LessonSubject } from "./subject.ts";
import type { TranslationWork } from "./work.ts";

/** A lesson that shows most of the Lab's texts. */
const sampleLesson = "inclined-plane-lesson";

/** The translation in the real pages, on a screen of a chosen size. */
export class TranslationPreview {
  /** The framed page has got the texts. */
  ready = false;
  private readonly frame = byId<HTMLIFrameElement>("wFrame");
  private readonly box: PreviewFrame;
  /** Counts previews and their answers alike; a slow answer must not speak for a later page. */
  private readonly ask = latestOnly();

  constructor(private readonly app: TranslationWorkbench) {
    this.box = new PreviewFrame(this.frame, byId("wPreviewBox"), byId("wDevice"), () =>
      this.answer(),
    );
  }

  open(): void {
    const { subject, work } = this.app;
    if (!subject || !work) return;
    this.begin();
    this.tell(this.app.text("tw_previewLoading"));
    const studio = subject.kind === "interface" && subject.namespace === "studio";
    const page = studio ? "studio.html?translate-preview=1" : "index.html?preview=1";
    this.box.load(`${page}&lang=${encodeURIComponent(work.target)}`);
    byId("wPreviewBox").scrollIntoView({ block: "nearest" });
  }

  close(): void {
    this.begin();
    this.tell("");
    this.box.close();
  }

  private begin(): void {
    this.ask();
    this.ready = false;
    byId("wDisplay").hidden = true;
  }

  private tell(text: string): void {
    const line = byId("wDisplayOut");
    setText(line, text);
    delete line.dataset.cut;
    delete line.dataset.scroll;
  }

  private async answer(): Promise<void> {
    const { subject, work } = this.app;
    if (!subject || !work) return;
    const latest = this.ask();
    const refusal =
      subject.kind === "lesson"
        ? this.sendTranslation(subject, work)
        : await this.sendInterface(subject, work);
    if (!latest()) return;
    this.ready = true;
    byId("wDisplay").hidden = false;
    this.tell(refusal ?? "");
  }

  /** Returns why the Lab will show the lesson without the translation, if it will. */
  private sendTranslation(subject: LessonSubject, work: TranslationWork): string {
    // one text with an error would make the Lab refuse all of them
    const sound = [...work.strings].filter(([key, text]) =>
      checkedText(subject, key, text).problems.every(({ level }) => level !== "error"),
    );
    const shown = { ...work, strings: new Map(sound) };
    const { text: translation } = buildExportFile(subject, shown);
    sendLesson(this.frame, { name: subject.file, bytes: subject.bytes, translation });
    return blockedText(this.app, subject, shown);
  }

  private async sendInterface(subject: InterfaceSubject, work: TranslationWork): Promise<void> {
    sendTexts(this.frame, previewTable(subject, work));
    if (subject.namespace === "studio") return;
    const { catalog } = this.app;
    const entry = catalog.find(({ file }) => file.startsWith(sampleLesson)) ?? catalog[0];
    if (!entry) return;
    try {
      sendLesson(this.frame, { name: entry.file, bytes: await fetchPack(entry.file) });
    } catch {
      // the Lab then shows its texts without a lesson
    }
  }

  /** Looks for texts that the translation has made too long for their places. */
  checkDisplay(): void {
    const { app } = this;
    const page = this.frame.contentDocument;
    if (!page) return;
    const { cut, scrolls } = findDisplayFaults(page);
    const list = [...new Set(cut)].slice(0, 12).join(" · ");
    const { dir, lang } = page.documentElement;
    const line = [
      cut.length > 0
        ? app.text("tw_displayCut", { n: cut.length, list })
        : app.text("tw_displayNoCut"),
      app.text("tw_displayDir", { dir: app.text(dir === "rtl" ? "tw_rtl" : "tw_ltr"), lang }),
      ...(scrolls ? [app.text("tw_displayScroll")] : []),
    ].join(" ");
    this.tell(line);
    Object.assign(byId("wDisplayOut").dataset, { cut: cut.length, scroll: scrolls });
  }
}

function previewTable({ namespace }: InterfaceSubject, work: TranslationWork) {
  const texts = [...work.strings].map(([key, text]) => [key, cleanTranslationText(text)] as const);
  return {
    language: work.target,
    namespace,
    status: "partial" as const,
    translators: [{ name: "preview" }],
    reviewers: [],
    strings: Object.fromEntries(texts.filter(([, text]) => text.trim() !== "")),
  };
}
