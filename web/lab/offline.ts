import type { LessonCatalogEntry } from "../../core/src/packs/catalog.ts";
import { type LabKey, labText, labTexts } from "../i18n/labTexts.ts";
import { formatFixed } from "../i18n/numbers.ts";
import type { TextParameters } from "../i18n/textCatalog.ts";
import { groupOf, labBasePath } from "../page/catalog.ts";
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

const megabyte = 1024 * 1024;
/** Actions that must not run twice at the same time. */
const actions = ["offUpdate", "offDownload", "offSaveAll", "offSaveDir", "offRemove", "offClear"];

const updateAnswers = {
  update: "off_update",
  current: "off_current",
  offline: "off_noConnection",
  none: "off_unavailable",
} as const;

export interface OfflineHost {
  lang(): string;
  /** A page framed by another one keeps nothing. */
  preview(): boolean;
  entries(): readonly LessonCatalogEntry[];
  /** The open lesson, if it is one of the library. */
  lesson(): LessonCatalogEntry | undefined;
  /** The direction that the learner is working in. */
  direction(): string | undefined;
  status(text: string): void;
  /** Other lessons than before are on this device. */
  changed(): void;
}

/** Has the browser keep the page and its lessons on the device, once the address has led to a lesson. */
export async function keepOffline(app: LabApp, routed: Promise<void>): Promise<void> {
  const card = new OfflineCard({
    lang: () => app.lang,
    preview: () => app.preview,
    entries: () => app.listed,
    lesson: () => app.entryNow(),
    direction: () => {
      const entry = app.catalog.find(({ id }) => id === app.pack?.manifest.id);
      return entry ? groupOf(entry) : app.libUi.direction;
    },
    status: text => app.setStatus(text),
    changed: () => {
      if (app.libraryOpen) app.libUi.render();
    },
  });
  app.offline = card;
  card.wire();
  card.translate();
  await card.start(routed);
}

/**
 * The card in the files dialog that keeps the page and its lessons on the device. Where the browser
 * can't keep them, the card stays hidden and nothing here does anything.
 */
export class OfflineCard {
  /** The files of the lessons that are on this device, once that is known. */
  kept: ReadonlySet<string> | undefined;
  /** The page is being downloaded, or a new version looked for. */
  private busy = false;
  /** The message about the last action, and the line that shows it until the card is opened again. */
  private told: { at: string; key: LabKey } | undefined;

  constructor(private readonly host: OfflineHost) {}

  private get available(): boolean {
    return offlineSupported() && !this.host.preview();
  }

  private text(key: LabKey, parameters?: TextParameters): string {
    return labText(this.host.lang(), key, parameters);
  }

  wire(): void {
    setHidden(byId("offlineCard"), !this.available);
    if (!this.available) return;
    const onClick = (id: string, action: () => unknown) =>
      byId(id).addEventListener("click", () => void action());
    onClick("offUpdate", () => this.checkUpdate());
    onClick("offDownload", () => this.downloadCopy());
    onClick("offSaveAll", () => this.keepLessons(this.host.entries()));
    onClick("offSaveDir", () => {
      const direction = this.host.direction();
      return this.keepLessons(this.host.entries().filter(entry => groupOf(entry) === direction));
    });
    onClick("offRemove", async () => {
      await clearPackCache();
      await this.tell("offStatus", "off_removed");
    });
    onClick("offClear", () => askClear(true));
    onClick("offConfirmNo", () => askClear(false));
    onClick("offConfirmYes", async () => {
      askClear(false);
      await removeOffline();
      await this.tell("offApp", "off_cleared");
    });
    onClick("offPersist", async () => {
      await requestPersistence();
      await this.render();
    });
    onClick("updNow", () => applyUpdate());
    byId("offlineCard").addEventListener("toggle", () => {
      if (!byId<HTMLDetailsElement>("offlineCard").open) return;
      this.told = undefined;
      void this.render();
    });
  }

  /** Has the browser keep the page, once the visit's first lesson no longer waits for it. */
  async start(routed: Promise<void>): Promise<void> {
    if (!this.available) return;
    window.addEventListener("online", () => void this.render());
    window.addEventListener("offline", () => {
      this.host.status(this.text("off_offline"));
      void this.render();
    });
    await routed.catch(() => {});
    await registerOffline({
      update: () => this.offerUpdate(),
      ready: () => void this.keepOpenLesson(),
    });
  }

  translate(): void {
    if (!this.available) return;
    void this.render();
    if (!byId("updateBar").hidden) this.offerUpdate();
  }

  private offerUpdate(): void {
    setText(byId("updText"), this.text("off_update"));
    setText(byId("updNow"), this.text("off_updateNow"));
    setHidden(byId("updateBar"), false);
  }

  /** The open lesson came to the page before there was anything to keep it. */
  private async keepOpenLesson(): Promise<void> {
    const entry = this.host.lesson();
    if (entry) await fetchAll([packAddress(entry)], () => {});
    await this.render();
  }

  private async tell(at: "offApp" | "offStatus", key: LabKey): Promise<void> {
    this.told = { at, key };
    await this.render();
  }

  /** Does one thing at a time with what the device keeps, then shows what it has now. */
  private async whileLocked(work: () => Promise<void>): Promise<void> {
    const lock = (on: boolean) => {
      for (const id of actions) setDisabled(byId<HTMLButtonElement>(id), on);
    };
    lock(true);
    try {
      await work();
    } finally {
      this.busy = false;
      lock(false);
      await this.render();
    }
  }

  private keepLessons(entries: readonly LessonCatalogEntry[]): Promise<void> {
    return this.whileLocked(async () => {
      const total = entries.length;
      const { saved, failed } = await fetchAll(entries.map(packAddress), (kept, missed) =>
        setText(byId("offStatus"), this.text("off_saving", { n: kept + missed, total })),
      );
      const told = [this.text("off_saved", { n: saved })];
      if (failed > 0) told.push(this.text("off_failed", { n: failed }));
      this.host.status(told.join(" "));
    });
  }

  private checkUpdate(): Promise<void> {
    return this.whileLocked(async () => {
      this.busy = true;
      setText(byId("offApp"), this.text("off_checking"));
      const answer = await checkForUpdate();
      if (answer === "update") this.offerUpdate();
      this.told = { at: "offApp", key: updateAnswers[answer] };
    });
  }

  private downloadCopy(): Promise<void> {
    return this.whileLocked(async () => {
      this.busy = true;
      const report = (n: number, total: number | string) =>
        setText(byId("offApp"), this.text("off_downloading", { n, total }));
      report(0, "…");
      const { ok, newer, offline } = await downloadForOffline(report);
      const failure = offline ? "off_downloadOffline" : "off_downloadFailed";
      const key = ok ? "off_downloaded" : newer ? "off_newer" : failure;
      this.told = { at: "offApp", key };
      if (!ok && newer && (await checkForUpdate()) === "update") this.offerUpdate();
    });
  }

  /** Brings the card up to date, and with it the library's marks of what is kept. */
  async render(): Promise<void> {
    if (!this.available) return;
    const [paths, status, storage] = await Promise.all([
      cachedPackPaths().catch(() => new Set<string>()),
      offlineStatus().catch((): OfflineStatus => ({ state: "none" })),
      storageEstimate().catch(() => undefined),
    ]);
    const { host } = this;
    const [lang, entries] = [host.lang(), host.entries()];
    const text = (key: LabKey, parameters?: TextParameters) => labText(lang, key, parameters);
    const kept = entries.filter(entry =>
      paths.has(new URL(packAddress(entry), location.href).pathname),
    );
    this.kept = new Set(kept.map(({ file }) => file));

    const direction = host.direction();
    const lessons = { n: kept.length, total: entries.length, size: sizeOf(lang, kept) };
    const texts: Readonly<Record<string, string>> = {
      offHApp: text("off_hApp"),
      offUpdate: text("off_check"),
      offDownload: text(status.state === "ready" ? "off_downloadCheck" : "off_download"),
      offHLessons: text("off_hLessons"),
      offStatus: this.toldAt("offStatus") + text("off_lessons", lessons),
      offSaveDir: direction
        ? text("off_saveDir", { dir: labTexts.t(lang, `grp_${direction}`) })
        : "",
      offSaveAll: text("off_saveAll", { size: sizeOf(lang, entries) }),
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
    if (!this.busy) setText(byId("offApp"), this.toldAt("offApp") + statusText(lang, status));
    setHidden(byId("offSaveDir"), !direction);
    setHidden(byId("offPersist"), storage?.persisted ?? false);
    setHidden(byId("offClear"), status.state === "none");
    host.changed();
  }

  private toldAt(line: string): string {
    return this.told?.at === line && !this.busy ? `${this.text(this.told.key)} ` : "";
  }
}

function packAddress({ file }: LessonCatalogEntry): string {
  return `${labBasePath}packs/${file}`;
}

function askClear(on: boolean): void {
  setHidden(byId("offConfirm"), !on);
  byId(on ? "offConfirmNo" : "offClear").focus();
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
