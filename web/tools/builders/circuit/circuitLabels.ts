import type { CircuitPart, CircuitPartType } from "../../../../core/src/lesson/builderTasks.ts";
import { type Box, overlap } from "../../texts/svg.ts";

type Point = readonly [x: number, y: number];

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
}

export interface PlacedWords {
  name: PlacedText;
  /** None where there is no room; the table of results has them all. */
  results: PlacedText | undefined;
}

/** `worse` says how much else would have to be covered for this spot to be taken. */
type Spot = PlacedText & { box: Box; worse: number };

const letterWidth = 0.62; // of a bold letter's size
const lineHeight = 1.25;
const dash = 0.5; // board units; a wire is kept clear of in pieces of this length

/**
 * Finds room for the words at all parts. Usually a name stands over its part and the results under
 * it, or both beside a part that stands upright; they give way to wires, symbols and other words,
 * and what there is no room for is said more briefly.
 */
export function placeWords(
  all: readonly PartWords[],
  wires: readonly (readonly [Point, Point])[],
  size: number,
  sheet: Box,
): Map<string, PlacedWords> {
  const things = [...all.map(({ part }) => bodyOf(part)), ...wires.flatMap(pieces)];
  const texts: Box[] = [];
  const find = (spots: readonly Spot[], needed: boolean): Spot | undefined => {
    const spot = bestOf(spots, texts, things, sheet);
    const hidden = spot && texts.some(text => overlap(text, spot.box) > 0.05 * areaOf(spot.box));
    if (!spot || (hidden && !needed)) return undefined;
    texts.push(spot.box);
    return spot;
  };
  const names = all.map(({ part, name, value }) => {
    const whole = [[`${name} ${value}`], [name, value]];
    const spots = whole.flatMap((lines, i) => spotsFor(part, lines, size, 0, 0.15 * i));
    return find([...spots, ...spotsFor(part, [name], size, 0, 0.4)], true)!;
  });
  const placed = all.map(({ part, results }, i): [string, PlacedWords] => {
    const spots = results.flatMap((_, left) =>
      spotsFor(part, results.slice(0, results.length - left), size, 1, 0.15 * left),
    );
    return [part.id, { name: names[i]!, results: find(spots, false) }];
  });
  return new Map(placed);
}

/** Each line with the height at which it stands. */
export const linesOf = ({ lines, y }: PlacedText, size: number) =>
  lines.map((line, i) => [line, y + i * lineHeight * size] as const);

/** The spot that covers the least for its size. */
function bestOf(
  spots: readonly Spot[],
  texts: readonly Box[],
  things: readonly Box[],
  sheet: Box,
): Spot | undefined {
  const around = { x0: Infinity, y0: Infinity, x1: -Infinity, y1: -Infinity };
  for (const { box } of spots) {
    around.x0 = Math.min(around.x0, box.x0);
    around.y0 = Math.min(around.y0, box.y0);
    around.x1 = Math.max(around.x1, box.x1);
    around.y1 = Math.max(around.y1, box.y1);
  }
  // only the wires near the part are compared, since a board may have a thousand pieces
  const near = things.filter(thing => overlap(thing, around) > 0);
  let best: Spot | undefined;
  let least = Number.POSITIVE_INFINITY;
  for (const spot of spots) {
    if (spot.worse >= least) continue;
    const covered = (boxes: readonly Box[]) =>
      boxes.reduce((sum, box) => sum + overlap(box, spot.box), 0) / areaOf(spot.box);
    const outside = 1 - covered([sheet]);
    // words over words can't be read, over a line they can
    const cost = spot.worse + 4 * (covered(texts) + outside) + 2 * covered(near);
    if (cost < least) [best, least] = [spot, cost];
  }
  return best;
}

/**
 * Over and under a part that lies, right and left of one that stands upright, where there are two
 * rows. The name has the first of the two, the results the second.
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
  const letters = Math.max(...lines.map(line => line.length));
  const width = letters * letterWidth * size;
  const height = ((lines.length - 1) * lineHeight + 1) * size;
  const gap = 0.3 * size; // between words side by side
  const spot = (left: number, upper: number, anchor: PlacedText["anchor"], more: number): Spot => ({
    ...{ lines, anchor, y: upper + 0.85 * size, worse: worse + more },
    x: left + (anchor === "start" ? 0 : anchor === "end" ? width : width / 2),
    box: { x0: left - gap, y0: upper, x1: left + width + gap, y1: upper + height },
  });
  if (rot % 180 !== 0) {
    const upper = y + size * (row * lineHeight - 0.5);
    return [
      spot(x + near + 0.15, upper, "start", 0),
      spot(x - far - 0.15 - width, upper, "end", 0.1),
    ];
  }
  const heights = [y - near - 0.1 - height, y + far + 0.1];
  if (row === 1) heights.reverse();
  // a wire that leaves the part at a slant passes by one of its corners
  return heights.flatMap((upper, i) =>
    [0, 0.35, -0.35, 0.7, -0.7].map(aside =>
      spot(x + aside - width / 2, upper, "middle", 0.1 * i + 0.06 * Math.abs(aside)),
    ),
  );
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

function pieces([[ax, ay], [bx, by]]: readonly [Point, Point]): Box[] {
  const [dx, dy] = [bx - ax, by - ay];
  const count = Math.max(1, Math.ceil(Math.hypot(dx, dy) / dash));
  return Array.from({ length: count }, (_, i) => {
    const [x, y] = [ax + (dx * (i + 0.5)) / count, ay + (dy * (i + 0.5)) / count];
    const [w, h] = [Math.abs(dx) / count / 2 + 0.04, Math.abs(dy) / count / 2 + 0.04];
    return { x0: x - w, x1: x + w, y0: y - h, y1: y + h };
  });
}

const areaOf = ({ x0, y0, x1, y1 }: Box) => (x1 - x0) * (y1 - y0);
