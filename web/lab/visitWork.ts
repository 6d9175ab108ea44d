import type { LessonPack } from "../../core/src/lesson/pack.ts";
import { fromBase64, type ProjectRecord, toBase64, validateProject } from "../platform/index.ts";
import type { LabApp } from "./app.ts";
import type { OpenLesson } from "./openLesson.ts";
import { changedExperiment } from "./panel/flow.ts";
import { currentProject, designOnly } from "./savedWork.ts";

// The learner's work on a lesson outlasts a reload and a step back in the history, saved or not.
// The browser keeps it with the tab: it is gone when the tab is closed, and no other tab sees it.

const workPrefix = "vornalis.work.";
const workKeyOf = (sha256: string) => workPrefix + sha256;

/** A lesson's work without the lesson, and whether the project store held the same. */
interface KeptWork extends Omit<ProjectRecord, "pack"> {
  /** The id that all versions of the lesson have. */
  lesson: string;
  stored: boolean;
}

/** Keeps the open lesson's work for this visit. Returns false when there is some and it can't be kept. */
export function keepWork(app: LabApp): boolean {
  const { pack } = app;
  if (!pack || app.preview) return true;
  const changed = app.editor !== undefined || changedExperiment(app);
  const key = workKeyOf(pack.sha256);
  try {
    if (changed) {
      const { pack: _bytes, translations: _kept, ...work } = currentProject(app);
      const stored = app.work.saves.state === "saved";
      const kept: KeptWork = { ...work, lesson: pack.manifest.id, stored };
      keepText(key, JSON.stringify(kept));
    } else {
      sessionStorage.removeItem(key);
    }
    return true;
  } catch {
    return !changed;
  }
}

/** Earlier work on a lesson. */
export interface EarlierWork {
  project: ProjectRecord;
  /** The project store holds exactly this. */
  stored: boolean;
  /** It was done during this visit, on this version of the lesson. */
  visited: boolean;
}

/** The work of this visit on the lesson, or else on another version of it. */
export function keptWork(
  app: LabApp,
  { sha256, manifest }: LessonPack,
  bytes: Uint8Array,
): EarlierWork | undefined {
  try {
    const same = keptUnder(workKeyOf(sha256));
    const kept = same ?? latestOf(manifest.id);
    if (!kept) return undefined;
    const { stored, lesson: _id, ...work } = kept;
    const project = validateProject({ ...work, pack: bytes, lang: app.lang });
    if (same) return { project, stored, visited: true };
    return { project: designOnly(project), stored: false, visited: false };
  } catch {
    // without it the lesson opens as its author made it
    return undefined;
  }
}

function keptUnder(key: string): KeptWork | undefined {
  const text = sessionStorage.getItem(key);
  return text === null ? undefined : JSON.parse(text);
}

function latestOf(lesson: string): KeptWork | undefined {
  return Object.keys(sessionStorage)
    .filter(key => key.startsWith(workPrefix))
    .flatMap(key => keptUnder(key) ?? [])
    .filter(work => work.lesson === lesson)
    .sort((one, other) => one.savedAt.localeCompare(other.savedAt))
    .at(-1);
}

const lessonKeyOf = (sha256: string) => `vornalis.lesson.${sha256}`;
/** Lists the kept lessons by their hashes, the oldest first. */
const lessonsKey = "vornalis.lessons";

function keptLessons(): string[] {
  return JSON.parse(sessionStorage.getItem(lessonsKey) ?? "[]");
}

/** Writes a text into the tab's storage. Where there is no room for it, the oldest lessons make way. */
function keepText(key: string, text: string): void {
  while (true) {
    try {
      sessionStorage.setItem(key, text);
      return;
    } catch (full) {
      const [oldest, ...newer] = keptLessons();
      // the newest may be the open one, which the work belongs to
      if (oldest === undefined || newer.length === 0) throw full;
      sessionStorage.removeItem(lessonKeyOf(oldest));
      sessionStorage.setItem(lessonsKey, JSON.stringify(newer));
    }
  }
}

/** Keeps a lesson that came from a file, since no address leads back to it. */
export function keepLesson(app: LabApp, { fromLibrary, pack, bytes }: OpenLesson): void {
  if (app.preview || fromLibrary || !bytes) return;
  const { sha256 } = pack;
  try {
    const others = keptLessons().filter(kept => kept !== sha256);
    sessionStorage.setItem(lessonsKey, JSON.stringify([...others, sha256]));
    keepText(lessonKeyOf(sha256), toBase64(bytes));
  } catch {
    // a reload then needs the file again
  }
}

/** The bytes of a lesson that came from a file during this visit. */
export function keptLesson(sha256: string): Uint8Array | undefined {
  try {
    const text = sessionStorage.getItem(lessonKeyOf(sha256));
    return text === null ? undefined : fromBase64(text);
  } catch {
    return undefined;
  }
}

/** The page itself is leading on, and the way back brings the work with it. */
let leadingOn = false;

export function watchLeaving(app: LabApp): void {
  // browsers without it ask the learner more often
  window.navigation?.addEventListener("navigate", () => {
    leadingOn = true;
    setTimeout(() => {
      leadingOn = false;
    });
  });
  window.addEventListener("beforeunload", event => {
    const kept = keepWork(app);
    if (unsaved(app) && !(kept && leadingOn)) event.preventDefault();
  });
}

/** Whether there is work that a closed tab would lose. */
function unsaved(app: LabApp): boolean {
  if (app.preview || app.work.saves.state === "saved") return false;
  return changedExperiment(app) || (app.editor?.model.canUndo ?? false);
}
