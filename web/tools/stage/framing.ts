import { Box3, Vector3 } from "three";

/** The view from the eye: tangents of the half angles, and the covered margins. */
export interface Lens {
  tanVertical: number;
  tanHorizontal: number;
  /** The share of the height at the bottom that something else covers. */
  inset: number;
  /** The share of the height at the top that something else covers. */
  top?: number;
  /** The shares of the width that something else covers on the left and on the right. */
  left: number;
  right: number;
}

export interface Fit {
  target: Vector3;
  distance: number;
}

export interface Frame {
  bounds: Box3;
  /** The frame never grows below this height. */
  floorY: number;
}

const margin = 1.08; // free space around the model
const vertical = new Vector3(0, 1, 0);

/**
 * Returns what the camera should show of these boxes. Only the part of a large floor or table under
 * the things on it counts; otherwise a small experiment on a wide ground would look tiny.
 */
export function frameBoxes(boxes: readonly Box3[]): Frame | null {
  if (boxes.length === 0) return null;
  const whole = unionOf(boxes);
  const floor = findFloor(boxes);
  const top = floor ? floor.max.y : Number.NEGATIVE_INFINITY;

  // things on the floor, without the part sunk into it
  const content = boxes
    .filter(box => box !== floor && box.max.y > top)
    .map(box => new Box3(box.min.clone().setY(Math.max(box.min.y, top)), box.max.clone()));
  if (content.length === 0) return { bounds: whole, floorY: Number.NEGATIVE_INFINITY };

  // solid things determine the frame; flat ones are included where they are near
  const flat = content.filter(isFlat);
  const solid = content.filter(box => !flat.includes(box));
  const core = unionOf(solid.length > 0 ? solid : content);
  const widestFlat = Math.max(0, ...flat.map(longerSide));
  const reach = Math.max(1.5 * diagonal(core), 0.25 * widestFlat);
  const near = new Box3(
    new Vector3(core.min.x - reach, Number.NEGATIVE_INFINITY, core.min.z - reach),
    new Vector3(core.max.x + reach, Number.POSITIVE_INFINITY, core.max.z + reach),
  );
  const bounds = core.clone();
  for (const box of flat) {
    const part = box.clone().intersect(near);
    if (!part.isEmpty()) bounds.union(part);
  }
  if (!floor) return { bounds, floorY: Number.NEGATIVE_INFINITY };

  // a thin slice of the floor, so that the things are seen to stand on it
  const slice = Math.min(
    floor.max.y - floor.min.y,
    Math.max(0.001, 0.1 * (bounds.max.y - floor.max.y)),
  );
  const floorY = floor.max.y - slice;
  bounds.min.y = Math.min(bounds.min.y, floorY);
  bounds.max.y = Math.max(bounds.max.y, floor.max.y);
  return { bounds, floorY };
}

/** Frames all things on a board, and the board to its edges. */
export const boardFrame = (boxes: readonly Box3[]): Frame => ({
  bounds: unionOf(boxes),
  floorY: Number.NEGATIVE_INFINITY,
});

/** Returns the box that extends under all others, if there is one. */
export function findFloor(boxes: readonly Box3[]): Box3 | undefined {
  if (boxes.length < 2) return undefined;
  const footprint = ({ min, max }: Box3) => (max.x - min.x) * (max.z - min.z);
  const widest = boxes.reduce((a, b) => (footprint(b) > footprint(a) ? b : a));
  const { min, max } = widest;
  const holdsAll = boxes.every(
    box => box.min.x >= min.x && box.max.x <= max.x && box.min.z >= min.z && box.max.z <= max.z,
  );
  return holdsAll ? widest : undefined;
}

const longerSide = ({ min, max }: Box3) => Math.max(max.x - min.x, max.z - min.z);
const isFlat = (box: Box3) => box.max.y - box.min.y < 0.05 * longerSide(box);
const diagonal = ({ min, max }: Box3) => min.distanceTo(max);

export function unionOf(boxes: readonly Box3[]): Box3 {
  const union = new Box3();
  for (const box of boxes) union.union(box);
  return union;
}

/** Returns the target and the distance at which the box fills the view from that direction. */
export function tightFit(bounds: Box3, direction: Vector3, lens: Lens): Fit {
  const { right, up, view } = basis(direction);
  const centre = bounds.getCenter(new Vector3());
  const rightSide = (lens.tanHorizontal * (1 - 2 * lens.right)) / margin;
  const leftSide = (lens.tanHorizontal * (1 - 2 * lens.left)) / margin;
  const top = (lens.tanVertical * (1 - 2 * (lens.top ?? 0))) / margin;
  const bottom = (lens.tanVertical * (1 - 2 * lens.inset)) / margin;

  // how far each plane of the view frustum must move out to include every corner
  let [rightmost, leftmost, upmost, lowest, nearest] = [
    -Infinity,
    Infinity,
    -Infinity,
    Infinity,
    Infinity,
  ];
  for (const corner of corners(bounds)) {
    const offset = corner.sub(centre);
    const x = offset.dot(right);
    const y = offset.dot(up);
    const z = offset.dot(view);
    rightmost = Math.max(rightmost, x - rightSide * z);
    leftmost = Math.min(leftmost, x + leftSide * z);
    upmost = Math.max(upmost, y - top * z);
    lowest = Math.min(lowest, y + bottom * z);
    nearest = Math.min(nearest, z);
  }
  const distance = Math.max(
    (rightmost - leftmost) / (rightSide + leftSide),
    (upmost - lowest) / (top + bottom),
    -nearest + 0.05 * diagonal(bounds),
    0.001,
  );
  const shiftRight = (rightmost - rightSide * distance + (leftmost + leftSide * distance)) / 2;
  const shiftUp = (upmost - top * distance + (lowest + bottom * distance)) / 2;
  const target = centre.addScaledVector(right, shiftRight).addScaledVector(up, shiftUp);
  return { target, distance };
}

export interface LevelFit {
  target: Vector3;
  /** Half the height of the view, in scene units. */
  half: number;
}

/** Like `tightFit`, for an orthographic camera. */
export function levelFit(bounds: Box3, direction: Vector3, lens: Lens): LevelFit {
  const { right, up } = basis(direction);
  const aspect = lens.tanHorizontal / lens.tanVertical;
  const centre = bounds.getCenter(new Vector3());
  const offsets = corners(bounds).map(corner => corner.sub(centre));
  const across = Math.max(...offsets.map(offset => offset.dot(right)));
  const upward = Math.max(...offsets.map(offset => offset.dot(up)));
  const half = Math.max(
    (upward * margin) / (1 - lens.inset - (lens.top ?? 0)),
    (across * margin) / (aspect * (1 - lens.left - lens.right)),
    0.001,
  );
  // centres the box in the uncovered part of the canvas
  const target = centre
    .addScaledVector(right, (lens.right - lens.left) * half * aspect)
    .addScaledVector(up, ((lens.top ?? 0) - lens.inset) * half);
  return { target, half };
}

/** The share of the screen that the fitted box covers from that direction, 0 to 1. */
export function screenShare(bounds: Box3, direction: Vector3, lens: Lens): number {
  const { target, distance } = tightFit(bounds, direction, lens);
  const eye = target.addScaledVector(direction, distance);
  const { right, up, view } = basis(direction);
  const points = corners(bounds).map((corner): Point => {
    const offset = corner.sub(eye);
    const depth = Math.max(1e-6, offset.dot(view));
    return [
      offset.dot(right) / (depth * lens.tanHorizontal),
      offset.dot(up) / (depth * lens.tanVertical),
    ];
  });
  return hullArea(points) / 4;
}

/**
 * Returns the direction near the given one from which the box fills the screen best. Larger turns
 * score lower, so that the author's direction wins unless another fills clearly more.
 */
export function lookFrom(bounds: Box3, direction: Vector3, lens: Lens, portrait: boolean): Vector3 {
  const range = portrait ? 45 : 20; // degrees
  let best = direction.clone();
  let bestScore = screenShare(bounds, best, lens);
  for (let angle = 5; angle <= range; angle += 5) {
    for (const turn of [-angle, angle]) {
      const turned = direction.clone().applyAxisAngle(vertical, (turn * Math.PI) / 180);
      const score = screenShare(bounds, turned, lens) * (1 - (0.4 * angle) / range);
      if (score > bestScore) {
        best = turned;
        bestScore = score;
      }
    }
  }
  return best;
}

/** `direction` points from the target to the eye. */
function basis(direction: Vector3): { right: Vector3; up: Vector3; view: Vector3 } {
  const view = direction.clone().negate();
  const right = new Vector3().crossVectors(view, vertical);
  // looking straight up or down, any right will do
  if (right.lengthSq() < 1e-9) right.set(1, 0, 0);
  else right.normalize();
  return { right, up: new Vector3().crossVectors(right, view), view };
}

export function corners({ min, max }: Box3): Vector3[] {
  return [0, 1, 2, 3, 4, 5, 6, 7].map(
    i => new Vector3(i & 1 ? max.x : min.x, i & 2 ? max.y : min.y, i & 4 ? max.z : min.z),
  );
}

type Point = [x: number, y: number];

function hullArea(points: Point[]): number {
  points.sort((a, b) => a[0] - b[0] || a[1] - b[1]);
  const hull = [...chain(points), ...chain(points.reverse())];
  let twice = 0;
  hull.forEach(([x, y], i) => {
    const [nextX, nextY] = hull[(i + 1) % hull.length]!;
    twice += x * nextY - nextX * y;
  });
  return twice / 2;
}

/** One side of the convex hull, without its last point, which begins the other side. */
function chain(sorted: readonly Point[]): Point[] {
  const side: Point[] = [];
  for (const point of sorted) {
    while (side.length > 1 && cross(side.at(-2)!, side.at(-1)!, point) <= 0) side.pop();
    side.push(point);
  }
  return side.slice(0, -1);
}

const cross = (a: Point, b: Point, c: Point) =>
  (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]);
