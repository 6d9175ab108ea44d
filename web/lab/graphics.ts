import { labText } from "../i18n/labTexts.ts";
import { byId, setText } from "../page/dom.ts";
import { isSoftwareRenderer } from "../tools/stage/graphicsChip.ts";
import type { GraphicsSetting, LabApp } from "./app.ts";

/** What is known of the device before anything was drawn on it. */
export interface DeviceFacts {
  /** GB, where the browser tells. */
  deviceMemory?: number;
  cores: number;
  isAndroid: boolean;
  /** The 3D renderer's name, once there is one. */
  gpu?: string;
  /** Physical pixels. */
  screenPixels: number;
}

export interface GraphicsDecision {
  low: boolean;
  /** For logs. */
  reason: string;
  /** The last part of the text key that tells it to the user. */
  why: string;
  value?: string | number;
}

const storageKey = "vornalis.graphics";

export function decideLowGraphics(setting: GraphicsSetting, facts: DeviceFacts): GraphicsDecision {
  const { gpu, deviceMemory: memory, cores } = facts;
  if (setting !== "auto")
    return { low: setting === "low", reason: "chosen by the user", why: "user" };
  if (gpu && isSoftwareRenderer(gpu)) {
    return { low: true, reason: `software renderer (${gpu})`, why: "software", value: gpu };
  }
  if (memory !== undefined && memory <= 4) {
    return { low: true, reason: `device memory ${memory} GB`, why: "memory", value: memory };
  }
  if (cores > 0 && cores <= 4) {
    return { low: true, reason: `${cores} CPU cores`, why: "cores", value: cores };
  }
  if (facts.isAndroid && facts.screenPixels > 3_000_000) {
    return { low: true, reason: "large screen on Android", why: "androidScreen" };
  }
  return { low: false, reason: "device looks capable", why: "capable" };
}

export function asGraphicsSetting(value: string | null): GraphicsSetting {
  return value === "low" || value === "normal" ? value : "auto";
}

export function storedGraphicsSetting(): GraphicsSetting {
  try {
    return asGraphicsSetting(localStorage.getItem(storageKey));
  } catch {
    return "auto";
  }
}

export function storeGraphicsSetting(setting: GraphicsSetting): void {
  try {
    localStorage.setItem(storageKey, setting);
  } catch {
    // the setting then lasts for this visit
  }
}

/** Decides for the page's setting and remembers why. */
export function decideGraphics(app: LabApp, gpu?: string): GraphicsDecision {
  const memory = (navigator as { deviceMemory?: number }).deviceMemory;
  const decision = decideLowGraphics(app.gfxSetting, {
    ...(memory === undefined ? {} : { deviceMemory: memory }),
    ...(gpu === undefined ? {} : { gpu }),
    cores: navigator.hardwareConcurrency,
    isAndroid: /android/i.test(navigator.userAgent),
    screenPixels: screen.width * screen.height * (devicePixelRatio || 1) ** 2,
  });
  app.gfxReason = decision.reason;
  app.gfxWhy = decision;
  return decision;
}

/** The learner's choice in the settings. */
export function setGraphics(app: LabApp, setting: GraphicsSetting): void {
  app.gfxSetting = setting;
  storeGraphicsSetting(setting);
  app.applyGraphics(app.decideGraphics(app.view?.rendererName()).low);
  app.governor.reset();
}

/** Switches everything that draws. */
export function applyGraphics(app: LabApp, low: boolean): void {
  app.low = low;
  app.view?.setLow(low);
  document.body.classList.toggle("lowgfx", low);
  if (app.building) app.editor?.refresh3d();
  else app.redrawDesign();
  app.refreshGfxNote();
}

export function refreshGfxNote(app: LabApp): void {
  const setting = byId<HTMLSelectElement>("gfx");
  if (setting.value !== app.gfxSetting) setting.value = app.gfxSetting;
  const { why, value = "" } = app.gfxWhy;
  const mode = labText(app.lang, app.low ? "modeLow" : "modeNormal");
  const reason = labText(app.lang, `gfxWhy_${why}`, { value });
  setText(byId("gfxNote"), labText(app.lang, "gfxNote", { mode, why: reason }));
}
