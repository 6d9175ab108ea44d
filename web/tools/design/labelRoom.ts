import { type Box, boxAround, chooseLabelBox, overlap } from "../texts/svg.ts";

type Point = readonly [x: number, y: number];

/** Finds room for the texts of a drawing: none covers another, and they keep clear of things. */
export class LabelRoom {
  private readonly placed: Box[] = [];

  constructor(
    private readonly frame: Box,
    private readonly things: readonly Box[],
  ) {}

  /**
   * The middle of the best of some spots for a text; none when other texts are there, or when things
   * cover more than the share `hidden` of it.
   */
  find(
    spots: readonly Point[],
    width: number,
    height: number,
    hidden = Number.POSITIVE_INFINITY,
  ): Point | undefined {
    const boxes = spots.map(spot => boxAround(spot, width / 2, height / 2));
    // of thousands of things, few are near
    const around: Box = {
      x0: Math.min(...boxes.map(({ x0 }) => x0)),
      y0: Math.min(...boxes.map(({ y0 }) => y0)),
      x1: Math.max(...boxes.map(({ x1 }) => x1)),
      y1: Math.max(...boxes.map(({ y1 }) => y1)),
    };
    const things = this.things.filter(
      ({ x0, y0, x1, y1 }) => x0 < around.x1 && x1 > around.x0 && y0 < around.y1 && y1 > around.y0,
    );
    const best = chooseLabelBox(boxes, [...this.placed, ...this.placed, ...things], this.frame);
    const box = boxes[best];
    if (!box) return undefined;
    const area = width * height;
    if (this.placed.some(other => overlap(box, other) > 0.1 * area)) return undefined;
    const covered = things.reduce((sum, thing) => sum + overlap(box, thing), 0);
    if (covered > hidden * area) return undefined;
    this.placed.push(box);
    return spots[best];
  }
}
