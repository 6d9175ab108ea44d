import { html, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import type { IconName } from "../../widgets/icons.ts";
import { iconPart } from "../toolbar.ts";

/**
 * A value on the steps from 0 to `last`, to be moved at once with the slider or one by one with the
 * buttons beside it; a missing step is the end of the way. `slide` follows the hand, and `drop` is
 * called when it lets go.
 */
export function sliderRow(row: {
  id: string;
  label: string;
  /** What the present step means. */
  value: string;
  step: number;
  last: number;
  less: (() => void) | undefined;
  more: (() => void) | undefined;
  slide(step: number): void;
  drop(): void;
}): TemplateResult {
  const { id, label, value, step, last, less, more, slide, drop } = row;
  const stepOf = (event: Event) => (event.currentTarget as HTMLInputElement).valueAsNumber;
  const shown = String(Math.min(Math.max(Math.round(step), 0), last));
  // a disabled button would lose the focus at the end of the way
  const button = (name: string, sign: string, icon: IconName, run: (() => void) | undefined) =>
    html`<button id="${id}_${name}" type="button" class="btn icon" aria-label="${label} ${sign}"
      aria-disabled=${!run} @click=${() => run?.()}>${iconPart(icon)}</button>`;
  return html`<div class="slider-row" role="group" aria-label=${label}>
    <span>${label}</span><output id=${id}>${value}</output>
    <div>
      ${button("less", "−", "minus", less)}
      <input id="${id}_slide" type="range" min="0" max=${last} step="1" aria-label=${label}
        aria-valuetext=${value} .value=${live(shown)}
        @input=${(event: Event) => slide(stepOf(event))} @change=${drop}>
      ${button("more", "+", "plus", more)}
    </div>
  </div>`;
}
