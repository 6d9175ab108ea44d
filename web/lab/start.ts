import { labText } from "../i18n/labTexts.ts";
import { startLanguage } from "../i18n/languageChoice.ts";
import { byId } from "../page/dom.ts";
import { installWebPlatform, isNativeApp, nativeProjectBridge } from "../platform/index.ts";
import { watchTextLanguage } from "../tools/texts/textLanguage.ts";
import { parseAddress } from "./address.ts";
import type { LabApp } from "./app.ts";
import { labBasePath } from "./catalog.ts";
import { ClassroomBar } from "./classroom.ts";
import { wirePointer } from "./drags.ts";
import { asGraphicsSetting, storedGraphicsSetting } from "./graphics.ts";
import { HomeScreen } from "./home.ts";
import { watchLayout } from "./layout.ts";
import { LibraryScreen } from "./library.ts";
import { startOffline } from "./offline.ts";
import { LessonSheet } from "./panel/sheet.ts";
import { warmUp } from "./warmUp.ts";

/** Brings the page up; everything that a learner can reach works when it resolves. */
export async function start(app: LabApp): Promise<void> {
  const query = new URLSearchParams(location.search);
  watchTextLanguage(document.body);
  installWebPlatform();
  app.lang = startLanguage(query.get("lang"));
  // the library's list and the texts travel together
  const catalogued = app.loadCatalog();
  await app.ensureLanguage(app.lang);

  await decideEnvironment(app, query);
  chooseGraphics(app, query);
  app.wire();
  makeScreens(app, query);

  await catalogued;
  if (app.native && !app.preview) app.keptFiles = new Set(app.catalog.map(e => e.file));
  app.translate();
  if (!app.preview) void app.homeUi.refresh();

  const routed = followAddress(app);
  startOffline(app, routed);
  watchLayout(app);
  app.resize();
  requestAnimationFrame(now => app.loop(now));
  document.addEventListener("visibilitychange", () => app.onVisibility());

  app.readyMs = performance.now();
  app.viewOpened = openView(app, query);
  (window as { __vorn?: object }).__vorn = app.testHook();
  if (app.bench) void app.runBench(query);
  // what fails here fails again, and is told, when a lesson is opened
  else if (!app.preview) routed.then(() => warmUp(app)).catch(() => {});
  if (app.preview) {
    window.parent.postMessage({ type: "vornalis-preview-ready" }, location.origin);
  }
}

/** What a page framed by an author's or a translator's page doesn't offer. */
const hiddenInPreview = [
  ..."btnOpen samples btnSave btnLoad btnMore btnStudio mStudio".split(" "),
  ..."projectCard btnLibrary btnClass".split(" "),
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
    window.addEventListener("message", event => app.onPreviewMessage(event));
  } else if (app.native && !app.customStore) {
    const bridge = nativeProjectBridge(globalThis);
    if (bridge) await app.useNativeStore(bridge);
  }
}

function chooseGraphics(app: LabApp, query: URLSearchParams): void {
  const asked = query.get("low") === "1" ? "low" : query.get("gfx");
  app.gfxSetting = asked === null ? storedGraphicsSetting() : asGraphicsSetting(asked);
  app.low = app.decideGraphics().low;
  const limit = query.get("maxfps");
  if (limit) app.minFrameMs = 1000 / Math.max(1, Number(limit));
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
    const view = new View3D(byId<HTMLCanvasElement>("gl"), app.low, lost =>
      app.setStatus(labText(app.lang, lost ? "ctxLost" : "ctxBack")),
    );
    view.forceRender = app.bench !== undefined;
    app.view = view;
    if (app.gfxSetting === "auto") {
      // only the renderer's name tells a software renderer
      app.low = app.decideGraphics(view.rendererName()).low;
      if (app.low !== view.lowGraphics) view.setLow(app.low);
      app.refreshGfxNote();
    }
    document.body.classList.toggle("lowgfx", app.low);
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
    close: () => app.hideLibrary(),
    direction: () => {
      if (!app.pack) app.address("push");
    },
    kept: () => app.keptFiles,
  });
  app.homeUi = new HomeScreen({
    lang,
    entries,
    open: (entry, mode) => app.openSample(entry.file, { mode }),
    saved: () => app.savedWork(),
    continueWork: () => app.loadProject(),
    classroom: () => app.classroom.set(true),
    files: () => app.openFiles(),
    studioHref: () => byId<HTMLAnchorElement>("btnStudio").href,
  });
  if (!app.preview) {
    const empty = byId("empty");
    empty.prepend(app.homeUi.upper, app.libUi.root, app.homeUi.lower);
    empty.classList.add("with-library");
    document.body.classList.add("home", "library-open");
  }

  app.sheet = new LessonSheet({
    lang,
    partSelected: () => {
      if (app.building || app.refView) app.sheet.show("controls");
    },
  });
  app.classroom = new ClassroomBar({
    lang,
    hasLesson: () => app.pack !== undefined,
    studentLink: () => app.studentLinkNow(),
    pauseOrResume: () => {
      const state = app.runState();
      if (state === "running" || state === "paused") app.onPause();
      else app.onStart();
    },
    step: () => app.onStep(),
    reset: () => app.onReset(),
    changed: () => {
      app.updateReadouts();
      app.refreshUi();
    },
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
  window.addEventListener("popstate", () => app.route(address(), "none"));
  await app.route(address(), "replace");
}
