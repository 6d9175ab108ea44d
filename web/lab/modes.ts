import { resolveVisualLinks } from "../../core/src/run/resolve.ts";
import { byId, setHidden } from "../page/dom.ts";
import type { LessonMode } from "../tools/editing/lessonEditor.ts";
import type { StagePack } from "../tools/stage/stageScene.ts";
import type { LabApp } from "./app.ts";
import { releasePointers } from "./drags.ts";
import type { OpenLesson } from "./openLesson.ts";
import { showGuidedRun } from "./running.ts";
import { designNow } from "./stage.ts";

/** The learner's choice between the lesson's own experiment and building. */
export async function setMode(app: LabApp, asked: LessonMode): Promise<void> {
  const { lesson } = app;
  if (!lesson?.editor || asked === lesson.mode) return;
  leaveMode(app);
  // what was said of the learner's design doesn't hold for the experiment
  app.setStatus("");
  enterMode(app, lesson, asked);
  app.translate();
  app.work.markChanged();
  app.work.autosaveSoon();
  app.sheet.startOver();
  await loadStage(app);
}

/** Takes down what the current mode has put up. */
export function leaveMode(app: LabApp): void {
  const { lesson } = app;
  if (!lesson) return;
  app.driver?.pause();
  // a finger that is still down must not go on dragging in what comes next
  releasePointers(app);
  if (app.building) lesson.editor?.unmount();
  else lesson.reference?.unmount();
  // a drawing may leave something behind
  byId("editor").replaceChildren();
}

/** Puts up what belongs to the mode, all but its 3D scene. */
export function enterMode(app: LabApp, lesson: OpenLesson, mode: LessonMode): void {
  const { editor, reference, guided } = lesson;
  lesson.mode = editor ? mode : "guided";
  // the editor may have filled the same cards
  app.panel.shown.clear();
  if (editor && app.building) {
    app.run = undefined;
    editor.mount();
    showEditor(app, editor.view !== "3d");
    return;
  }
  app.run = guided;
  reference?.mount();
  reference?.refresh();
  showEditor(app, lesson.referenceShown);
}

/** Draws in 3D what belongs to the mode: the lesson's own scene or the learner's design. */
export async function loadStage(app: LabApp): Promise<void> {
  await app.viewOpened;
  const { view, lesson } = app;
  if (!view || !lesson) return;
  const { mode } = lesson;
  await (app.building ? lesson.editor?.refresh3d() : loadScene(app, false));
  if (app.lesson === lesson && lesson.mode === mode) view.setMode(app.viewMode);
}

async function loadScene(app: LabApp, keepCamera: boolean): Promise<void> {
  const { view, lesson } = app;
  if (!view || !lesson) return;
  const { pack, guided, tools } = lesson;
  const traceBodies = pack.experiment.determinism.engine === "vornalis.rigid-body";
  const bodies = guided.session.bodies();
  await view.load(drawnPack(app, lesson), bodies, [...tools], { traceBodies, keepCamera });
  if (app.lesson === lesson && !app.building) showGuidedRun(app);
}

/** Draws a guided design lesson's scene again; other scenes don't depend on what has changed. */
export function redrawDesign(app: LabApp): void {
  if (app.building || !app.designKind) return;
  loadScene(app, true).catch((error: unknown) => {
    console.error("the design could not be drawn:", error);
  });
}

/** Shows the drawing of the current mode in place of the 3D view, or takes it away. */
export function showEditor(app: LabApp, show: boolean): void {
  const { building, lesson } = app;
  if (!lesson) return;
  const { editor, reference } = lesson;
  const drawing = building ? editor?.editor : reference?.editor;
  app.editorShown = show && drawing != null;
  if (!building && reference) lesson.referenceShown = show;
  const choice = app.editorShown ? "2d" : "3d";
  if (building && editor?.view !== undefined && editor.view !== choice) {
    editor.view = choice;
    app.work.markChanged();
    app.work.autosaveSoon();
  }
  // an editor without a drawing works in the 3D view and has its tools beside it
  const tools = app.editorShown || (building && drawing == null);
  setHidden(byId("editor"), !app.editorShown);
  setHidden(byId("editorBar"), !tools);
  document.body.classList.toggle("editing", tools);
  // hidden altogether, the canvas would lose its size
  byId("gl").style.visibility = app.editorShown ? "hidden" : "";
  app.resize();
  if (app.editorShown) {
    drawing?.shown();
    if (!building) reference?.afterFrame(lesson.guided.session);
  }
  app.refreshUi();
}

/** What the stage draws in guided mode: the lesson's scene, or a picture of its design. */
export function drawnPack(app: LabApp, { guided }: OpenLesson): StagePack {
  const { pack, session } = guided;
  const { scene, mechanism, files } = pack;
  const kind = app.designKinds.get(pack.design?.kind ?? "");
  const design = kind && designNow(pack, session);
  if (kind && design) {
    const shown = kind.shows === "state" || (kind.shows === "outcome" && showsOutcome(app));
    const state = shown ? (session.designState()?.design ?? null) : null;
    try {
      return { scene: kind.scene(design, app.graphics.low, state), files: new Map() };
    } catch (error) {
      console.warn("the design is shown as the lesson's own scene:", error);
    }
  }
  return { scene: resolveVisualLinks(scene, mechanism, session.parameters), files };
}

/** Whether the stage shows what a finished run has made of the lesson's design. */
export function showsOutcome({ building, session, designKind }: LabApp): boolean {
  return !building && session?.state === "stopped" && designKind?.shows === "outcome";
}
