import { findPackLocaleFor, packText } from "../../core/src/lesson/pack.ts";
import { messageOf, VornError } from "../../core/src/protocol/error.ts";
import { labText } from "../i18n/labTexts.ts";
import { byId, setAttribute } from "../page/dom.ts";
import {
  decodeProject,
  encodeProject,
  IndexedDbProjectStore,
  maxProjectTranslations,
  migrateToNativeStore,
  type NativeProjectBridge,
  NativeProjectStore,
  type ProjectRecord,
  saveUserFile,
  validateProject,
} from "../platform/index.ts";
import { errorText } from "../tools/texts/refusals.ts";
import { setButtonLabel } from "../tools/widgets/buttons.ts";
import type { LabApp } from "./app.ts";
import { problemOf } from "./status.ts";

/** How long the work rests before it is saved by itself. */
const autosaveMs = 600;

/** The open work is no longer what the store holds. */
export function markChanged(app: LabApp): void {
  app.saves.change();
  app.renderSaveState();
}

/** Saves what the learner builds as soon as it rests; experiments are saved by hand. */
export function autosaveSoon(app: LabApp): void {
  if (!app.editor || !app.pack) return;
  clearTimeout(app.saveTimer);
  app.saveTimer = setTimeout(() => app.saveProject(true), autosaveMs);
}

export async function flushSave(app: LabApp): Promise<void> {
  if (app.saveTimer !== undefined) await app.saveProject(true);
}

/** The device keeps one project: when another page saves its own, this one's is no longer stored. */
export function watchOtherPages(app: LabApp): void {
  if (app.preview) return;
  app.otherPages = new BroadcastChannel("vornalis.project");
  app.otherPages.onmessage = () => {
    if (app.saves.state === "saved") app.markChanged();
    void app.homeUi.refresh();
  };
}

/** Saves the open work; `automatic` when nobody asked for it just now. */
export async function saveProject(app: LabApp, automatic = false): Promise<void> {
  clearTimeout(app.saveTimer);
  app.saveTimer = undefined;
  if (app.preview) return;
  if (!app.pack) {
    if (!automatic) app.tell(labText(app.lang, "noPack"));
    return;
  }
  const revision = app.saves.begin();
  app.renderSaveState();
  try {
    // taken before the first wait, after which another lesson may be open
    await app.store.save(validateProject(currentProject(app)));
    app.saves.done(revision);
    app.otherPages?.postMessage(null);
    if (automatic) app.autosaves++;
    else app.setStatus(labText(app.lang, "saved"));
  } catch (error) {
    const message = messageOf(error);
    app.saves.fail(revision, message);
    if (automatic) {
      app.setStatus(labText(app.lang, "autosaveFailed") + message, true);
    } else {
      const problem = { code: "SAVE_FAILED", message, where: app.storeName };
      app.fail(problem, labText(app.lang, "saveFailed") + message);
    }
  }
  app.renderSaveState();
}

export function currentProject(app: LabApp): ProjectRecord {
  const { bytes, editor, mode, translations, lang, viewMode, low, speed } = app;
  if (!bytes) throw new Error("original package bytes unavailable");
  return {
    version: 2,
    savedAt: new Date().toISOString(),
    pack: bytes,
    parameters: { ...app.params },
    edits: { ...app.edits },
    lang,
    viewMode,
    low,
    speed,
    ...(editor && { builder: { ...structuredClone(editor.state()), mode } }),
    ...(translations.length > 0 && {
      translations: translations.slice(-maxProjectTranslations).map(t => JSON.stringify(t)),
    }),
  };
}

/** The save button's label and what it tells on closer look, by the state of the work. */
const saveTexts = {
  clean: ["save", ""],
  dirty: ["saveDirty", "stDirty"],
  saving: ["saving", "stSaving"],
  saved: ["savedShort", "stSaved"],
  error: ["saveError", "stError"],
} as const;

export function renderSaveState(app: LabApp): void {
  const button = byId("btnSave");
  const { state } = app.saves;
  const [label, detail] = saveTexts[state];
  const about = detail === "" ? undefined : labText(app.lang, detail);
  button.dataset.state = state;
  setButtonLabel(button, labText(app.lang, label));
  setAttribute(button, "title", about);
  setAttribute(button, "aria-label", about && `${labText(app.lang, "save")} - ${about}`);
}

/** Opens the work that this device keeps. */
export async function loadProject(app: LabApp): Promise<void> {
  if (app.preview) return;
  let project: ProjectRecord;
  try {
    await app.flushSave();
    const record = await app.store.load();
    if (record === undefined) {
      app.tell(labText(app.lang, "nothingSaved"));
      return;
    }
    project = validateProject(record);
  } catch (error) {
    refuseProject(app, error, "LOAD_FAILED", app.storeName);
    return;
  }
  const previous =
    app.store instanceof NativeProjectStore && app.store.lastLoad?.source === "previous";
  await app.importBytes(project.pack, "saved project", {
    project,
    opened: () => app.setStatus(labText(app.lang, previous ? "restoredPrevious" : "loaded")),
  });
}

function refuseProject(app: LabApp, error: unknown, code: string, where: string): void {
  const problem = { ...problemOf(error, code, where), where };
  const reason = error instanceof VornError ? errorText(app.lang, problem.code) : problem.message;
  app.fail(problem, labText(app.lang, "loadFailed") + reason);
}

/** What there is to go on with; nothing when it wouldn't open. */
export interface SavedWork {
  title: string;
  /** The language of the title. */
  lang: string;
  savedAt: string;
}

export async function savedWork(app: LabApp): Promise<SavedWork | undefined> {
  if (app.preview) return undefined;
  const record = await app.store.load();
  if (record === undefined) return undefined;
  const { savedAt, pack: bytes } = validateProject(record);
  if (app.savedLesson?.savedAt !== savedAt) {
    app.savedLesson = { savedAt, pack: (await app.checkPack(bytes)).pack };
  }
  const { pack } = app.savedLesson;
  if (!pack) return undefined;
  const { titleKey } = pack.manifest;
  return {
    title: packText(pack, titleKey, app.lang),
    lang: findPackLocaleFor(pack, titleKey, app.lang) ?? pack.manifest.defaultLocale,
    savedAt,
  };
}

/** A name for a file about the open lesson: which lesson, and when. */
export function exportName(app: LabApp, extension: string, now = new Date()): string {
  const id = app.pack?.manifest.id;
  const named = app.catalog.find(entry => entry.id === id)?.name;
  const base = named ?? (id?.split(".").at(-1) ?? "lesson").replace(/[^A-Za-z0-9-]/g, "-");
  const two = (part: number) => String(part).padStart(2, "0");
  const day = [now.getFullYear(), two(now.getMonth() + 1), two(now.getDate())].join("-");
  return `${base}-${day}-${two(now.getHours())}${two(now.getMinutes())}.${extension}`;
}

/** Saves the open work as a file that opens here and on other devices. */
export async function exportProject(app: LabApp): Promise<void> {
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
  app.setStatusFile(labText(app.lang, "prj_exported"), name);
}

export async function importProjectFile(
  app: LabApp,
  bytes: Uint8Array,
  name: string,
): Promise<boolean> {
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
  if (adopted) app.markChanged();
  return adopted;
}

/** Keeps projects in the device's own store from now on, with the one that the browser has. */
export async function useNativeStore(app: LabApp, bridge: NativeProjectBridge): Promise<void> {
  const store = new NativeProjectStore(bridge);
  app.store = store;
  app.storeName = "native storage";
  try {
    const validate = (record: unknown) => checkedProject(app, record);
    app.migration = await migrateToNativeStore(new IndexedDbProjectStore(), store, validate);
  } catch (error) {
    const detail = messageOf(error);
    app.migration = { status: "failed", detail };
    app.tell(labText(app.lang, "migrationFailed") + detail, "bad");
    return;
  }
  const { status } = app.migration;
  if (status === "migrated") app.tell(labText(app.lang, "migrated"), "ok");
  if (status === "invalid") app.tell(labText(app.lang, "migrationInvalid"), "warn");
}

async function checkedProject(app: LabApp, record: unknown): Promise<ProjectRecord> {
  const project = validateProject(record);
  const { error } = await app.checkPack(project.pack);
  if (error) throw new Error(`${error.code}: ${error.message}`);
  return project;
}
