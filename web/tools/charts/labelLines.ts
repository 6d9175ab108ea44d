import { svgEl } from "../texts/svg.ts";

export interface LabelLine {
  text: string;
  cls: string;
  /** Font size in pixels. */
  px: number;
}

/** A box of a drawing, in the board's units. */
export interface LabelBox {
  x: number;
  y: number;
  w: number;
  h: number;
}

/**
 * Writes centred lines into a box. Lines are placed in the sequence given by `order` while there is
 * room; the others go under the box. `scale` is in pixels per board unit, and `kept` names what
 * must stay free inside the box.
 */
export function fitLabelLines(
  parent: SVGElement,
  box: LabelBox,
  lines: readonly LabelLine[],
  order: readonly number[],
  scale: number,
  kept: { right?: number; top?: number; bottom?: number } = {},
): SVGTextElement[] {
  const margin = 3 / scale;
  const top = kept.top ?? 0;
  const usableWidth = box.w - (kept.right ?? 0);
  const usableHeight = box.h - top - (kept.bottom ?? 0) - 2 * margin;
  const heights = lines.map(({ px }) => (px * 1.2) / scale);

  const texts = lines.map(({ text, cls, px }) => {
    const element = svgEl("text", {
      class: cls,
      x: box.x + usableWidth / 2,
      "text-anchor": "middle",
      "font-size": px / scale,
      "pointer-events": "none",
    });
    element.textContent = text;
    return element;
  });
  parent.append(...texts);

  const inside = new Set<number>();
  let filled = 0;
  for (const i of order) {
    const { text, px } = lines[i]!;
    // A drawing that isn't displayed can't measure its texts.
    const width = texts[i]!.getComputedTextLength() || (text.length * 0.56 * px) / scale;
    if (filled + heights[i]! > usableHeight + 1e-9 || width > usableWidth - 2 * margin) continue;
    inside.add(i);
    filled += heights[i]!;
  }

  let upper = box.y + top + margin + (usableHeight - filled) / 2;
  let lower = box.y + box.h + 2 / scale;
  texts.forEach((element, i) => {
    const start = inside.has(i) ? upper : lower;
    element.setAttribute("y", String(start + 0.8 * heights[i]!));
    if (inside.has(i)) upper += heights[i]!;
    else {
      lower += heights[i]!;
      element.setAttribute("x", String(box.x + box.w / 2));
    }
  });
  return texts;
}
