export type SvgAttributes = Readonly<Record<string, string | number>>;

/** Creates an SVG element, at the end of the parent when one is given. */
export function svgEl<K extends keyof SVGElementTagNameMap>(
  tag: K,
  attributes: SvgAttributes = {},
  parent?: Element,
): SVGElementTagNameMap[K] {
  const element = document.createElementNS("http://www.w3.org/2000/svg", tag);
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value));
  parent?.append(element);
  return element;
}

export interface Box {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

/** The box that reaches so far to each side of a point, and so far up and down. */
export const boxAround = (
  [x, y]: readonly [x: number, y: number],
  across: number,
  upright: number,
): Box => ({ x0: x - across, y0: y - upright, x1: x + across, y1: y + upright });

/** The area that two boxes share. */
export function overlap(a: Box, b: Box): number {
  const width = Math.min(a.x1, b.x1) - Math.max(a.x0, b.x0);
  if (width <= 0) return 0;
  const height = Math.min(a.y1, b.y1) - Math.max(a.y0, b.y0);
  return height <= 0 ? 0 : width * height;
}

/** The index of the candidate place where a label covers the least and stays inside the frame. */
export function chooseLabelBox(
  candidates: readonly Box[],
  placed: readonly Box[],
  frame: Box,
): number {
  let best = 0;
  let lowest = Number.POSITIVE_INFINITY;
  candidates.forEach((box, i) => {
    const area = (box.x1 - box.x0) * (box.y1 - box.y0);
    // text outside the frame can't be read at all; the last term only breaks ties
    let cost = 10 * (area - overlap(box, frame)) + i * 1e-6 * area;
    for (const other of placed) {
      if (cost >= lowest) return;
      cost += overlap(box, other);
    }
    if (cost < lowest) {
      lowest = cost;
      best = i;
    }
  });
  return best;
}

/** A text of so many letters at the most; what has no room ends in dots. */
export function cutText(text: string, letters: number): string {
  return text.length > letters ? `${text.slice(0, Math.max(letters - 1, 1)).trimEnd()}…` : text;
}

/**
 * Breaks a text at its blanks into lines of so many letters; a longer word keeps its line to itself.
 * With no more than `most` lines, the last one ends in dots where something is left out.
 */
export function wrapText(text: string, letters: number, most = Number.POSITIVE_INFINITY): string[] {
  const lines: string[] = [];
  for (const word of text.split(" ")) {
    const last = lines.at(-1);
    if (last !== undefined && last.length + 1 + word.length <= letters) {
      lines[lines.length - 1] = `${last} ${word}`;
    } else {
      lines.push(word);
    }
  }
  if (lines.length <= most) return lines;
  return [...lines.slice(0, most - 1), cutText(lines.slice(most - 1).join(" "), letters)];
}
