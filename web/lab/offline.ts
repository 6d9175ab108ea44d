import type { LessonCatalogEntry } from "../../core/src/packs/catalog.ts";
import { labText } from "../i18n/labTexts.ts";
import { formatFixed } from "../i18n/numbers.ts";
import type { TextParameters } from "../i18n/textCatalog.ts";
import { byId, setDisabled, setHidden, setText } from "../page/dom.ts";
import {
  applyUpdate,
  cachedPackPaths,
  checkForUpdate,
  clearPackCache,
  downloadForOffline,
  fetchAll,
  type OfflineStatus,
  offlineStatus,
  offlineSupported,
  registerOffline,
  removeOffline,
  requestPersistence,
  storageEstimate,
} from "../platform/index.ts";
import type { LabApp } from "./app.ts";
import { groupOf, labBasePath } from "./catalog.ts";

// The card in the files dialog that keeps the page and its lessons on the device. Where the browser
// can't keep them, the card stays hidden and nothing here does anything.

const megabyte = 1024 * 1024;
/** What must not be done twice at once. */
const actions = ["offUpdate", "offDownload", "offSaveAll", "offSaveDir", "offRemove", "offClear"];

function available(app: LabApp): boolean {
  return offlineSupported() && !app.preview;
}

export function wireOffline(app: LabApp): void {
  setHidden(byId("offlineCard"), !available(app));
  if (!available(app)) return;
  const onClick = (id: string, action: () => unknown) =>
    byId(id).addEventListener("click", () => void action());
  onClick("offUpdate", () => checkUpdate(app));
  onClick("offDownload", () => downloadCopy(app));
  onClick("offSaveAll", () => keepLessons(app, app.catalog));
  onClick("offSaveDir", () => {
    const direction = offlineDirection(app);
    return keepLessons(
      app,
      app.catalog.filter(entry => groupOf(entry) === direction),
    );
  });
  onClick("offRemove", async () => {
    await clearPackCache();
    await say(app, "offStatus", "off_removed");
  });
  onClick("offClear", () => askClear(true));
  onClick("offConfirmNo", () => askClear(false));
  onClick("offConfirmYes", async () => {
    askClear(false);
    await removeOffline();
    await say(app, "offApp", "off_cleared");
  });
  onClick("offPersist", async () => {
    await requestPersistence();
    await app.renderOffline();
  });
  onClick("updNow", () => applyUpdate());
  byId("offlineCard").addEventListener("toggle", () => {
    if (!byId<HTMLDetailsElement>("offlineCard").open) return;
    app.offlineSaid = undefined;
    void app.renderOffline();
  });
}

/** Has the browser keep the page, once the visit's first lesson no longer waits for it. */
export async function startOffline(app: LabApp, routed: Promise<void>): Promise<void> {
  if (!available(app)) return;
  void app.renderOffline();
  if (app.bench !== undefined) return;
  window.addEventListener("online", () => void app.renderOffline());
  window.addEventListener("offline", () => {
    app.setStatus(labText(app.lang, "off_offline"));
    void app.renderOffline();
  });
  await routed.catch(() => {});
  await registerOffline({ update: () => offerUpdate(app), ready: () => void keepOpenLesson(app) });
}

export function translateOffline(app: LabApp): void {
  if (!available(app)) return;
  void app.renderOffline();
  if (!byId("updateBar").hidden) offerUpdate(app);
}

function offerUpdate({ lang }: LabApp): void {
  setText(byId("updText"), labText(lang, "off_update"));
  setText(byId("updNow"), labText(lang, "off_updateNow"));
  setHidden(byId("updateBar"), false);
}

/** The open lesson came to the page before there was anything to keep it. */
async function keepOpenLesson(app: LabApp): Promise<void> {
  const entry = app.entryNow();
  if (entry) await fetchAll([packAddress(entry)], () => {});
  await app.renderOffline();
}

function packAddress({ file }: LessonCatalogEntry): string {
  return `${labBasePath}packs/${file}`;
}

/** The direction that the learner is working in. */
function offlineDirection(app: LabApp): string | undefined {
  const entry = app.catalog.find(({ id }) => id === app.pack?.manifest.id);
  return entry ? groupOf(entry) : app.libUi.direction;
}

function askClear(on: boolean): void {
  setHidden(byId("offConfirm"), !on);
  byId(on ? "offConfirmNo" : "offClear").focus();
}

/** Tells what was done, before the line's own text, until the card is opened again. */
async function say(app: LabApp, at: "offApp" | "offStatus", key: string): Promise<void> {
  app.offlineSaid = { at, key };
  await app.renderOffline();
}

/** Does one thing at a time with what the device keeps, then shows what it has now. */
async function whileLocked(app: LabApp, work: () => Promise<void>): Promise<void> {
  const lock = (on: boolean) => {
    for (const id of actions) setDisabled(byId<HTMLButtonElement>(id), on);
  };
  lock(true);
  try {
    await work();
  } finally {
    app.offlineBusy = false;
    lock(false);
    await app.renderOffline();
  }
}

function keepLessons(app: LabApp, entries: readonly LessonCatalogEntry[]): Promise<void> {
  return whileLocked(app, async () => {
    const total = entries.length;
    const { saved, failed } = await fetchAll(entries.map(packAddress), (kept, missed) =>
      setText(byId("offStatus"), labText(app.lang, "off_saving", { n: kept + missed, total })),
    );
    const told = [labText(app.lang, "off_saved", { n: saved })];
    if (failed > 0) told.push(labText(app.lang, "off_failed", { n: failed }));
    app.setStatus(told.join(" "));
  });
}

const updateAnswers = {
  update: "off_update",
  current: "off_current",
  offline: "off_noConnection",
  none: "off_unavailable",
} as const;

function checkUpdate(app: LabApp): Promise<void> {
  return whileLocked(app, async () => {
    app.offlineBusy = true;
    setText(byId("offApp"), labText(app.lang, "off_checking"));
    const answer = await checkForUpdate();
    if (answer === "update") offerUpdate(app);
    app.offlineSaid = { at: "offApp", key: updateAnswers[answer] };
  });
}

function downloadCopy(app: LabApp): Promise<void> {
  return whileLocked(app, async () => {
    app.offlineBusy = true;
    const report = (n: number, total: number | string) =>
      setText(byId("offApp"), labText(app.lang, "off_downloading", { n, total }));
    report(0, "…");
    const { ok, newer, offline } = await downloadForOffline(report);
    const failure = offline ? "off_downloadOffline" : "off_downloadFailed";
    const key = ok ? "off_downloaded" : newer ? "off_newer" : failure;
    app.offlineSaid = { at: "offApp", key };
    if (!ok && newer && (await checkForUpdate()) === "update") offerUpdate(app);
  });
}

/** A size to read; with many megabytes, digits after the point say nothing. */
function megabytes(lang: string, bytes: number): string {
  const n = formatFixed(bytes / megabyte, bytes < 10 * megabyte ? 1 : 0);
  return labText(lang, "off_mb", { n });
}

function sizeOf(lang: string, entries: readonly LessonCatalogEntry[]): string {
  return megabytes(
    lang,
    entries.reduce((sum, { size = 0 }) => sum + size, 0),
  );
}

/** Brings the card up to date, and with it the library's marks of what is kept. */
export async function renderOffline(app: LabApp): Promise<void> {
  if (!available(app)) return;
  const [paths, status, storage] = await Promise.all([
    cachedPackPaths().catch(() => new Set<string>()),
    offlineStatus().catch((): OfflineStatus => ({ state: "none" })),
    storageEstimate().catch(() => undefined),
  ]);
  const { lang, catalog } = app;
  const text = (key: string, parameters?: TextParameters) => labText(lang, key, parameters);
  const kept = catalog.filter(entry =>
    paths.has(new URL(packAddress(entry), location.href).pathname),
  );
  app.keptFiles = new Set(kept.map(({ file }) => file));

  const direction = offlineDirection(app);
  const lessons = { n: kept.length, total: catalog.length, size: sizeOf(lang, kept) };
  const texts: Readonly<Record<string, string>> = {
    offHApp: text("off_hApp"),
    offUpdate: text("off_check"),
    offDownload: text(status.state === "ready" ? "off_downloadCheck" : "off_download"),
    offHLessons: text("off_hLessons"),
    offStatus: said(app, "offStatus") + text("off_lessons", lessons),
    offSaveDir: direction ? text("off_saveDir", { dir: text(`grp_${direction}`) }) : "",
    offSaveAll: text("off_saveAll", { size: sizeOf(lang, catalog) }),
    offHSpace: text("off_hSpace"),
    offStorage: storage ? storageText(lang, storage) : "",
    offPersist: text("off_persist"),
    offRemove: text("off_remove"),
    offClear: text("off_clear"),
    offAsk: text("off_clearAsk"),
    offConfirmYes: text("off_clearYes"),
    offConfirmNo: text("off_clearNo"),
    offNote: text("off_note"),
  };
  for (const [id, shown] of Object.entries(texts)) setText(byId(id), shown);
  // a check or a download under way reports there
  if (!app.offlineBusy) {
    setText(byId("offApp"), said(app, "offApp") + statusText(lang, status));
  }
  setHidden(byId("offSaveDir"), !direction);
  setHidden(byId("offPersist"), storage?.persisted ?? false);
  setHidden(byId("offClear"), status.state === "none");
  if (document.body.classList.contains("library-open")) app.libUi.render();
}

function said({ lang, offlineSaid, offlineBusy }: LabApp, at: string): string {
  return offlineSaid?.at === at && !offlineBusy ? `${labText(lang, offlineSaid.key)} ` : "";
}

function statusText(lang: string, { state, version = "", files, kept }: OfflineStatus): string {
  switch (state) {
    case "ready":
      return labText(lang, "off_appReady", { version });
    case "incomplete":
      return labText(lang, "off_appIncomplete", { n: kept ?? 0, total: files ?? 0 });
    case "preparing":
      return labText(lang, "off_preparing");
    case "none":
      return labText(lang, "off_appNone");
  }
}

function storageText(
  lang: string,
  { usage, quota, persisted }: { usage: number; quota: number; persisted: boolean },
): string {
  const sizes = { used: megabytes(lang, usage), quota: megabytes(lang, quota) };
  const lasting = labText(lang, persisted ? "off_persisted" : "off_notPersisted");
  return `${labText(lang, "off_storage", sizes)} ${lasting}`;
}
