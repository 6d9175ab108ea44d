import { html, render } from "lit-html";
import { type LabKey, labText } from "../../i18n/labTexts.ts";
import { formatPlainNumber } from "../../i18n/numbers.ts";
import { styles } from "../widgets/styles.ts";
import { colourRamp, cssColour } from "./colourRamp.ts";

export interface ScaleFormat {
  unit(lang: string): string;
  /** The text that says what the colours mean, with the scale's ends as {lo} and {hi}. */
  key: LabKey;
  fmt(value: number, lang: string): string;
}

/** The ramp's colours at even distances from 0 to 1. */
export const scaleStops = colourRamp.map((colour, i) => ({
  offset: i / (colourRamp.length - 1),
  color: cssColour(colour),
}));

const steps = [1, 2, 5, 10, 20, 50, 100, 200, 500];

/** At most six round values on a scale, with its ends where they stand clear of those. */
export function scaleTicks(low: number, high: number): number[] {
  if (!(high > low)) return [low];
  const step = steps.find(candidate => (high - low) / candidate <= 5) ?? 1000;
  const first = Math.ceil((low - 1e-9) / step);
  const last = Math.floor((high + 1e-9) / step);
  // adding 0 turns a negative zero into a plain one
  const ticks = Array.from({ length: last - first + 1 }, (_, i) => (first + i) * step + 0);
  const clear = (end: number) => ticks.every(tick => Math.abs(tick - end) >= 0.4 * step);
  return [...(clear(low) ? [low] : []), ...ticks, ...(clear(high) ? [high] : [])];
}

/**
 * Shows what the colours of the 3D view stand for. Without a scale or its format the legend is
 * hidden.
 */
export function renderScaleLegend(
  element: HTMLElement,
  scale: readonly [low: number, high: number] | null | undefined,
  lang: string,
  format: ScaleFormat | undefined,
): void {
  const shown = scale && format;
  if (element.hidden !== !shown) element.hidden = !shown;
  if (!scale || !format) return;
  const { unit, key, fmt } = format;
  const [low, high] = scale;
  const label = labText(lang, key, { lo: fmt(low, lang), hi: fmt(high, lang) });
  if (element.ariaLabel !== label) {
    element.role = "img";
    element.ariaLabel = label;
  }
  const colours = scaleStops.map(({ offset, color }) => `${color} ${100 * offset}%`);
  render(
    html`<span class="scale-unit">${unit(lang)}</span>
      <div class="scale-bar" ${styles({ background: `linear-gradient(to top, ${colours.join(", ")})` })}>
        ${scaleTicks(low, high).map(
          tick => html`<span class="scale-tick"
            ${styles({ bottom: `${((tick - low) / (high - low)) * 100}%` })}>${formatPlainNumber(tick)}</span>`,
        )}
      </div>`,
    element,
  );
}
