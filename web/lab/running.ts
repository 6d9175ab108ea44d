import type { LessonPack } from "../../core/src/lesson/pack.ts";
import { plainMessage, VornError } from "../../core/src/protocol/error.ts";
import { visualsUseParams } from "../../core/src/run/resolve.ts";
import { RunSession, type RunState } from "../../core/src/run/session.ts";
import { labText } from "../i18n/labTexts.ts";
import { formatFixed } from "../i18n/numbers.ts";
import { designRefusal } from "../tools/design/kinds.ts";
import type { RunHandle } from "../tools/editing/lessonEditor.ts";
import { RunDriver } from "../tools/stage/runDriver.ts";
import { snapToControl } from "../tools/texts/lessonTexts.ts";
import { errorText } from "../tools/texts/refusals.ts";
import type { LabApp } from "./app.ts";
import { dropRun } from "./modes.ts";
import { clearError } from "./status.ts";

/** Real seconds that a classroom step plays. */
const classStepSeconds = 0.1;

/** A run of the lesson's own experiment, on the pack that carries the moved start position. */
export interface GuidedRun extends RunHandle {
  pack: LessonPack;
}

export function makeGuidedRun(
  app: LabApp,
  pack: LessonPack,
  start: Pick<LabApp, "edits" | "movable">,
  values?: Record<string, number>,
): GuidedRun {
  const edited = movedStart(pack, start);
  const session = new RunSession(edited, app.registry, values, { validateTraffic: false });
  if (Object.keys(start.edits).length > 0) {
    session.annotations = { startPosition: { ...start.edits } };
  }
  return { pack: edited, session, driver: new RunDriver(session) };
}

function movedStart(pack: LessonPack, start: Pick<LabApp, "edits" | "movable">): LessonPack {
  const { edits, movable } = start;
  if (!movable || !Object.hasOwn(edits, movable.id)) return pack;
  const { id, min, max } = movable;
  const scene = structuredClone(pack.scene);
  const transform = scene.bodies?.find(body => body.id === id)?.transform;
  if (transform) {
    const [, y = 0, z = 0] = transform.position ?? [];
    transform.position = [Math.min(Math.max(edits[id]!, min), max), y, z];
  }
  return { ...pack, scene };
}

/** Makes this the run that the guided mode shows. */
export function useGuidedRun(app: LabApp, run: GuidedRun): void {
  const { session, driver } = run;
  driver.speed = app.speed;
  app.session = session;
  app.driver = driver;
  app.guided = { session, driver };
  app.editedPack = run.pack;
  app.params = { ...session.parameters };
  app.tickCount = 0;
}

/** Starts over with a new run of the lesson's own experiment; parameters not named get their defaults. */
export function buildSession(app: LabApp, values: Record<string, number> = app.params): void {
  if (!app.pack || app.building) return;
  const run = makeGuidedRun(app, app.pack, app, values);
  app.driver?.reset();
  useGuidedRun(app, run);
  showParameters(app);
}

export function runState(app: LabApp): RunState | "paused" {
  const state = app.session?.state ?? "idle";
  return state === "running" && !app.driver?.playing ? "paused" : state;
}

/** Whether time passes in the lesson's experiment. */
export function timed(app: LabApp): boolean {
  const integrator = app.pack?.experiment.determinism.integrator;
  return integrator !== undefined && integrator !== "static";
}

export function onStart(app: LabApp): void {
  if (app.building) {
    startBuild(app, true);
  } else {
    const { driver, session } = app;
    if (!driver || !session) return;
    if (session.state === "stopped") driver.reset();
    if (session.state === "idle") app.view?.clearPens();
    driver.speed = app.speed;
    clearError();
    const playing = guard(app, () => driver.play());
    app.refreshUi();
    if (!playing) return;
  }
  app.sheet.show("results");
}

export function onPause(app: LabApp): void {
  const { driver } = app;
  const state = app.runState();
  if (state === "running") driver?.pause();
  else if (state === "paused") guard(app, () => driver?.play());
  app.refreshUi();
}

export function onReset(app: LabApp): void {
  if (app.building) {
    dropRun(app);
    app.editor?.clearRun();
  } else if (app.driver && app.session) {
    app.driver.reset();
    app.view?.clearPens();
    app.view?.applyPoses(app.session.bodies());
    app.redrawDesign();
  }
  app.refreshUi();
}

/** One tick of a logic circuit; of other lessons a moment, where a class watches together. */
export function onStep(app: LabApp): void {
  const logic = app.building ? app.editor?.steps === true : app.pack?.logic != null;
  if (!logic && !(app.classroom.on && app.timed())) return;
  if (!readyToStep(app)) return;
  const { session, driver } = app;
  if (!session || !driver) return;
  driver.pause();
  if (logic) {
    guard(app, () => {
      if (session.state === "idle") session.start();
      session.step();
      app.tickCount++;
      sayTime(app);
    });
    if (app.building) app.editor?.afterFrame(session);
  } else if (session.state === "running" || guard(app, () => startIdle(app, session))) {
    app.burst = classStepSeconds;
  }
  app.refreshUi();
}

function startIdle(app: LabApp, session: RunSession): void {
  if (!app.building) app.view?.clearPens();
  session.start();
}

/** Whether there is a run that can take a step. */
function readyToStep(app: LabApp): boolean {
  if (app.building) return startBuild(app, false);
  if (app.session?.state === "stopped") app.driver?.reset();
  return app.session !== undefined;
}

/** Makes a run of the learner's design, unless one is under way; tells whether there is one. */
function startBuild(app: LabApp, play: boolean): boolean {
  const { editor } = app;
  if (app.session?.state === "running") return true;
  if (!editor) return false;
  if (app.session) {
    dropRun(app);
    editor.clearRun();
  }
  const run = editor.prepare();
  if (run) {
    app.session = run.session;
    app.driver = run.driver;
    app.tickCount = 0;
    run.driver.speed = app.speed;
    try {
      if (play) run.driver.play();
      else run.session.start();
    } catch (error) {
      dropRun(app);
      if (!(error instanceof VornError)) throw error;
      app.runRefusals++;
      editor.refused(error.code, plainMessage(error));
    }
  }
  app.refreshUi();
  return app.session !== undefined;
}

/** Does something with the run and shows a refusal; tells whether it was done. */
export function guard(app: LabApp, action: () => void): boolean {
  try {
    action();
    return true;
  } catch (error) {
    // a run that is still playing would fail again on every frame
    app.driver?.pause();
    if (!(error instanceof VornError)) throw error;
    if (app.session?.state === "running") app.session.stop();
    app.runRefusals++;
    app.setStatus(app.refusalText(error), true);
    return false;
  }
}

export function refusalText(app: LabApp, error: VornError): string {
  const { lang, pack } = app;
  const own = pack && !app.building ? designRefusal(pack, error, lang) : null;
  return own ?? `${labText(lang, "runRefused")}: ${errorText(lang, error.code)}`;
}

/** Tells how far the run is after a step. */
export function sayTime(app: LabApp): void {
  const { tick = 0, timeStep = 0 } = app.session ?? {};
  app.setStatus(labText(app.lang, "lb_stepped", { t: formatFixed(tick * timeStep, 2) }));
}

/** Sets a parameter to the nearest value that it can have, which ends a run that has begun. */
export function setParam(app: LabApp, id: string, value: number, quiet = false): void {
  const { session, driver } = app;
  const parameter = app.pack?.experiment.parameters.find(p => p.id === id);
  if (!session || !driver || !parameter || app.building || !Number.isFinite(value)) return;
  const control = app.controls.find(c => c.id === id);
  const next = control
    ? snapToControl(control, value)
    : Math.min(Math.max(value, parameter.min), parameter.max);
  if (session.state !== "idle") {
    driver.reset();
    if (!quiet) app.setStatus(labText(app.lang, "paramChanged"));
  }
  clearError();
  if (next !== app.params[id]) app.fromCase = undefined;
  session.setParameters({ [id]: next });
  app.params = { ...session.parameters };
  showParameters(app);
  app.markChanged();
  app.refreshUi();
}

/** Moves where a body starts, in metres along its parent. */
export function setEdit(app: LabApp, body: string, value: number): void {
  const { movable } = app;
  if (movable?.id !== body || app.building || !Number.isFinite(value)) return;
  const { min, max } = movable;
  const along = Math.round(Math.min(Math.max(value, min), max) * 100) / 100;
  if (app.edits[body] === along) return;
  clearError();
  app.edits = { ...app.edits, [body]: along };
  app.fromCase = undefined;
  app.buildSession();
  app.markChanged();
  app.refreshUi();
}

/** Brings the controls, the diagram and the stage in line with the parameters. */
function showParameters(app: LabApp): void {
  const { view, session, editedPack } = app;
  app.syncParamInputs();
  app.syncReference();
  if (!view || !session || !editedPack) return;
  if (visualsUseParams(editedPack.scene)) view.updateVisuals(app.drawnPack().scene);
  app.redrawDesign();
  view.applyPoses(session.bodies());
}
