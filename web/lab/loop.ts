import { labText } from "../i18n/labTexts.ts";
import { formatPlainNumber } from "../i18n/numbers.ts";
import type { LabApp } from "./app.ts";
import { showsOutcome } from "./modes.ts";
import { guard, sayTime } from "./running.ts";

const diagnosticsMs = 400;

/** One frame of the page: the run goes on, and everything that shows it follows. */
export function loop(app: LabApp, now: number): void {
  // asked for first, so that nothing below can end the loop
  requestAnimationFrame(next => app.loop(next));
  if (document.hidden) {
    app.lastFrame = 0;
    return;
  }
  // a display's frames come a little early or late
  if (app.minFrameMs > 0 && now - app.lastFrame < app.minFrameMs - 1) return;
  const seconds = app.lastFrame === 0 ? 0 : (now - app.lastFrame) / 1000;
  app.lastFrame = now;
  app.perf.frame(now);
  app.frameMs = 0.9 * app.frameMs + 100 * seconds;
  if (seconds > 0) app.fps = 0.9 * app.fps + 0.1 / seconds;

  advance(app, seconds);
  if (app.building) {
    app.renderFlow();
    app.editor?.frame?.(seconds);
    if (!app.editorShown) app.view?.animate(seconds);
  }
  render(app, seconds);
  if (now - app.lastRender > diagnosticsMs) {
    app.lastRender = now;
    app.updateDiag();
  }
}

function advance(app: LabApp, seconds: number): void {
  const { driver, session, view, building } = app;
  if (!driver || !session) return;
  const before = session.state;
  const tick = session.tick;
  guard(app, () => {
    if (app.burst > 0 && before === "running") {
      const burst = app.burst;
      driver.speed = app.speed;
      driver.play();
      driver.frame(burst);
      driver.pause();
      sayTime(app);
    } else {
      driver.frame(seconds);
    }
  });
  app.burst = 0;

  const ticks = session.tick - tick;
  if (ticks > 0) {
    app.tickCount += ticks;
    view?.applyPoses(session.bodies(), true);
    if (!building) view?.tracePens();
  }
  if (ticks > 0 || session.state !== before) app.refreshUi();
  if (before !== "stopped" && showsOutcome(app)) showOutcome(app);
  if (building) app.editor?.afterFrame(session);
  else app.refView?.afterFrame(session);
}

/** Shows what the finished run has made of the design, which is drawn larger than life. */
function showOutcome(app: LabApp): void {
  app.redrawDesign();
  const outcome: { deformationScale?: number } = app.session?.designState()?.design ?? {};
  const scale = outcome.deformationScale ?? 0;
  if (scale <= 0) return;
  app.setStatus(labText(app.lang, "st_scale", { k: formatPlainNumber(scale) }));
}

function render(app: LabApp, seconds: number): void {
  const { view } = app;
  if (!view || app.editorShown) return;
  const ms = view.render();
  if (ms < 0) return;
  app.perf.noteRender(ms);
  if (app.gfxSetting !== "auto" || app.low || app.bench !== undefined) return;
  if (!app.governor.push(seconds * 1000)) return;
  app.gfxReason = "slow rendering";
  app.gfxWhy = { why: "slow" };
  app.applyGraphics(true);
  app.setStatus(labText(app.lang, "slowDowngrade"));
}
