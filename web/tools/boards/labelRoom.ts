import { type Box, boxAround, boxOfAll, overlap, type Point } from "./boxes.ts";

/**
 * Finds room for the texts of a drawing, one after the other: none covers another, and they keep clear
 * of things. All that is taken is known here.
 */
export class LabelRoom {
  private readonly placed: Box[];

  /** `texts` are the boxes of texts that are already placed. */
  constructor(
    private readonly frame: Box,
    private readonly things: readonly Box[],
    texts: readonly Box[] = [],
  ) {
    this.placed = [...texts];
  }

  /**
   * Places a text at the best of the given spots and returns that spot. Returns undefined when every spot
   * is taken by other texts or cut off, or when things cover more than the share `hidden` of the best.
   */
  find(
    spots: readonly Point[],
    width: number,
    height: number,
    hidden = Number.POSITIVE_INFINITY,
  ): Point | undefined {
    const boxes = spots.map(spot => boxAround(spot, width / 2, height / 2));
    const things = near(boxes, this.things);
    const texts = near(boxes, this.placed);
    const area = width * height;
    // the letters of two texts are still apart where their boxes touch
    const touching = Math.min(hidden, 0.05) * area;
    const free = boxes.filter(
      box =>
        overlap(box, this.frame) >= area - touching &&
        texts.every(other => overlap(box, other) <= touching),
    );
    const box = free[chooseLabelBox(free, [...texts, ...texts, ...things], this.frame)];
    if (!box) return undefined;
    const covered = things.reduce((sum, thing) => sum + overlap(box, thing), 0);
    if (covered > hidden * area) return undefined;
    this.placed.push(box);
    return spots[boxes.indexOf(box)];
  }
}

/** Those of the others that any of the boxes may touch: there may be thousands. */
export function near(boxes: readonly Box[], others: readonly Box[]): Box[] {
  const around = boxOfAll(boxes);
  return others.filter(other => overlap(around, other) > 0);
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
