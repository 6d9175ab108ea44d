import { labText } from "../i18n/labTexts.ts";
import { startLanguage } from "../i18n/languageChoice.ts";
import { byId } from "../page/dom.ts";
import { installWebPlatform, isNativeApp, nativeProjectBridge } from "../platform/index.ts";
import { watchTextLanguage } from "../tools/texts/textLanguage.ts";
import { hideLibrary, parseAddress, route, studentLinkNow } from "./address.ts";
import type { LabApp } from "./app.ts";
import { runBench } from "./benchmark.ts";
import { labBasePath, loadCatalog } from "./catalog.ts";
import { ClassroomBar } from "./classroom.ts";
import { onVisibility, openFiles, wire } from "./controls.ts";
import { wirePointer } from "./drags.ts";
import { asGraphicsSetting, storedGraphicsSetting } from "./graphics.ts";
import { HomeScreen } from "./home.ts";
import { testHook } from "./hook.ts";
import { watchLayout } from "./layout.ts";
import { LibraryScreen } from "./library.ts";
import { loop } from "./loop.ts";
import { LessonSheet } from "./panel/sheet.ts";
import { onPreviewMessage } from "./preview.ts";
import { onPause, onReset, onStart, onStep } from "./running.ts";
import { warmUp } from "./warmUp.ts";

/** Brings the page up; everything that a learner can reach works when it resolves. */
export async function start(app: LabApp): Promise<void> {
  const query = new URLSearchParams(location.search);
  watchTextLanguage(document.body);
  installWebPlatform();
  app.lang = startLanguage(query.get("lang"));
  // the library's list and the texts travel together
  const catalogued = loadCatalog(app);
  await app.ensureLanguage(app.lang);

  await decideEnvironment(app, query);
  chooseGraphics(app, query);
  wire(app);
  makeScreens(app, query);

  await catalogued;
  if (app.native && !app.preview) app.offline.kept = new Set(app.catalog.map(e => e.file));
  app.translate();
  if (!app.preview) void app.homeUi.refresh();

  const routed = followAddress(app);
  if (app.bench === undefined) void app.offline.start(routed);
  watchLayout(app);
  app.resize();
  requestAnimationFrame(now => loop(app, now));
  document.addEventListener("visibilitychange", () => onVisibility(app));

  app.readyMs = performance.now();
  app.viewOpened = openView(app, query);
  (window as { __vorn?: object }).__vorn = testHook(app);
  if (app.bench) void runBench(app, query);
  // what fails here fails again, and is told, when a lesson is opened
  else if (!app.preview) routed.then(() => warmUp(app)).catch(() => {});
  if (app.preview) {
    window.parent.postMessage({ type: "vornalis-preview-ready" }, location.origin);
  }
}

/** What a page framed by an author's or a translator's page doesn't offer. */
const hiddenInPreview = [
  "btnOpen",
  "samples",
  "btnSave",
  "btnLoad",
  "btnMore",
  "btnStudio",
  "mStudio",
  "projectCard",
  "btnLibrary",
  "btnClass",
];

async function decideEnvironment(app: LabApp, query: URLSearchParams): Promise<void> {
  app.native = isNativeApp();
  app.preview = query.get("preview") === "1" && window.parent !== window;
  app.bench = query.get("bench") ?? undefined;
  if (labBasePath.startsWith("/")) {
    for (const id of ["btnStudio", "mStudio"]) {
      byId<HTMLAnchorElement>(id).href = `${labBasePath}studio.html`;
    }
  }
  if (app.native) byId<HTMLInputElement>("file").accept = "";
  if (app.preview) {
    document.body.classList.add("preview");
    for (const id of hiddenInPreview) byId(id).hidden = true;
    window.addEventListener("message", event => onPreviewMessage(app, event));
  } else if (app.native && !app.customStore) {
    const bridge = nativeProjectBridge(globalThis);
    if (bridge) await app.work.useNativeStore(bridge);
  }
}

function chooseGraphics(app: LabApp, query: URLSearchParams): void {
  const asked = query.get("low") === "1" ? "low" : query.get("gfx");
  app.graphics.setting = asked === null ? storedGraphicsSetting() : asGraphicsSetting(asked);
  app.graphics.low = app.graphics.decide();
  const limit = query.get("maxfps");
  if (limit) app.frames.minMs = 1000 / Math.max(1, Number(limit));
}

/**
 * Opens the 3D view. Its code is the largest part of the page and the library needs none of it, so
 * it comes when the library can be used already; opening a lesson waits for it.
 */
async function openView(app: LabApp, query: URLSearchParams): Promise<void> {
  const without = () => {
    byId("gl").hidden = true;
    byId("noWebgl").hidden = false;
  };
  if (query.get("webgl") === "off") return without();
  try {
    const { View3D } = await import("../tools/stage/view3d.ts");
    const view = new View3D(byId<HTMLCanvasElement>("gl"), app.graphics.low, lost =>
      app.setStatus(labText(app.lang, lost ? "ctxLost" : "ctxBack")),
    );
    view.forceRender = app.bench !== undefined;
    app.view = view;
    // only the renderer's name tells a software renderer
    app.graphics.switchView(app.graphics.decide(view.rendererName()));
    app.graphics.renderNote();
    wirePointer(app);
    byId("viewbar").hidden = !app.pack;
    app.resize();
  } catch (error) {
    console.warn("WebGL view failed:", error);
    without();
  }
}

function makeScreens(app: LabApp, query: URLSearchParams): void {
  const lang = () => app.lang;
  const entries = () => app.catalog;
  app.libUi = new LibraryScreen({
    lang,
    entries,
    open: entry => app.openSample(entry.file),
    close: () => hideLibrary(app),
    direction: () => {
      if (!app.pack) app.writeAddress("push");
    },
    kept: () => app.offline.kept,
  });
  app.homeUi = new HomeScreen({
    lang,
    entries,
    open: (entry, mode) => app.openSample(entry.file, { mode }),
    saved: () => app.work.savedWork(),
    continueWork: () => app.work.loadProject(),
    classroom: () => app.classroom.set(true),
    files: () => openFiles(app),
    studioHref: () => byId<HTMLAnchorElement>("btnStudio").href,
  });
  if (!app.preview) {
    const empty = byId("empty");
    empty.prepend(app.homeUi.upper, app.libUi.root, app.homeUi.lower);
    empty.classList.add("with-library");
    document.body.classList.add("home", "library-open");
    app.libraryOpen = true;
  }

  app.sheet = new LessonSheet({
    lang,
    partSelected: () => {
      if (!app.building && !app.refView) return;
      app.sheet.show("controls");
      // the card of the part before it may have been read to its end
      app.sheet.scrollUp();
    },
  });
  app.classroom = new ClassroomBar({
    lang,
    hasLesson: () => app.pack !== undefined,
    studentLink: () => studentLinkNow(app),
    pauseOrResume: () => {
      const state = app.runState();
      if (state === "running" || state === "paused") onPause(app);
      else onStart(app);
    },
    step: () => onStep(app),
    reset: () => onReset(app),
    changed: () => app.refreshUi(),
    status: text => app.setStatus(text),
    presenting: on => {
      if (on) app.sheet.show("results");
    },
    reveal: element => app.sheet.showFor(element),
  });
  document.querySelector(".runbar")?.append(app.classroom.element);
  if (app.native) byId("clsLink").hidden = true;
  if (!app.preview) app.classroom.restore(query);
}

/** Opens what the address names, now and when the learner goes back or forward. */
async function followAddress(app: LabApp): Promise<void> {
  if (app.preview || app.bench !== undefined) return;
  const address = () => parseAddress(location.pathname, location.search, labBasePath);
  window.addEventListener("popstate", () => route(app, address(), "none"));
  await route(app, address(), "replace");
}
