import { nothing, type SVGTemplateResult, svg } from "lit-html";
import { labText } from "../../i18n/labTexts.ts";
import { formatPlainNumber } from "../../i18n/numbers.ts";
import { type Box, overlap } from "../boards/boxes.ts";
import { chooseLabelBox } from "../boards/labelRoom.ts";
import { type ScaleFormat, scaleStops, scaleTicks } from "./scaleLegend.ts";

interface ScaleBarSpec {
  /** The id on the page. */
  id: string;
  scale: readonly [low: number, high: number];
  format: ScaleFormat;
  lang: string;
  /**
   * The parts of the drawing in whose corners the bar may stand; the first is all that is visible.
   */
  areas: readonly [Box, ...Box[]];
  /** The things that the bar must not cover. */
  things: readonly Box[];
  /** The size of a pixel in the drawing's units. */
  px: number;
}

const textSize = 11.5; // px
const edge = 6; // px between the bar and the edges of the view
const upright = { bars: [140, 84], top: 28, bottom: 10 }; // px

const widthOf = (text: string) => 0.64 * textSize * text.length;

/**
 * Draws the scale of a drawing's colours in a corner: upright with several values where that covers
 * nothing, else flat with its two ends where it covers the least.
 */
export function drawScaleBar(spec: ScaleBarSpec): { box: Box; drawing: SVGTemplateResult } {
  const { id, scale, format, lang, areas, things, px } = spec;
  const [frame] = areas;
  const [low, high] = scale;
  const ends = [format.fmt(low, lang), format.fmt(high, lang)] as const;
  const ticks = scaleTicks(low, high).map(value => ({ value, text: formatPlainNumber(value) }));
  const unit = format.unit(lang);
  const longest = Math.max(...ticks.map(({ text }) => widthOf(text)), widthOf(unit) - 18);

  const corner = (width: number, height: number): Box => {
    const [w, h, gap] = [width * px, height * px, edge * px];
    const boxes = areas.flatMap(({ x0, y0, x1, y1 }) =>
      [y0 + gap, y1 - gap - h].flatMap(y =>
        [x1 - gap - w, x0 + gap].map(x => ({ x0: x, y0: y, x1: x + w, y1: y + h })),
      ),
    );
    return boxes[chooseLabelBox(boxes, things, frame)]!;
  };

  const before = widthOf(ends[0]) + 12;
  const standing = upright.bars
    .map(bar => ({ bar, box: corner(longest + 26, upright.top + bar + upright.bottom) }))
    .find(
      ({ box }) =>
        box.y0 > frame.y0 && box.y1 < frame.y1 && things.every(thing => overlap(box, thing) === 0),
    );
  const box = standing?.box ?? corner(before + 64 + widthOf(ends[1]) + 12, 22);
  const [width, height] = [(box.x1 - box.x0) / px, (box.y1 - box.y0) / px];
  const write = (text: string, x: number, y: number, anchor = "start") =>
    svg`<text x=${x} y=${y} text-anchor=${anchor} font-size=${textSize}>${text}</text>`;

  const label = labText(lang, format.key, { lo: ends[0], hi: ends[1] });
  const drawing = svg`<g id=${id} class="scale-bar-drawn answer" role="img" aria-label=${label}
      transform="translate(${box.x0} ${box.y0}) scale(${px})">
    <linearGradient id="${id}Fill" x1="0" x2=${standing ? 0 : 1} y1=${standing ? 1 : 0} y2="0">${scaleStops.map(
      ({ offset, color }) => svg`<stop offset=${offset} stop-color=${color} />`,
    )}</linearGradient>
    <rect class="ground" width=${width} height=${height} rx="8" />
    ${
      standing
        ? svg`${write(unit, 6, 17)}
          <rect x="6" y=${upright.top} width="10" height=${standing.bar} fill="url(#${id}Fill)" />
          ${ticks.map(({ value, text }) => {
            const up = (value - low) / (high - low || 1);
            // an end may stand too close to the round value beside it
            const isEnd = value === low || value === high;
            const crowded = ticks.some(
              other =>
                other.value !== value &&
                (Math.abs(other.value - value) * standing.bar) / (high - low) < 1.2 * textSize,
            );
            if (isEnd && crowded) return nothing;
            return write(text, 20, upright.top + standing.bar * (1 - up) + 0.35 * textSize);
          })}`
        : svg`${write(ends[0], before - 6, 15, "end")}
          <rect x=${before} y="6" width="64" height="10" rx="2" fill="url(#${id}Fill)" />
          ${write(ends[1], before + 70, 15)}`
    }
  </g>`;
  return { box, drawing };
}
