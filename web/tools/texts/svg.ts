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

/** The area that two boxes share. */
export function overlap(a: Box, b: Box): number {
  const width = Math.min(a.x1, b.x1) - Math.max(a.x0, b.x0);
  const height = Math.min(a.y1, b.y1) - Math.max(a.y0, b.y0);
  return Math.max(0, width) * Math.max(0, height);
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
    const covered = placed.reduce((sum, other) => sum + overlap(box, other), 0);
    // What leaves the frame can't be read at all; the last term only breaks ties.
    const cost = covered + 10 * (area - overlap(box, frame)) + i * 1e-6 * area;
    if (cost < lowest) {
      lowest = cost;
      best = i;
    }
  });
  return best;
}
