import type { LessonPack } from "../../core/src/lesson/pack.ts";
import { fromBase64, type ProjectRecord, toBase64, validateProject } from "../platform/index.ts";
import type { LabApp } from "./app.ts";
import type { OpenLesson } from "./openLesson.ts";
import { changedExperiment } from "./panel/flow.ts";
import { currentProject } from "./savedWork.ts";

// What the learner did to a lesson outlasts a reload and a step back in the history, saved or not.
// The browser keeps it with the tab: it is gone when the tab is closed, and no other tab sees it.

const keyOf = (pack: LessonPack) => `vornalis.work.${pack.sha256}`;

/** A lesson's work without the lesson, and whether the project store held the same. */
interface KeptWork extends Omit<ProjectRecord, "pack"> {
  stored: boolean;
}

/** Keeps the open lesson's work for this visit. Returns false when there is some and it can't be kept. */
export function keepWork(app: LabApp): boolean {
  const { pack } = app;
  if (!pack || app.preview) return true;
  const changed = app.editor !== undefined || changedExperiment(app);
  try {
    if (changed) {
      const { pack: _lesson, translations: _kept, ...work } = currentProject(app);
      const kept: KeptWork = { ...work, stored: app.work.saves.state === "saved" };
      sessionStorage.setItem(keyOf(pack), JSON.stringify(kept));
    } else {
      sessionStorage.removeItem(keyOf(pack));
    }
    return true;
  } catch {
    return !changed;
  }
}

/** Earlier work on a lesson, and whether the project store holds it. */
export interface KeptProject {
  project: ProjectRecord;
  stored: boolean;
}

/** The work of this visit on the lesson. The page's own settings stay as they are. */
export function keptWork(
  app: LabApp,
  pack: LessonPack,
  bytes: Uint8Array,
): KeptProject | undefined {
  try {
    const text = sessionStorage.getItem(keyOf(pack));
    if (text === null) return undefined;
    const { stored, ...work } = JSON.parse(text) as KeptWork;
    return { project: validateProject({ ...work, pack: bytes, lang: app.lang }), stored };
  } catch {
    // without it the lesson opens as its author made it
    return undefined;
  }
}

const lessonKeyOf = (sha256: string) => `vornalis.lesson.${sha256}`;

/** Keeps a lesson that came from a file, since no address leads back to it. */
export function keepLesson({ fromLibrary, pack, bytes }: OpenLesson): void {
  if (fromLibrary || !bytes) return;
  try {
    sessionStorage.setItem(lessonKeyOf(pack.sha256), toBase64(bytes));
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
