import { resolveDesignParams, resolveVisualLinks } from "../../core/src/run/resolve.ts";
import { byId, setHidden } from "../page/dom.ts";
import { designKindScenes } from "../tools/design/kinds.ts";
import type { EditorHost, LessonMode } from "../tools/editing/lessonEditor.ts";
import type { StagePack } from "../tools/stage/stageScene.ts";
import type { LabApp } from "./app.ts";

/** What the open lesson's editor gets of the page; once another lesson is open it gets nothing. */
export function editorHost(app: LabApp): EditorHost {
  const { pack } = app;
  const open = () => app.pack === pack;
  const building = () => open() && app.building;
  return {
    lang: () => app.lang,
    low: () => app.low,
    view: () => (building() ? app.view : undefined),
    status: (text, error) => {
      if (open()) app.setStatus(text, error);
    },
    edited: () => {
      if (!building()) return;
      dropRun(app);
      app.refreshUi();
    },
    saveSoon: () => {
      if (!open()) return;
      app.markChanged();
      app.autosaveSoon();
    },
    session: () => (building() ? app.session : undefined),
    refresh: () => {
      if (open()) app.refreshUi();
    },
    running: () => building() && app.session !== undefined,
  };
}

/** Ends a run of the learner's design; the next Start makes a new one. */
export function dropRun(app: LabApp): void {
  app.driver?.reset();
  app.session = undefined;
  app.driver = undefined;
}

/** The learner's choice between the lesson's own experiment and building. */
export async function setMode(app: LabApp, asked: LessonMode): Promise<void> {
  const mode = app.editor ? asked : "guided";
  if (!app.pack || mode === app.mode) return;
  leaveMode(app);
  enterMode(app, mode);
  app.translate();
  app.markChanged();
  app.autosaveSoon();
  app.sheet.show("task");
  await loadStage(app);
}

/** Takes down what the current mode has put up. */
export function leaveMode(app: LabApp): void {
  app.driver?.pause();
  if (app.building) app.editor?.unmount();
  else app.refView?.unmount();
}

/** Puts up what belongs to the mode, all but its 3D scene. */
export function enterMode(app: LabApp, mode: LessonMode): void {
  const { editor, refView, guided } = app;
  app.mode = editor ? mode : "guided";
  if (editor && app.building) {
    app.session = undefined;
    app.driver = undefined;
    editor.mount();
    app.showEditor(editor.view !== "3d");
    return;
  }
  app.session = guided?.session;
  app.driver = guided?.driver;
  refView?.mount();
  refView?.refresh();
  app.showEditor(app.refShown);
}

/** Draws in 3D what belongs to the mode: the lesson's own scene or the learner's design. */
export async function loadStage(app: LabApp): Promise<void> {
  await app.viewOpened;
  const { view, pack, mode } = app;
  if (!view || !pack) return;
  await (app.building ? app.editor?.refresh3d() : loadScene(app, false));
  if (app.pack === pack && app.mode === mode) view.setMode(app.viewMode);
}

async function loadScene(app: LabApp, keepCamera: boolean): Promise<void> {
  const { view, session, pack, tools } = app;
  if (!view || !session || !pack) return;
  const traceBodies = pack.experiment.determinism.engine === "vornalis.rigid-body";
  await view.load(app.drawnPack(), session.bodies(), tools, { traceBodies, keepCamera });
  // the panel also tells the scene which signals are on
  app.refreshUi();
}

/** Draws a guided design lesson's scene again; other scenes don't depend on what has changed. */
export function redrawDesign(app: LabApp): void {
  if (app.building || !designKindScenes.has(app.pack?.design?.kind ?? "")) return;
  loadScene(app, true).catch((error: unknown) => {
    console.error("the design could not be drawn:", error);
  });
}

/** Shows the drawing of the current mode in place of the 3D view, or takes it away. */
export function showEditor(app: LabApp, show: boolean): void {
  const { editor, refView, building } = app;
  const drawing = building ? editor?.editor : refView?.editor;
  app.editorShown = show && drawing !== undefined;
  if (!building && refView) app.refShown = show;
  const choice = app.editorShown ? "2d" : "3d";
  if (building && editor?.view !== undefined && editor.view !== choice) {
    editor.view = choice;
    app.markChanged();
    app.autosaveSoon();
  }
  // an editor without a drawing works in the 3D view and has its tools beside it
  const tools = app.editorShown || (building && drawing === undefined);
  setHidden(byId("editor"), !app.editorShown);
  setHidden(byId("editorBar"), !tools);
  document.body.classList.toggle("editing", tools);
  // hidden altogether, the canvas would lose its size
  byId("gl").style.visibility = app.editorShown ? "hidden" : "";
  app.resize();
  if (app.editorShown) {
    drawing?.shown();
    if (!building && app.session) refView?.afterFrame(app.session);
  }
  app.refreshUi();
}

/** What the stage draws in guided mode: the lesson's scene, or a picture of its design. */
export function drawnPack(app: LabApp): StagePack {
  const { editedPack: pack, params, session } = app;
  if (!pack) throw new Error("no lesson is open");
  const { design, scene, mechanism, files } = pack;
  const kind = designKindScenes.get(design?.kind ?? "");
  if (design && kind) {
    const shown = kind.shows === "state" || (kind.shows === "outcome" && showsOutcome(app));
    const state = shown ? (session?.designState()?.design ?? null) : null;
    try {
      const drawn = kind.scene(resolveDesignParams(design, params), app.low, state);
      return { scene: drawn, files: new Map() };
    } catch (error) {
      console.warn("the design is shown as the lesson's own scene:", error);
    }
  }
  return { scene: resolveVisualLinks(scene, mechanism, params), files };
}

/** Whether the stage shows what a finished run has made of the lesson's design. */
export function showsOutcome({ building, session, pack }: LabApp): boolean {
  const kind = designKindScenes.get(pack?.design?.kind ?? "");
  return !building && session?.state === "stopped" && kind?.shows === "outcome";
}

export function syncReference(app: LabApp): void {
  if (!app.building) app.refView?.refresh();
}
