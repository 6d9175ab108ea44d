import { fromEachThing } from "../designLists.ts";
import type { CopperLayer, PcbDesign, PcbPlacedList, PcbTrace, PcbVia } from "./document.ts";
import type { BoardPad } from "./placement.ts";

export interface Box {
  minX: number;
  minY: number;
  maxX: number;
  maxY: number;
}

/** Fills its box. */
type Rectangle = Box & { kind: "rectangle" };

/** The segment from a to b widened by the radius; a disc is a segment without length. */
type Capsule = Box & {
  kind: "capsule";
  a: Point;
  b: Point;
  radius: number;
};

export type CopperForm = Rectangle | Capsule;

/** Copper on one layer; `item` and `index` are the positions of its item and of itself. */
export interface CopperShape {
  item: number;
  index: number;
  layer: CopperLayer;
  form: CopperForm;
}

/** One piece of copper that a report can name. */
export type CopperItem = { ref: string; box: Box } & (
  | { pad: BoardPad }
  | { trace: PcbTrace }
  | { via: PcbVia }
);

export type Point = readonly [number, number];

/** All copper of a board: first the pads, then the traces, then the vias. */
export function boardCopper(
  design: PcbDesign,
  pads: readonly BoardPad[],
): { items: CopperItem[]; shapes: CopperShape[] } {
  const items: CopperItem[] = [];
  const shapes: CopperShape[] = [];
  const { layers } = design.rules;

  /** Adds the shapes of the next item and returns the box around them. */
  const lay = (forms: CopperForm[], onLayers: CopperLayer[]): Box => {
    for (const layer of onLayers) {
      for (const form of forms) {
        shapes.push({ item: items.length, index: shapes.length, layer, form });
      }
    }
    return boxAround(forms);
  };

  fromEachThing<PcbDesign, void, PcbPlacedList>(design, {
    components({ id }) {
      for (const pad of pads) {
        if (pad.component !== id) continue;
        const form =
          pad.shape === "round"
            ? disc(pad.x, pad.y, pad.w / 2)
            : rectangle(pad.x, pad.y, pad.w / 2, pad.h / 2);
        const onLayers = pad.layers.filter(layer => layers.includes(layer));
        items.push({ ref: pad.ref, box: lay([form], onLayers), pad });
      }
    },
    traces(trace) {
      const { id, points, width, layer } = trace;
      const segments: CopperForm[] = [];
      for (let i = 1; i < points.length; i++) {
        segments.push(capsule(points[i - 1]!, points[i]!, width / 2));
      }
      items.push({ ref: id, box: lay(segments, [layer]), trace });
    },
    vias(via) {
      const form = disc(via.x, via.y, via.diameter / 2);
      const onLayers: CopperLayer[] = layers.includes("bottom") ? ["top", "bottom"] : ["top"];
      items.push({ ref: via.id, box: lay([form], onLayers), via });
    },
  });
  return { items, shapes };
}

function boxAround(boxes: readonly Box[]): Box {
  let minX = Number.POSITIVE_INFINITY;
  let minY = Number.POSITIVE_INFINITY;
  let maxX = Number.NEGATIVE_INFINITY;
  let maxY = Number.NEGATIVE_INFINITY;
  for (const box of boxes) {
    if (box.minX < minX) minX = box.minX;
    if (box.minY < minY) minY = box.minY;
    if (box.maxX > maxX) maxX = box.maxX;
    if (box.maxY > maxY) maxY = box.maxY;
  }
  return { minX, minY, maxX, maxY };
}

export function rectangle(cx: number, cy: number, hw: number, hh: number): Rectangle {
  return { kind: "rectangle", minX: cx - hw, minY: cy - hh, maxX: cx + hw, maxY: cy + hh };
}

export function capsule(a: Point, b: Point, radius: number): Capsule {
  // a crowded board has thousands, and patterns for the points would take most of the time
  const ax = a[0];
  const ay = a[1];
  const bx = b[0];
  const by = b[1];
  return {
    kind: "capsule",
    minX: Math.min(ax, bx) - radius,
    minY: Math.min(ay, by) - radius,
    maxX: Math.max(ax, bx) + radius,
    maxY: Math.max(ay, by) + radius,
    a,
    b,
    radius,
  };
}

function disc(x: number, y: number, radius: number): Capsule {
  const middle: Point = [x, y];
  return capsule(middle, middle, radius);
}

/**
 * The distance between two shapes, negative when they overlap, and the point at which to mark it.
 */
export interface CopperGap {
  gap: number;
  x: number;
  y: number;
}

export function copperShapeGap(a: CopperForm, b: CopperForm): CopperGap {
  if (a.kind === "rectangle") return b.kind === "rectangle" ? boxGap(a, b) : capsuleToBox(b, a);
  if (b.kind === "rectangle") return capsuleToBox(a, b);
  const { distance, p, q } = closestSegmentPoints(a.a, a.b, b.a, b.b);
  const { x, y } = middle(p, q);
  return { gap: distance - a.radius - b.radius, x, y };
}

export function boxGap(a: Box, b: Box): CopperGap {
  const dx = Math.max(a.minX - b.maxX, b.minX - a.maxX);
  const dy = Math.max(a.minY - b.maxY, b.minY - a.maxY);
  return {
    gap: dx <= 0 && dy <= 0 ? Math.max(dx, dy) : length(Math.max(dx, 0), Math.max(dy, 0)),
    x: (Math.max(a.minX, b.minX) + Math.min(a.maxX, b.maxX)) / 2,
    y: (Math.max(a.minY, b.minY) + Math.min(a.maxY, b.maxY)) / 2,
  };
}

function capsuleToBox({ a, b, radius }: Capsule, box: Box): CopperGap {
  const [ax, ay] = a;
  const [bx, by] = b;
  const inside = middleOfClipped(ax, ay, bx, by, box);
  if (inside !== null) {
    return { gap: -radius, x: ax + inside * (bx - ax), y: ay + inside * (by - ay) };
  }

  let nearest = Number.POSITIVE_INFINITY;
  let x = 0;
  let y = 0;
  const offer = (distance: number, p: Point, q: Point) => {
    if (distance >= nearest) return;
    nearest = distance;
    ({ x, y } = middle(p, q));
  };
  for (const end of [a, b]) {
    const onBox: Point = [
      Math.min(Math.max(end[0], box.minX), box.maxX),
      Math.min(Math.max(end[1], box.minY), box.maxY),
    ];
    offer(length(end[0] - onBox[0], end[1] - onBox[1]), end, onBox);
  }
  // the sides clockwise, from the top left corner
  const corners: Point[] = [
    [box.minX, box.minY],
    [box.maxX, box.minY],
    [box.maxX, box.maxY],
    [box.minX, box.maxY],
  ];
  for (let side = 0; side < 4; side++) {
    const { distance, p, q } = closestSegmentPoints(a, b, corners[side]!, corners[(side + 1) % 4]!);
    offer(distance, p, q);
  }
  return { gap: nearest - radius, x, y };
}

/** The middle parameter of the part of a segment that lies in the box, or null without one. */
function middleOfClipped(ax: number, ay: number, bx: number, by: number, box: Box): number | null {
  let t0 = 0;
  let t1 = 1;
  /** `speed`: how fast the segment leaves through a side; `depth`: how far inside it starts. */
  const cut = (speed: number, depth: number) => {
    if (speed < 0) t0 = Math.max(t0, depth / speed);
    else if (speed > 0) t1 = Math.min(t1, depth / speed);
    else if (depth < 0) t1 = -1;
  };
  cut(ax - bx, ax - box.minX);
  cut(bx - ax, box.maxX - ax);
  cut(ay - by, ay - box.minY);
  cut(by - ay, box.maxY - ay);
  return t0 <= t1 ? (t0 + t1) / 2 : null;
}

/** Squared lengths and cross products up to this, in mm², count as 0. */
const degenerate = 1e-24;

/** The distance between the segments a1 b1 and a2 b2, and the closest point on each. */
export function closestSegmentPoints(
  a1: Point,
  b1: Point,
  a2: Point,
  b2: Point,
): { distance: number; p: Point; q: Point } {
  const d1x = b1[0] - a1[0];
  const d1y = b1[1] - a1[1];
  const d2x = b2[0] - a2[0];
  const d2y = b2[1] - a2[1];
  const rx = a1[0] - a2[0];
  const ry = a1[1] - a2[1];
  const d1d1 = d1x * d1x + d1y * d1y;
  const d2d2 = d2x * d2x + d2y * d2y;
  const d2r = d2x * rx + d2y * ry;

  // the parameters of the closest points along each segment
  let s = 0;
  let t = 0;
  if (d1d1 <= degenerate) {
    if (d2d2 > degenerate) t = clamp(d2r / d2d2);
  } else {
    const d1r = d1x * rx + d1y * ry;
    if (d2d2 <= degenerate) s = clamp(-d1r / d1d1);
    else {
      const d1d2 = d1x * d2x + d1y * d2y;
      const skew = d1d1 * d2d2 - d1d2 * d1d2;
      if (skew > degenerate) s = clamp((d1d2 * d2r - d1r * d2d2) / skew);
      t = (d1d2 * s + d2r) / d2d2;
      if (t < 0) {
        t = 0;
        s = clamp(-d1r / d1d1);
      } else if (t > 1) {
        t = 1;
        s = clamp((d1d2 - d1r) / d1d1);
      }
    }
  }
  const p: Point = [a1[0] + s * d1x, a1[1] + s * d1y];
  const q: Point = [a2[0] + t * d2x, a2[1] + t * d2y];
  return { distance: length(p[0] - q[0], p[1] - q[1]), p, q };
}

function middle(p: Point, q: Point): { x: number; y: number } {
  return { x: (p[0] + q[0]) / 2, y: (p[1] + q[1]) / 2 };
}

function length(dx: number, dy: number): number {
  return Math.sqrt(dx * dx + dy * dy);
}

function clamp(parameter: number): number {
  return Math.min(Math.max(parameter, 0), 1);
}
