import type { CircuitPart, CircuitPartType } from "../../../../core/src/lesson/builderTasks.ts";
import { type Box, boxOfAll, gapBetween, overlap, type Point } from "../../boards/boxes.ts";
import { letterCount } from "../../texts/svg.ts";

/** How far a symbol reaches on either side of its middle line, in board units. */
export const extents: Readonly<Record<CircuitPartType, { top: number; bottom: number }>> = {
  "voltage-source": { top: 0.95, bottom: 0.95 },
  resistor: { top: 0.5, bottom: 0.5 },
  switch: { top: 0.95, bottom: 0.4 },
};

/** The words at a part: its name, and its results with the most important first. */
export interface PartWords {
  part: CircuitPart;
  name: string;
  value: string;
  results: readonly string[];
}

/** Lines under one another. */
export interface PlacedText {
  lines: readonly string[];
  x: number;
  /** The first line's foot. */
  y: number;
  anchor: "start" | "middle" | "end";
  /** The room that the text takes. */
  box: Box;
}

export interface PlacedWords {
  name: PlacedText;
  /** None where there is no room; the table of results has them all. */
  results: PlacedText | undefined;
}

/** `worse` says how much else would have to be covered for this spot to be taken. */
type Spot = PlacedText & { worse: number };

type Line = readonly [Point, Point];

const letterWidth = 0.64; // of a bold letter's size
const lineHeight = 1.25;
const beyondEnds = 1.3; // board units from a part's middle to what stands beyond its terminals

/**
 * Finds room for the words at all parts. Usually a name stands over its part and the results under
 * it, or both beside a part that stands upright; they give way to wires, symbols and other words,
 * and what there is no room for is said more briefly.
 */
export function placeWords(
  all: readonly PartWords[],
  wires: readonly Line[],
  size: number,
  sheet: Box,
): Map<string, PlacedWords> {
  const symbols = all.map(({ part }) => ({ of: part.id, box: bodyOf(part) }));
  const texts: { of: string; box: Box }[] = [];
  const find = (part: CircuitPart, spots: readonly Spot[], needed: boolean): Spot | undefined => {
    // words of two parts right under each other would be read as one text
    const words = texts.map(({ of, box }) => (of === part.id ? box : grown(box, 0.35 * size)));
    const others = symbols.filter(({ of }) => of !== part.id).map(({ box }) => box);
    const own = symbols.find(({ of }) => of === part.id)!.box;
    const spot = bestOf(spots, { words, own, others, wires, sheet });
    const hidden = spot && words.some(text => overlap(text, spot.box) > 0.05 * areaOf(spot.box));
    if (!spot || (hidden && !needed)) return undefined;
    texts.push({ of: part.id, box: spot.box });
    return spot;
  };
  const names = all.map(({ part, name, value }) => {
    const whole = [[`${name} ${value}`], [name, value]];
    const spots = whole.flatMap((lines, i) => spotsFor(part, lines, size, 0, 0.15 * i));
    return find(part, [...spots, ...spotsFor(part, [name], size, 0, 0.4)], true)!;
  });
  const placed = all.map(({ part, results }, i): [string, PlacedWords] => {
    const spots = results.flatMap((_, left) =>
      spotsFor(part, results.slice(0, results.length - left), size, 1, 0.15 * left),
    );
    return [part.id, { name: names[i]!, results: find(part, spots, false) }];
  });
  return new Map(placed);
}

/** Each line with the height at which it stands. */
export const linesOf = ({ lines, y }: PlacedText, size: number) =>
  lines.map((line, i) => [line, y + i * lineHeight * size] as const);

interface Around {
  words: readonly Box[];
  own: Box;
  others: readonly Box[];
  wires: readonly Line[];
  sheet: Box;
}

/** The spot that covers the least for its size and is read as its own part's. */
function bestOf(spots: readonly Spot[], around: Around): Spot | undefined {
  const { own, sheet } = around;
  // only what is near is compared, since a board may have hundreds of wires
  const reach = boxOfAll(spots.map(({ box }) => box));
  const words = around.words.filter(box => overlap(box, reach) > 0);
  const others = around.others.filter(box => gapBetween(box, reach) < 1);
  const wires = around.wires.filter(wire => lengthInside(wire, reach) > 0);
  let best: Spot | undefined;
  let least = Number.POSITIVE_INFINITY;
  for (const spot of spots) {
    if (spot.worse >= least) continue;
    const { box } = spot;
    const area = areaOf(box);
    // words over words or beyond the edge can't be read, over a line they can
    const outside = 1 - overlap(sheet, box) / area;
    let cost = spot.worse + 4 * outside + (2 * overlap(own, box)) / area;
    if (outside > 1e-6) cost += 0.4;
    for (const other of words) cost += (4 * overlap(other, box)) / area;
    for (const other of others) {
      cost += (2 * overlap(other, box)) / area;
      if (gapBetween(other, box) < gapBetween(own, box)) cost += 1;
    }
    for (const wire of wires) {
      if (cost >= least) break;
      const length = lengthInside(wire, box);
      if (length > 0) cost += 0.4 + length / (box.x1 - box.x0);
    }
    if (cost < least) [best, least] = [spot, cost];
  }
  return best;
}

/**
 * Over and under a part that lies or beyond its ends, right and left of one that stands upright. On
 * one side there are two rows: the name has the first, the results the second.
 */
function spotsFor(
  part: CircuitPart,
  lines: readonly string[],
  size: number,
  row: 0 | 1,
  worse: number,
): Spot[] {
  const { x, y, rot } = part;
  const [near, far] = sidesOf(part);
  const letters = Math.max(...lines.map(letterCount));
  const width = letters * letterWidth * size;
  const height = ((lines.length - 1) * lineHeight + 1) * size;
  const gap = 0.3 * size; // between words side by side
  const spot = (left: number, upper: number, anchor: PlacedText["anchor"], more: number): Spot => ({
    lines,
    anchor,
    y: upper + 0.85 * size,
    worse: worse + more,
    x: left + (anchor === "start" ? 0 : anchor === "end" ? width : width / 2),
    box: { x0: left - gap, y0: upper, x1: left + width + gap, y1: upper + height },
  });
  const beside = (right: number, left: number, upper: number, more: number) => [
    spot(x + right, upper, "start", more),
    spot(x - left - width, upper, "end", more + 0.1),
  ];
  const upper = y + size * (row * lineHeight - 0.5);
  if (rot % 180 !== 0) return beside(near + 0.15, far + 0.15, upper, 0);
  const [over, under] = [y - near - 0.1 - height, y + far + 0.1];
  const line = lineHeight * size; // both may stand on one side
  const heights = row === 0 ? [over, under] : [under, over, under + line, over - line];
  // a wire that leaves the part at a slant passes by one of its corners
  const asides = heights.flatMap((upper, i) =>
    [0, 0.35, -0.35, 0.7, -0.7].map(aside =>
      spot(x + aside - width / 2, upper, "middle", 0.1 * i + 0.06 * Math.abs(aside)),
    ),
  );
  // between two wires that go up or down there may be no room
  return [...asides, ...beside(beyondEnds, beyondEnds, upper, 0.12)];
}

/**
 * How far a part reaches above and below its middle, or right and left of it when it stands
 * upright.
 */
function sidesOf({ type, rot }: CircuitPart): [near: number, far: number] {
  const { top, bottom } = extents[type];
  return rot === 180 || rot === 270 ? [bottom, top] : [top, bottom];
}

function bodyOf(part: CircuitPart): Box {
  const { x, y, rot } = part;
  const [near, far] = sidesOf(part);
  return rot % 180 === 0
    ? { x0: x - 0.7, x1: x + 0.7, y0: y - near, y1: y + far }
    : { x0: x - far, x1: x + near, y0: y - 0.7, y1: y + 0.7 };
}

/** How much of a straight line lies inside a box. */
function lengthInside([[ax, ay], [bx, by]]: Line, { x0, y0, x1, y1 }: Box): number {
  if (Math.max(ax, bx) <= x0 || Math.min(ax, bx) >= x1) return 0;
  if (Math.max(ay, by) <= y0 || Math.min(ay, by) >= y1) return 0;
  const [dx, dy] = [bx - ax, by - ay];
  // the shares of the line at which it enters and leaves, across and upright
  const [left, right] = dx === 0 ? [0, 1] : [(x0 - ax) / dx, (x1 - ax) / dx];
  const [top, bottom] = dy === 0 ? [0, 1] : [(y0 - ay) / dy, (y1 - ay) / dy];
  const enters = Math.max(0, Math.min(left, right), Math.min(top, bottom));
  const leaves = Math.min(1, Math.max(left, right), Math.max(top, bottom));
  return Math.max(0, leaves - enters) * Math.hypot(dx, dy);
}

const grown = ({ x0, y0, x1, y1 }: Box, by: number): Box => ({
  x0,
  y0: y0 - by,
  x1,
  y1: y1 + by,
});

const areaOf = ({ x0, y0, x1, y1 }: Box) => (x1 - x0) * (y1 - y0);
