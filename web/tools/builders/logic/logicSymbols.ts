import { nothing, type SVGTemplateResult, svg } from "lit-html";
import { logicPartSize } from "../../../../core/src/builders/logic/geometry.ts";
import type { LogicPart, LogicPartType } from "../../../../core/src/lesson/builderTasks.ts";

const letterScale = 20;

/**
 * The marks on a part's body, around its centre in board units. `value` is the signal that the part
 * shows, NaN when it isn't known, and `word` what a gate is called.
 */
export function logicSymbol(
  type: LogicPartType,
  part: LogicPart,
  value: number,
  word: string,
): SVGTemplateResult {
  // letters of less than a pixel are set unevenly, so they are set large and drawn small
  const text = (x: number, y: number, shown: string, cls: string, size = 0.5) => svg`
    <text class=${cls} font-size=${size * letterScale}
      transform="translate(${x} ${y}) rotate(${-part.rot}) scale(${1 / letterScale})">${shown}</text>`;
  // a sign such as ⊕ is no higher than a small letter
  const gate = () => text(0, 0, word, "lsym", /\p{L}/u.test(word) ? 0.55 : 1.1);
  switch (type) {
    case "and":
    case "or":
    case "xor":
      return gate();
    case "not": {
      const edge = logicPartSize(type, part)[0] / 2;
      return svg`${gate()}
        <circle class="bubble" cx=${edge + 0.12} r=".12" />`;
    }
    case "dff":
      return svg`
        ${text(-0.62, -0.5, "D", "pin")}
        ${text(-0.55, 0.5, "C", "pin")}
        <polyline class="mark" points="-1,.32 -.82,.5 -1,.68" />
        ${text(0.65, -0.5, "Q", "pin")}
        ${text(0.65, 0.5, "Q", "pin")}
        <line class="mark" x1=".5" x2=".8" y1=".2" y2=".2" transform=${upright(part, 0.65, 0.5)} />
        ${text(0, 0, Number.isNaN(value) ? "?" : String(value), "cell", 0.6)}`;
    case "clock":
      return svg`<polyline class="mark"
        points="-.6,.25 -.3,.25 -.3,-.25 0,-.25 0,.25 .3,.25 .3,-.25 .6,-.25" />`;
    case "switch": {
      const on = Number.isNaN(value) ? part.initial === 1 : value === 1;
      return svg`<rect class="track" x="-.6" y="-.25" width="1.2" height=".5" rx=".25" />
        <circle class="knob" cx=${on ? 0.35 : -0.35} r=".22" />`;
    }
    case "sensor":
      return svg`<path class="mark"
          d="M-.5 .3A.6 .6 0 0 1 .5 .3M-.25 .3A.3 .3 0 0 1 .25 .3" />
        <circle class="knob" cy=".3" r=".13" />`;
    case "button":
      return svg`<circle class="knob" r=".42" />`;
    case "lamp":
      return svg`<circle class="bulb" r=".45" />`;
    case "siren":
      return svg`<polygon class="bulb" points="-.45,-.2 -.15,-.2 .3,-.5 .3,.5 -.15,.2 -.45,.2" />`;
  }
}

/** Keeps what is written on a turned part the right way up. */
const upright = ({ rot }: LogicPart, x: number, y: number) =>
  rot === 0 ? nothing : `rotate(${-rot} ${x} ${y})`;
