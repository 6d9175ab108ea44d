import { svg } from "lit-html";
import { type Box, boxAround } from "../boards/boxes.ts";
import { drawEach } from "../boards/drawEach.ts";
import { letterCount } from "../texts/svg.ts";

/** A text as a layout places it, in the board's units: centred on `x`, standing on `y`. */
export interface PlacedText {
  text: string;
  cls: string;
  x: number;
  y: number;
  size: number;
  /** It begins at `x`. */
  anchor?: "start";
}

/** What is written about a thing of the design, in one or several lines. */
export interface Label {
  /** The thing's id. */
  id: string;
  lines: readonly PlacedText[];
}

/** The average width of a letter, as a share of the letters' size. */
const letterWidth = 0.6;
/** Names are bold and have more wide letters, above all in Cyrillic. */
const nameLetterWidth = 0.68;

/** About how wide a text is, without a page to measure it. */
export const textWidth = (text: string, size: number, isName = false): number =>
  (isName ? nameLetterWidth : letterWidth) * size * letterCount(text);

/** About where a text's letters are. */
export function boxOfText({ text, x, y, size, anchor }: PlacedText): Box {
  const half = textWidth(text, size) / 2;
  return boxAround([anchor ? x + half : x, y - 0.35 * size], half, 0.5 * size);
}

export const drawText = ({ text, cls, x, y, size, anchor }: PlacedText) =>
  svg`<text class=${cls} x=${x} y=${y} text-anchor=${anchor ?? "middle"} font-size=${size}>${text}</text>`;

export const drawLabels = (labels: readonly Label[]) =>
  drawEach(labels, ({ lines }) => lines.map(drawText));
