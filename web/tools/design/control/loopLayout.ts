import type { DisturbedPlace, LoopBlock } from "./controlEditModel.ts";

// The layout of a loop's drawing for a given size of the stage, in pixels. On a wide stage the
// forward path is one line, as in textbooks; on a narrow one the loop takes two lines.

export type Point = readonly [x: number, y: number];

export interface Box {
  /** The middle. */
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface LabelPlace {
  at: Point;
  anchor: "start" | "middle" | "end";
}

export type LoopSignal = "r" | "e" | "u" | "y" | "m";

export interface LoopWire {
  id: LoopSignal | "command" | "tap";
  /** It ends in an arrow. */
  points: readonly Point[];
  /** Where the value of its signal is written. */
  label?: LabelPlace;
}

export interface LoopLayout {
  width: number;
  height: number;
  blocks: Readonly<Record<LoopBlock, Box>>;
  wires: readonly LoopWire[];
  /** The ends of the disturbances' arrows, and the places of their labels. */
  disturbances: Readonly<Record<DisturbedPlace, { from: Point; to: Point; label: LabelPlace }>>;
  /** The place of the minus sign at the sum. */
  minus: Point;
  /** The area that is left for the response. */
  scope: { x0: number; y0: number; x1: number; y1: number };
}

const leastLine = 820; // px of width that the forward path needs in one line
const lowest = 340; // px of height below which loop and response stand side by side
const leastPair = 520; // px of width that both need side by side

export function loopLayout(width: number, height: number, disturbed: boolean): LoopLayout {
  if (height < lowest && width > Math.max(1.7 * height, leastPair)) {
    const loop = twoLines(Math.min(0.48 * width, 420), height, disturbed);
    const scope = { x0: loop.width + 6, y0: 4, x1: width, y1: height - 2 };
    return { ...loop, width, scope };
  }
  return width < leastLine ? twoLines(width, height, disturbed) : oneLine(width, height, disturbed);
}

const left = ({ x, y, w }: Box): Point => [x - w / 2, y];
const right = ({ x, y, w }: Box): Point => [x + w / 2, y];
const top = ({ x, y, h }: Box): Point => [x, y - h / 2];
const bottom = ({ x, y, h }: Box): Point => [x, y + h / 2];

const between = (a: Point, b: Point): Point => [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2];

function oneLine(width: number, height: number, disturbed: boolean): LoopLayout {
  const margin = 18;
  const sumSize = 32;
  // a gap has 0.5 and the output 0.9 of a block's width
  const w = Math.min((width - 2 * margin - sumSize) / 6.9, 170);
  const gap = 0.5 * w;
  const h = Math.min(Math.max(0.12 * height, 54), 76);
  const start = (width - 6.9 * w - sumSize) / 2;
  const y = (disturbed ? 48 : 22) + h / 2;
  const low = y + h + 34;
  const block = (x: number, line = y): Box => ({ x, y: line, w, h });

  const setpoint = block(start + w / 2);
  const sum: Box = { x: start + w + gap + sumSize / 2, y, w: sumSize, h: sumSize };
  const controller = block(sum.x + sumSize / 2 + gap + w / 2);
  const actuator = block(controller.x + w + gap);
  const plant = block(actuator.x + w + gap);
  const sensor = block(actuator.x, low);
  const out = right(plant);
  const tap: Point = [out[0] + 0.5 * w, y];
  const end: Point = [out[0] + 0.9 * w, y];

  // the values are centred on the whole way to the sum's middle, because the sum is small
  const above = (a: Point, b: Point) => {
    const [x] = between(a, b);
    return { at: [x, y - sumSize / 2 - 3] as const, anchor: "middle" as const };
  };
  const driven = between(right(actuator), left(plant));
  const fromAbove = (x: number) => ({
    from: [x, 24] as const,
    to: [x, y - 3] as const,
    label: { at: [x, 16] as const, anchor: "middle" as const },
  });
  return {
    width,
    height,
    blocks: { setpoint, sum, controller, actuator, plant, sensor },
    wires: [
      wire("r", [right(setpoint), left(sum)], above(right(setpoint), [sum.x, y])),
      wire("e", [right(sum), left(controller)], above([sum.x, y], left(controller))),
      wire("command", [right(controller), left(actuator)]),
      wire("u", [right(actuator), left(plant)], { at: [driven[0], y + 20], anchor: "middle" }),
      wire("y", [out, end], { at: [end[0], y - 9], anchor: "end" }),
      wire("tap", [tap, [tap[0], low], right(sensor)]),
      wire("m", [left(sensor), [sum.x, low], bottom(sum)], {
        at: [between(left(sensor), [sum.x, low])[0], low - 9],
        anchor: "middle",
      }),
    ],
    disturbances: {
      input: fromAbove(driven[0]),
      output: fromAbove(out[0] + 0.25 * w),
    },
    minus: [sum.x + 14, sum.y + sumSize / 2 + 12],
    scope: { x0: start, y0: low + h / 2 + 18, x1: end[0], y1: height - 10 },
  };
}

function twoLines(width: number, height: number, disturbed: boolean): LoopLayout {
  const margin = 5;
  const sumSize = 28;
  const gap = 0.055 * width;
  const w = (width - 2 * margin - sumSize - 3 * gap) / 3;
  const h = Math.min(Math.max(0.19 * height, 46), 70);
  const y = margin + h / 2;
  const low = y + h + (disturbed ? 38 : 24);
  const block = (x: number, line = y, wide = w): Box => ({ x, y: line, w: wide, h });

  // the controller has the longest texts
  const [narrow, wide] = [0.87 * w, 1.13 * w];
  const setpoint = block(margin + narrow / 2, y, narrow);
  const sum: Box = { x: margin + narrow + gap + sumSize / 2, y, w: sumSize, h: sumSize };
  const controller = block(sum.x + sumSize / 2 + gap + wide / 2, y, wide);
  const actuator = block(width - margin - w / 2);
  const plant = block(actuator.x, low);
  const sensor = block(sum.x, low);
  const [from, to] = [left(plant), right(sensor)];
  const tap: Point = [from[0] + 0.62 * (to[0] - from[0]), low];
  const scopeTop = low + h / 2 + 10;
  const driven = between(bottom(actuator), top(plant));
  const pushed = from[0] + 0.28 * (to[0] - from[0]);
  return {
    width,
    height,
    blocks: { setpoint, sum, controller, actuator, plant, sensor },
    wires: [
      wire("r", [right(setpoint), left(sum)]),
      wire("e", [right(sum), left(controller)]),
      wire("command", [right(controller), left(actuator)]),
      wire("u", [bottom(actuator), top(plant)], {
        at: [driven[0] - 6, driven[1] + 4],
        anchor: "end",
      }),
      wire("y", [from, tap, [tap[0], scopeTop]], { at: [tap[0] + 6, low + 18], anchor: "start" }),
      wire("tap", [tap, to]),
      wire("m", [top(sensor), bottom(sum)], {
        at: [sum.x - 6, between(top(sensor), bottom(sum))[1] + 10],
        anchor: "end",
      }),
    ],
    disturbances: {
      input: {
        from: [width - margin, driven[1] + 7],
        to: [driven[0] + 3, driven[1] + 7],
        label: { at: [width - margin, driven[1] - 4], anchor: "end" },
      },
      output: {
        from: [pushed, driven[1] - 8],
        to: [pushed, low - 3],
        label: { at: [pushed - 6, driven[1] + 4], anchor: "end" },
      },
    },
    minus: [sum.x + 11, sum.y + sumSize / 2 + 11],
    scope: { x0: margin, y0: scopeTop, x1: width - margin, y1: height - 2 },
  };
}

const wire = (id: LoopWire["id"], points: readonly Point[], label?: LabelPlace): LoopWire => ({
  id,
  points,
  ...(label && { label }),
});
