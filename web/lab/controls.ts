import { labText } from "../i18n/labTexts.ts";
import { readLanguageChoice } from "../i18n/languageChoice.ts";
import { openLanguageDialog } from "../i18n/languageDialog.ts";
import { byId } from "../page/dom.ts";
import type { ViewMode } from "../tools/stage/cameras.ts";
import { decorateToolButtons, withIcon } from "../tools/widgets/buttons.ts";
import { type IconName, makeIcon } from "../tools/widgets/icons.ts";
import { bindMenuButton } from "../tools/widgets/menu.ts";
import type { GraphicsSetting, LabApp } from "./app.ts";
import { wireOffline } from "./offline.ts";
import { watchOtherPages } from "./project.ts";
import { keepWork, onLeaving } from "./visit.ts";

const buttonIcons: Readonly<Record<string, IconName>> = {
  btnLibrary: "explore",
  btnClass: "classroom",
  btnStudio: "create",
  btnSave: "save",
  btnOpen: "open",
  btnLoad: "continue",
  btnFiles: "device",
  mStudio: "create",
  bStart: "play",
  bPause: "pause",
  bReset: "reset",
  bStep: "step",
};

/** Connects every fixed control of the page with what it does. */
export function wire(app: LabApp): void {
  dressHeader(app);
  wireHeader(app);
  wireStage(app);
  wireFiles(app);
  wireOffline(app);
  watchOtherPages(app);
  window.addEventListener("beforeunload", event => onLeaving(app, event));
  keepLessonBarInPlace();
  document.addEventListener("keydown", event => editorKeys(app, event));
  new ResizeObserver(() => app.fitHeader()).observe(requireElement(".appbar"));
}

function requireElement(selector: string): Element {
  const element = document.querySelector(selector);
  if (!element) throw new Error(`the page has no element ${selector}`);
  return element;
}

function onClick(id: string, action: () => unknown): void {
  byId(id).addEventListener("click", action);
}

/** A list whose entries do something: it is empty again at once, so that the same one works twice. */
function onPick(id: string, action: (value: string) => unknown): void {
  const list = byId<HTMLSelectElement>(id);
  list.addEventListener("change", () => {
    const { value } = list;
    list.value = "";
    if (value !== "") action(value);
  });
}

function dressHeader(app: LabApp): void {
  for (const [id, icon] of Object.entries(buttonIcons)) withIcon(byId(id), icon);
  for (const [id, icon] of [
    ["btnMore", "more"],
    ["filesClose", "close"],
  ] as const) {
    const label = document.createElement("span");
    label.className = "visually-hidden";
    byId(id).classList.add("btn", "icon");
    byId(id).replaceChildren(makeIcon(icon), label);
  }
  for (const item of byId("moreMenu").children) item.setAttribute("role", "menuitem");
  bindMenuButton(byId("btnMore"), byId("moreMenu"));
  decorateToolButtons(byId("editorBar"));
  if (app.preview) return;
  for (const id of ["btnStudio", "mStudio"]) byId(id).hidden = false;
}

function wireHeader(app: LabApp): void {
  onClick("btnLibrary", () => {
    if (!byId("empty").hidden && app.pack) app.hideLibrary();
    else app.showLibrary(true);
  });
  onClick("btnClass", () => app.classroom.set(!app.classroom.on));
  onClick("btnSave", () => app.saveProject());
  onClick("btnLoad", () => app.loadProject());
  onClick("btnFiles", () => app.openFiles());
  onClick("btnLang", () =>
    openLanguageDialog({
      namespace: "lab",
      lang: () => app.lang,
      choice: readLanguageChoice,
      choose: choice => app.chooseLanguage(choice),
      opener: byId("btnLang"),
      helpLink: true,
    }),
  );
  onPick("samples", file => app.openSample(file));
  const input = byId<HTMLInputElement>("file");
  onClick("btnOpen", () => input.click());
  input.addEventListener("change", () => {
    const file = input.files?.[0];
    // the files dialog would cover what opens
    byId<HTMLDialogElement>("filesDialog").close();
    if (file) app.importFile(file, () => (input.value = ""));
  });
}

function wireStage(app: LabApp): void {
  onClick("bStart", () => app.onStart());
  onClick("bPause", () => app.onPause());
  onClick("bReset", () => app.onReset());
  onClick("bStep", () => app.onStep());
  const speed = byId<HTMLSelectElement>("speed");
  speed.addEventListener("change", () => {
    app.speed = Number(speed.value);
    app.speedFromLesson = false;
    if (app.driver) app.driver.speed = app.speed;
  });
  onClick("vPersp", () => app.setViewMode("persp"));
  onClick("vOrtho", () => app.setViewMode("ortho"));
  onClick("v2d", () => app.setViewMode("2d"));
  onClick("camReset", () => app.view?.resetCamera());
  onClick("vEdit", () => app.showEditor(true));
  onClick("modeBuild", () => app.setMode("build"));
  onClick("modeGuided", () => app.setMode("guided"));
  onClick("lessonDir", () => {
    const entry = app.entryNow();
    if (!entry) return;
    app.libUi.setDirection(entry.group);
    app.showLibrary(true);
  });
  onPick("bExamples", id => app.editor?.loadExample(id));
  onPick("examples", id => app.applyExample(id));
}

function wireFiles(app: LabApp): void {
  const dialog = byId<HTMLDialogElement>("filesDialog");
  onClick("filesClose", () => dialog.close());
  onClick("prjExport", () => app.exportProject());
  onClick("prjResults", () => app.exportResults());
  onClick("prjOpen", () => byId("file").click());
  const graphics = byId<HTMLSelectElement>("gfx");
  graphics.addEventListener("change", () => app.setGraphics(graphics.value as GraphicsSetting));
  const diagnostics = byId<HTMLInputElement>("diagOn");
  diagnostics.addEventListener("change", () => {
    byId("diag").hidden = !diagnostics.checked;
  });

  const page = byId("app");
  for (const type of ["dragenter", "dragover", "dragleave", "drop"] as const) {
    page.addEventListener(type, event => {
      event.preventDefault();
      page.classList.toggle("drop", type === "dragenter" || type === "dragover");
      const file = type === "drop" ? event.dataTransfer?.files[0] : undefined;
      if (file) app.importFile(file, () => {});
    });
  }
}

/** On a phone held sideways the stage needs the height that the lesson bar takes. */
function keepLessonBarInPlace(): void {
  const flat = matchMedia("(orientation: landscape) and (max-height: 520px)");
  const place = () => {
    const home = byId(flat.matches ? "sheetBody" : "work");
    const bar = byId("lessonBar");
    if (bar.parentElement !== home) home.prepend(bar);
  };
  flat.addEventListener("change", place);
  place();
}

/** The open editor's keys, unless the learner is typing or the editor is covered. */
function editorKeys(app: LabApp, event: KeyboardEvent): void {
  const { editor } = app;
  if (!app.building || !editor) return;
  if (editor.editor && !app.editorShown) return;
  const target = event.target instanceof Element ? event.target : undefined;
  if (target?.closest("input, select, textarea, dialog, #empty")) return;
  editor.keydown(event);
}

/** Opens the files dialog, at one of its cards if asked. */
export function openFiles(app: LabApp, section?: string): void {
  const dialog = byId<HTMLDialogElement>("filesDialog");
  if (!dialog.open) dialog.showModal();
  if (section !== undefined) {
    const card = byId<HTMLDetailsElement>(section);
    card.open = true;
    card.scrollIntoView({ block: "nearest" });
    card.querySelector("summary")?.focus();
  }
  app.renderOffline();
}

/** Shows the 3D view through another camera, and takes a drawing off it. */
export function setViewMode(app: LabApp, mode: ViewMode): void {
  app.showEditor(false);
  app.viewMode = mode;
  app.view?.setMode(mode);
  app.refreshUi();
}

/** A run waits while nobody sees it; the page may not come back, so work is saved at once. */
export function onVisibility(app: LabApp): void {
  if (!document.hidden) return;
  keepWork(app);
  void app.flushSave();
  if (app.runState() !== "running") return;
  app.driver?.pause();
  app.refreshUi();
  app.setStatus(labText(app.lang, "bgPaused"));
}
