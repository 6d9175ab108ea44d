import type { LessonPack } from "../../core/src/lesson/pack.ts";
import { messageOf, VornError } from "../../core/src/protocol/error.ts";
import { labText } from "../i18n/labTexts.ts";
import { pickLocalizedKey } from "../i18n/languageTags.ts";
import { byId, setAttribute } from "../page/dom.ts";
import { fileTime } from "../page/fileTime.ts";
import {
  decodeProject,
  encodeProject,
  IndexedDbProjectStore,
  type Migration,
  maxProjectTranslations,
  migrateToNativeStore,
  type NativeProjectBridge,
  NativeProjectStore,
  type ProjectRecord,
  type ProjectStore,
  SaveTracker,
  saveUserFile,
  sha256Hex,
  validateProject,
} from "../platform/index.ts";
import { errorText } from "../tools/texts/refusals.ts";
import { setButtonLabel } from "../tools/widgets/buttons.ts";
import type { LabApp } from "./app.ts";
import { keepTitle, keptTitle, titleOf } from "./savedTitle.ts";
import { problemOf, tellSaved } from "./status.ts";
import type { EarlierWork } from "./visitWork.ts";

/** How long the work rests before it is saved by itself. */
const autosaveMs = 600;

/** The save button's label and what it tells on closer look, by the state of the work. */
const saveTexts = {
  clean: ["save", ""],
  dirty: ["saveDirty", "stDirty"],
  saving: ["saving", "stSaving"],
  saved: ["savedShort", "stSaved"],
  error: ["saveError", "stError"],
} as const;

/** The saved work, as the home screen offers it. */
export interface WorkSummary {
  title: string;
  /** The language of the title. */
  lang: string;
  savedAt: string;
}

/** The learner's work on the open lesson, and the one project that this device keeps. */
export class SavedWork {
  storeName = "IndexedDB";
  readonly saves = new SaveTracker();
  /** How many times the work was saved by itself. */
  autosaves = 0;
  /** The result of moving the browser's project into the device's own store. */
  migration: Migration | { status: "failed"; detail: string } | undefined;
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** Tells the Lab's other pages in this browser that the stored project has changed. */
  private otherPages: BroadcastChannel | undefined;

  constructor(
    private readonly app: LabApp,
    public store: ProjectStore,
  ) {}

  /** The open work is no longer what the store holds. */
  markChanged(): void {
    this.saves.change();
    this.renderSaveState();
  }

  /** Saves what the learner builds as soon as it rests; experiments are saved by hand. */
  autosaveSoon(): void {
    if (!this.app.editor) return;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.saveProject(true), autosaveMs);
  }

  /** An automatic save is still to come. */
  get waiting(): boolean {
    return this.timer !== undefined;
  }

  /** Saves at once what an automatic save is still waiting for. */
  async flushSave(): Promise<void> {
    if (this.waiting) await this.saveProject(true);
  }

  /** The device keeps one project: when another page saves its own, this one's is no longer stored. */
  watchOtherPages(): void {
    if (this.app.preview) return;
    this.otherPages = new BroadcastChannel("vornalis.project");
    this.otherPages.onmessage = () => {
      if (this.saves.state === "saved") this.markChanged();
      void this.app.homeUi.refresh();
    };
  }

  /** Saves the open work; `automatic` when nobody asked for it just now. */
  async saveProject(automatic = false): Promise<void> {
    const { app, saves } = this;
    const text = (key: string) => labText(app.lang, key);
    clearTimeout(this.timer);
    this.timer = undefined;
    if (app.preview) return;
    const { pack } = app;
    if (!pack) {
      if (!automatic) app.tell(text("noPack"));
      return;
    }
    const revision = saves.begin();
    this.renderSaveState();
    try {
      // taken before the first wait, after which another lesson may be open
      const project = validateProject(currentProject(app));
      if (this.migration?.status === "failed") await this.moveToDevice();
      await this.store.save(project);
      saves.done(revision);
      keepTitle(titleOf(pack.sha256, pack));
      this.otherPages?.postMessage(null);
      if (automatic) this.autosaves++;
      else app.setStatus(text("saved"));
    } catch (error) {
      const message = messageOf(error);
      saves.fail(revision, message);
      if (automatic) {
        app.setStatus(() => text("autosaveFailed") + message, true);
      } else {
        const problem = { code: "SAVE_FAILED", message, where: this.storeName };
        app.fail(problem, () => text("saveFailed") + message);
      }
    }
    this.renderSaveState();
  }

  renderSaveState(): void {
    const button = byId("btnSave");
    const { lang } = this.app;
    const { state } = this.saves;
    const [label, detail] = saveTexts[state];
    const about = detail === "" ? undefined : labText(lang, detail);
    button.dataset.state = state;
    setButtonLabel(button, labText(lang, label));
    setAttribute(button, "title", about);
    setAttribute(button, "aria-label", about && `${labText(lang, "save")} - ${about}`);
  }

  /** Opens the work that this device keeps. */
  async loadProject(): Promise<void> {
    const { app, store } = this;
    if (app.preview) return;
    let project: ProjectRecord;
    try {
      await this.flushSave();
      const record = await this.stored();
      if (record === undefined) {
        app.tell(labText(app.lang, "nothingSaved"));
        return;
      }
      project = validateProject(record);
    } catch (error) {
      refuseProject(app, error, "LOAD_FAILED", this.storeName);
      return;
    }
    const previous = store instanceof NativeProjectStore && store.lastLoad.source === "previous";
    await app.importBytes(project.pack, "saved project", {
      project,
      opened: () => app.setStatus(labText(app.lang, previous ? "restoredPrevious" : "loaded")),
    });
  }

  /** The device's project, still to be validated. One that couldn't be moved is still the browser's. */
  private async stored(): Promise<unknown> {
    const record = await this.store.load();
    if (record !== undefined || this.migration?.status !== "failed") return record;
    return new IndexedDbProjectStore().load();
  }

  /** Returns the learner's saved design for this lesson, or for another version of it. */
  async workOn(pack: LessonPack, bytes: Uint8Array): Promise<EarlierWork | undefined> {
    try {
      const record = await this.stored();
      if (record === undefined) return undefined;
      const project = validateProject(record);
      if (!project.builder) return undefined;
      if (sha256Hex(project.pack) === pack.sha256) return { project, stored: true, visited: false };
      const { lessonIdOf } = await import("../tools/lessonCode.ts");
      if (lessonIdOf(project.pack) !== pack.manifest.id) return undefined;
      return { project: designOnly({ ...project, pack: bytes }), stored: false, visited: false };
    } catch (error) {
      console.warn("the saved project can't be read:", error);
      return undefined;
    }
  }

  /** Whether the device's project is exactly this work on this lesson. */
  async holds(work: ProjectRecord): Promise<boolean> {
    const text = ({ parameters, edits, builder }: ProjectRecord) => {
      const numbers = [parameters, edits].map(values => Object.entries(values).sort());
      return JSON.stringify([numbers, builder?.design]);
    };
    try {
      const kept = validateProject(await this.stored());
      return text(kept) === text(work) && sha256Hex(kept.pack) === sha256Hex(work.pack);
    } catch {
      return false;
    }
  }

  /** The work that there is to go on with, for the home screen. */
  async savedWork(): Promise<WorkSummary | undefined> {
    const { app } = this;
    if (app.preview) return undefined;
    const record = await this.stored();
    if (record === undefined) return undefined;
    const { savedAt, pack: bytes } = validateProject(record);
    const sha256 = sha256Hex(bytes);
    let title = keptTitle(sha256);
    if (!title) {
      title = titleOf(sha256, (await app.checkPack(bytes)).pack);
      keepTitle(title);
    }
    const lang = title.texts && pickLocalizedKey(title.texts, app.lang);
    return title.texts && lang ? { title: title.texts[lang] ?? "", lang, savedAt } : undefined;
  }

  /** Saves the open work as a file that opens here and on other devices. */
  async exportProject(): Promise<void> {
    const { app } = this;
    if (!app.pack) {
      app.tell(labText(app.lang, "noPack"));
      return;
    }
    const name = exportName(app, "vornproject");
    try {
      await saveUserFile(
        encodeProject(validateProject(currentProject(app))),
        name,
        "application/json",
      );
    } catch (error) {
      app.fail(problemOf(error, "EXPORT_FAILED", "project"));
      return;
    }
    tellSaved(app, "prj_exported", name);
  }

  async importProjectFile(bytes: Uint8Array, name: string): Promise<boolean> {
    const { app } = this;
    let project: ProjectRecord;
    try {
      project = validateProject(decodeProject(bytes));
    } catch (error) {
      refuseProject(app, error, "PROJECT_INVALID", name);
      return false;
    }
    const adopted = await app.importBytes(project.pack, name, {
      project,
      opened: () => app.setStatusFile(labText(app.lang, "prj_restored"), name),
    });
    // the store still holds something else
    if (adopted) this.markChanged();
    return adopted;
  }

  /** Keeps projects in the device's own store from now on, with the one that the browser has. */
  async useNativeStore(bridge: NativeProjectBridge): Promise<void> {
    const { app } = this;
    this.store = new NativeProjectStore(bridge);
    this.storeName = "native storage";
    await this.moveToDevice();
    const { status, detail = "" } = this.migration ?? {};
    if (status === "failed") app.tell(labText(app.lang, "migrationFailed") + detail, "bad");
    if (status === "migrated") app.tell(labText(app.lang, "migrated"), "ok");
    if (status === "invalid") app.tell(labText(app.lang, "migrationInvalid"), "warn");
  }

  private async moveToDevice(): Promise<void> {
    const { store, app } = this;
    if (!(store instanceof NativeProjectStore)) return;
    const browser = new IndexedDbProjectStore();
    try {
      const validate = (record: unknown) => checkedProject(app, record);
      this.migration = await migrateToNativeStore(browser, store, validate);
    } catch (error) {
      const waiting = await browser.load().catch(() => null);
      this.migration =
        waiting === undefined
          ? { status: "nothing" }
          : { status: "failed", detail: messageOf(error) };
    }
  }
}

/** Returns the learner's work as it is now. There must be an open lesson. */
export function currentProject(app: LabApp): ProjectRecord {
  const { lesson, editor, translations, lang, viewMode, speed } = app;
  if (!lesson?.bytes) throw new Error("original package bytes unavailable");
  return {
    version: 2,
    savedAt: new Date().toISOString(),
    pack: lesson.bytes,
    parameters: { ...app.params },
    edits: { ...app.edits },
    lang,
    viewMode,
    low: app.graphics.low,
    speed,
    ...(editor && { builder: { ...structuredClone(editor.state()), mode: lesson.mode } }),
    ...(translations.length > 0 && {
      translations: translations.slice(-maxProjectTranslations).map(t => JSON.stringify(t)),
    }),
  };
}

/**
 * Returns the project without the experiment's settings: another version of the lesson may not have
 * the same parameters.
 */
export function designOnly(project: ProjectRecord): ProjectRecord {
  return { ...project, parameters: {}, edits: {} };
}

function refuseProject(app: LabApp, error: unknown, code: string, where: string): void {
  const problem = { ...problemOf(error, code, where), where };
  app.fail(problem, () => {
    const known = error instanceof VornError;
    return (
      labText(app.lang, "loadFailed") +
      (known ? errorText(app.lang, problem.code) : problem.message)
    );
  });
}

/** A name for a file about the open lesson: which lesson, and when. */
export function exportName(app: LabApp, extension: string, now = new Date()): string {
  const id = app.pack?.manifest.id;
  const named = app.catalog.find(entry => entry.id === id)?.name;
  const base = named ?? (id?.split(".").at(-1) ?? "lesson").replace(/[^A-Za-z0-9-]/g, "-");
  return `${base}-${fileTime(now)}.${extension}`;
}

async function checkedProject(app: LabApp, record: unknown): Promise<ProjectRecord> {
  const project = validateProject(record);
  const { error } = await app.checkPack(project.pack);
  if (error) throw new Error(`${error.code}: ${error.message}`);
  return project;
}
