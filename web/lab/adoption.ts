import type { LessonPack } from "../../core/src/lesson/pack.ts";
import { byId, setHidden } from "../page/dom.ts";
import type { BuilderState, ProjectRecord } from "../platform/index.ts";
import type { EditorFactory, LessonEditor, LessonMode } from "../tools/editing/lessonEditor.ts";
import { lessonEditors } from "../tools/editing/lessonEditors.ts";
import { type SceneTool, sceneTools } from "../tools/texts/lessonTexts.ts";
import type { LabApp } from "./app.ts";
import { enterMode, leaveMode, loadStage } from "./modes.ts";
import { quantity } from "./panel/quantity.ts";
import { CircuitReferenceView } from "./reference/circuitReference.ts";
import type { ReferenceView } from "./reference/contract.ts";
import { LogicReferenceView } from "./reference/logicReference.ts";
import { makeGuidedRun, useGuidedRun } from "./running.ts";
import { keepWork } from "./visit.ts";

export interface AdoptOptions {
  bytes?: Uint8Array;
  /** The learner's work on this lesson. */
  project?: ProjectRecord;
  /** The mode that was asked for with the lesson. */
  mode?: LessonMode;
}

/**
 * Makes a checked pack the open lesson. Whatever can refuse it comes first, and until then the
 * lesson before stays as it was. What fails afterwards, a diagram or a model, is only missing; the
 * first such failure is the result.
 */
export async function adopt(
  app: LabApp,
  pack: LessonPack,
  options: AdoptOptions,
): Promise<{ failure?: unknown }> {
  const { project, bytes } = options;
  const edits = { ...project?.edits };
  const movable = findMovable(sceneTools(pack, app.lang));
  const run = makeGuidedRun(app, pack, { edits, movable }, project?.parameters);
  const result: { failure?: unknown } = {};
  const missing = (failure: unknown) => {
    console.error("a part of the lesson is missing:", failure);
    result.failure ??= failure;
    return undefined;
  };
  const factory = await findEditor(pack).catch(missing);
  if (project) await app.ensureLanguage(project.lang);
  const ownLocales = [...pack.manifest.locales];
  const translations = await app.loadTranslations(pack, project);

  keepWork(app);
  leaveMode(app);
  // a save of the lesson before, if one is due, takes this project's place in the store
  const stored = project !== undefined && app.saveTimer === undefined;
  void app.flushSave();
  app.pack = pack;
  app.bytes = bytes ?? app.bytes;
  app.edits = edits;
  app.movable = movable;
  app.ownLocales = ownLocales;
  app.translations = translations;
  app.fromCase = undefined;
  app.selected = undefined;
  if (project) restoreSettings(app, project);
  else lessonSpeed(app, pack);
  app.tools = sceneTools(pack, app.lang);
  useGuidedRun(app, run);
  app.shown.clear();
  if (stored) app.saves.stored();
  else app.saves.change();

  app.mode = "guided";
  app.refShown = true;
  app.refView = undefined;
  app.editor = undefined;
  try {
    app.refView = makeReference(app, pack);
    app.editor = factory && makeEditor(app, pack, factory, project?.builder);
  } catch (failure) {
    missing(failure);
  }
  const leaving = uncoverLesson(app);
  try {
    const usual = app.classroom.on ? "guided" : "build";
    enterMode(app, project?.builder?.mode ?? options.mode ?? usual);
  } catch (failure) {
    missing(failure);
    app.editor = undefined;
    app.refView = undefined;
    enterMode(app, "guided");
  }
  app.translate();
  // the button that was pressed is gone; a keyboard goes on from the lesson's title
  if (leaving) byId("lessonTitle").focus();
  app.sheet.show("task");
  try {
    await loadStage(app);
  } catch (failure) {
    missing(failure);
  }
  return result;
}

/** The body whose starting place the learner may move. */
function findMovable(tools: readonly SceneTool[]): LabApp["movable"] {
  const slide = tools.find(tool => tool.type === "slide-start");
  return slide && { id: slide.body, parent: slide.parent, min: slide.min, max: slide.max };
}

function restoreSettings(app: LabApp, project: ProjectRecord): void {
  const { lang, viewMode, speed, low } = project;
  app.lang = lang;
  app.viewMode = viewMode;
  setSpeed(app, speed, false);
  if (app.gfxSetting === "auto" || low === app.low) return;
  app.low = low;
  app.view?.setLow(low);
  document.body.classList.toggle("lowgfx", low);
}

/** A lesson may ask for a speed, which ends with it; the learner's own choice stays. */
function lessonSpeed(app: LabApp, pack: LessonPack): void {
  const asked = pack.lesson?.playback?.speed;
  if (asked !== undefined) setSpeed(app, asked, true);
  else if (app.speedFromLesson) setSpeed(app, 1, false);
}

function setSpeed(app: LabApp, speed: number, fromLesson: boolean): void {
  app.speed = speed;
  app.speedFromLesson = fromLesson;
  byId<HTMLSelectElement>("speed").value = String(speed);
}

/** The diagram of the lesson's own circuit, if it can be drawn without a fault. */
function makeReference(app: LabApp, pack: LessonPack): ReferenceView | undefined {
  const host = { lang: () => app.lang, params: () => app.params, quantity };
  if (pack.logic) {
    const diagram = new LogicReferenceView(pack, host.lang);
    if (diagram.clean) return diagram;
  }
  if (pack.circuit) {
    const diagram = new CircuitReferenceView(pack, host);
    if (diagram.clean) return diagram;
  }
  return undefined;
}

/** Fetches the editor that the lesson asks for, if any. */
async function findEditor({ lesson }: LessonPack): Promise<EditorFactory | undefined> {
  const found = [...lessonEditors].find(([member]) => lesson && Object.hasOwn(lesson, member));
  return found?.[1]();
}

function makeEditor(
  app: LabApp,
  pack: LessonPack,
  factory: EditorFactory,
  saved: BuilderState | undefined,
): LessonEditor {
  const { manifest, experiment } = pack;
  const engine = manifest.compat.requiredEngines.find(
    ({ id }) => id === experiment.determinism.engine,
  );
  const created = engine && app.registry.create(engine, { validateTraffic: false });
  return factory({
    pack,
    registry: app.registry,
    features: created?.descriptor.features ?? [],
    host: app.editorHost(),
    ...(saved && { saved }),
  });
}

/** Takes the library off the stage; tells whether the focus was in it. */
function uncoverLesson(app: LabApp): boolean {
  const library = byId("empty");
  const leaving = library.contains(document.activeElement);
  library.hidden = true;
  document.body.classList.remove("home");
  app.libraryShown(false);
  setHidden(byId("viewbar"), !app.view);
  return leaving;
}
