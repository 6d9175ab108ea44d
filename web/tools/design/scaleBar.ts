import { nothing, type SVGTemplateResult, svg } from "lit-html";
import { labText } from "../../i18n/labTexts.ts";
import { formatPlainNumber } from "../../i18n/numbers.ts";
import { type Box, overlap } from "../boards/boxes.ts";
import { chooseLabelBox } from "../boards/labelRoom.ts";
import { letterCount } from "../texts/svg.ts";
import { type ScaleFormat, scaleStops, scaleTicks } from "./scaleLegend.ts";

interface ScaleBarSpec {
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
  pixel: number;
}

/** The scale of a drawing's colours, with its place on the board. */
export interface ScaleBar extends Pick<ScaleBarSpec, "scale" | "format" | "lang" | "pixel"> {
  box: Box;
  /** The length of its colours in pixels where it stands upright, or else undefined. */
  upright: number | undefined;
}

const textSize = 11.5; // px
const edge = 6; // px between the bar and the edges of the view
const upright = { bars: [140, 84], top: 28, bottom: 10 }; // px

const widthOf = (text: string) => 0.64 * textSize * letterCount(text);

const endsOf = ({ scale, format, lang }: Pick<ScaleBar, "scale" | "format" | "lang">) =>
  [format.fmt(scale[0], lang), format.fmt(scale[1], lang)] as const;

/** The room before the colours of a flat bar. */
const before = (end: string) => widthOf(end) + 12;

/**
 * Finds room for the scale in a corner: upright with several values where that covers nothing, else
 * flat with its two ends where it covers the least.
 */
export function placeScaleBar(spec: ScaleBarSpec): ScaleBar {
  const { scale, format, lang, areas, things, pixel } = spec;
  const [frame] = areas;
  const ticks = scaleTicks(...scale).map(value => widthOf(formatPlainNumber(value)));
  const longest = Math.max(...ticks, widthOf(format.unit(lang)) - 18);

  const corner = (width: number, height: number): Box => {
    const [w, h, gap] = [width * pixel, height * pixel, edge * pixel];
    const boxes = areas.flatMap(({ x0, y0, x1, y1 }) =>
      [y0 + gap, y1 - gap - h].flatMap(y =>
        [x1 - gap - w, x0 + gap].map(x => ({ x0: x, y0: y, x1: x + w, y1: y + h })),
      ),
    );
    return boxes[chooseLabelBox(boxes, things, frame)]!;
  };

  const place = { scale, format, lang, pixel };
  for (const bar of upright.bars) {
    const box = corner(longest + 26, upright.top + bar + upright.bottom);
    const isFree = things.every(thing => overlap(box, thing) === 0);
    if (isFree && box.y0 > frame.y0 && box.y1 < frame.y1) return { ...place, box, upright: bar };
  }
  const [low, high] = endsOf(spec);
  return { ...place, box: corner(before(low) + 64 + before(high), 22), upright: undefined };
}

/** Draws the scale; `id` is its id on the page. */
export function drawScaleBar(id: string, bar: ScaleBar): SVGTemplateResult {
  const { box, scale, format, lang, pixel, upright: length } = bar;
  const [low, high] = scale;
  const ends = endsOf(bar);
  const [width, height] = [(box.x1 - box.x0) / pixel, (box.y1 - box.y0) / pixel];
  const write = (text: string, x: number, y: number, anchor = "start") =>
    svg`<text x=${x} y=${y} text-anchor=${anchor} font-size=${textSize}>${text}</text>`;
  const ticks = (length: number) =>
    scaleTicks(low, high).map((value, _, all) => {
      const up = (value - low) / (high - low || 1);
      // an end may stand too close to the round value beside it
      const isEnd = value === low || value === high;
      const crowded = all.some(
        other =>
          other !== value && (Math.abs(other - value) * length) / (high - low) < 1.2 * textSize,
      );
      if (isEnd && crowded) return nothing;
      const y = upright.top + length * (1 - up) + 0.35 * textSize;
      return write(formatPlainNumber(value), 20, y);
    });

  const label = labText(lang, format.key, { lo: ends[0], hi: ends[1] });
  const start = before(ends[0]);
  return svg`<g id=${id} class="scale-bar-drawn answer" role="img" aria-label=${label}
      transform="translate(${box.x0} ${box.y0}) scale(${pixel})">
    <linearGradient id="${id}Fill" x1="0" x2=${length ? 0 : 1} y1=${length ? 1 : 0} y2="0">${scaleStops.map(
      ({ offset, color }) => svg`<stop offset=${offset} stop-color=${color} />`,
    )}</linearGradient>
    <rect class="ground" width=${width} height=${height} rx="8" />
    ${
      length
        ? svg`${write(format.unit(lang), 6, 17)}
          <rect x="6" y=${upright.top} width="10" height=${length} fill="url(#${id}Fill)" />
          ${ticks(length)}`
        : svg`${write(ends[0], start - 6, 15, "end")}
          <rect x=${start} y="6" width="64" height="10" rx="2" fill="url(#${id}Fill)" />
          ${write(ends[1], start + 70, 15)}`
    }
  </g>`;
}
