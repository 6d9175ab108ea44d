import { html, nothing, svg } from "lit-html";
import type { CircuitComponent } from "../../../../core/src/documents/circuit.ts";
import type { CircuitPartType } from "../../../../core/src/lesson/builderTasks.ts";

/** The thing that a symbol stands for; some resistors are drawn as a lamp or a meter. */
export interface SymbolKind {
  type: CircuitComponent["type"];
  look: "lamp" | "meter" | "plain";
}

/** How a symbol is drawn: around the origin, in board units, along the x axis. */
export interface SymbolState {
  /** Half the length of the symbol's body. */
  half: number;
  /** Whether the second port is at the right end, not at the left one. */
  forward: boolean;
  upright: boolean;
  closed: boolean;
  /** From 0 to 1. */
  glow: number;
}

const bulb = 0.7; // radius of a lamp or meter
const thickness = 0.6; // of a resistor

export function circuitSymbol(part: SymbolKind, state: SymbolState) {
  const { half, glow } = state;
  const leads = (gap: number) => svg`
    <line class="s-wire" x1=${-half} x2=${-gap} />
    <line class="s-wire" x1=${gap} x2=${half} />`;
  // letters and arrows stay upright in a symbol that was turned by a quarter
  const stand = state.upright ? "rotate(-90)" : nothing;

  if (part.type === "voltage-source") return battery(state, leads);
  if (part.type === "switch") return lever(state);
  if (part.look === "lamp") {
    const arm = bulb * Math.SQRT1_2;
    return svg`${leads(bulb)}
      <circle class="s-body" r=${bulb} />
      ${glow > 0 ? svg`<circle class="s-glow answer" r=${bulb} fill-opacity=${(0.25 + 0.75 * glow).toFixed(2)} />` : nothing}
      <path class="s-line" d="M${-arm} ${-arm}L${arm} ${arm}M${-arm} ${arm}L${arm} ${-arm}" />`;
  }
  if (part.look === "meter") {
    return svg`${leads(bulb)}
      <circle class="s-body" r=${bulb} />
      <path class="s-line" transform=${stand} d="M-.38 .38L.34-.34M.06-.34h.28v.28" />`;
  }
  return svg`<rect class="s-body" x=${-half} y=${-thickness / 2} width=${2 * half} height=${thickness} />`;
}

/** The long plate is the positive one. */
function battery({ forward }: SymbolState, leads: (gap: number) => unknown) {
  const plus = forward ? -0.2 : 0.2;
  const sign = forward ? -0.62 : 0.62;
  const mark = -0.62; // above the lead or to its right
  return svg`${leads(0.2)}
    <line class="s-plate" x1=${plus} x2=${plus} y1="-.8" y2=".8" />
    <line class="s-plate thick" x1=${-plus} x2=${-plus} y1="-.4" y2=".4" />
    <path class="s-sign" d="M${sign - 0.13} ${mark}h.26M${sign} ${mark - 0.13}v.26" />`;
}

/** An open lever points away from its contact. */
function lever({ half, closed }: SymbolState) {
  const [x, y] = closed ? [half, 0] : [half - 0.3, -0.8];
  return svg`
    <line class="s-wire" x1=${-half} x2=${x} y2=${y} />
    <circle class="s-contact" cx=${-half} r=".12" />
    <circle class="s-contact" cx=${half} r=".12" />`;
}

const half = 0.6; // of a body between its leads

/** A part of the builder with its leads: two units long, the first port at the left. */
export function partSymbol(type: CircuitPartType, closed: boolean) {
  const body = type === "voltage-source" ? 1 : half;
  const state = { half: body, forward: true, upright: false, closed, glow: 0 };
  return svg`
    ${body < 1 ? svg`<path class="s-wire" d="M-1 0H${-body}M${body} 0H1" />` : nothing}
    ${circuitSymbol({ type, look: "plain" }, state)}`;
}

/** A part as a picture on a button. */
export const paletteSymbol = (type: CircuitPartType) =>
  html`<svg class="pal-symbol" viewBox="-1.2 -0.95 2.4 1.85" aria-hidden="true">${partSymbol(type, false)}</svg>`;
