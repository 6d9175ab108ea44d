import { html, nothing, type TemplateResult } from "lit-html";
import { guard } from "lit-html/directives/guard.js";
import { labText } from "../../i18n/labTexts.ts";
import { type IconDrawing, type IconName, makeIcon } from "../widgets/icons.ts";
import type { DesignBoard } from "./panel.ts";

/** A button over the drawing. */
export interface Tool {
  id: string;
  icon?: IconName | IconDrawing;
  /** What it is called; shown under the icon unless `short` is. */
  label: string;
  /** A value in place of the label, which is then read aloud only. */
  short?: string;
  /** Absent for a button that does something at once. */
  pressed?: boolean;
  disabled?: boolean;
  /** It changes what the drawing shows, not the design; such buttons may come and go. */
  display?: boolean;
  run(): void;
}

/** An icon inside a template; it is made anew only when it becomes another. */
export const iconPart = (icon: IconName | IconDrawing) => guard([icon], () => makeIcon(icon));

export function toolButton(tool: Tool): TemplateResult {
  const { id, icon, label, short, pressed, disabled = false, run } = tool;
  // the toolbar is watched for buttons without icons; these have theirs
  return html`<button id=${id} type="button" class="tool labelled" data-decorated="1"
    aria-label=${short === undefined ? nothing : `${label}: ${short}`}
    title=${short === undefined ? nothing : label}
    aria-pressed=${pressed ?? nothing} ?disabled=${disabled} @click=${run}
  >${icon ? iconPart(icon) : nothing}<span class="lbl">${short ?? label}</span></button>`;
}

/** A button whose icon says enough; its name is a tooltip. */
export function commandButton(tool: Tool & { icon: IconName | IconDrawing }): TemplateResult {
  const { id, icon, label, pressed, disabled = false, run } = tool;
  return html`<button id=${id} type="button" class="tool cmd" data-decorated="1"
    aria-label=${label} title=${label} aria-pressed=${pressed ?? nothing} ?disabled=${disabled}
    @click=${run}>${iconPart(icon)}</button>`;
}

export const toolGroup = (name: string, buttons: unknown) =>
  html`<div class="tool-group ${name}">${buttons}</div>`;

/** Zooming and showing the whole drawing. `idPrefix` keeps several editors on a page apart. */
export function viewTools(board: DesignBoard, lang: string, idPrefix = ""): TemplateResult {
  const command = (id: string, icon: IconName, key: string, run: () => void) =>
    commandButton({ id: idPrefix + id, icon, label: labText(lang, key), run });
  return toolGroup("view", [
    command("tZoomOut", "minus", "zoomOut", () => board.zoom(1.25)),
    command("tZoomIn", "plus", "zoomIn", () => board.zoom(0.8)),
    command("tFit", "fit", "fit", () => (board.overview ? board.overview() : board.fit())),
  ]);
}
