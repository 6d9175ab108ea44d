import type { SceneVisual, VisualShape } from "../../../core/src/documents/scene.ts";
import {
  quaternionFromEulerDeg,
  rotateByQuaternion,
  type Vector3,
} from "../../../core/src/protocol/math.ts";

/** A point of the scene seen from above: x to the right and z down the page, in metres. */
export type PlanPoint = readonly [x: number, y: number];

/** A visual of the scene, seen from above. */
export interface PlanSegment {
  c: PlanPoint;
  /** The direction of its long side, when it has one. */
  axis?: PlanPoint;
  len: number;
}

/** A side counts as the long one when it is longer than the others by this factor. */
const clearlyLonger = 1.2;

/** Returns where a visual stands on the plan, if the scene says so. */
export function planPosition({ local }: SceneVisual): PlanPoint | undefined {
  const [x, , z] = local?.position ?? [];
  const fixed = (value: unknown): value is number => Number.isFinite(value);
  return fixed(x) && fixed(z) ? [x, z] : undefined;
}

export function planSegment(visual: SceneVisual): PlanSegment | undefined {
  const c = planPosition(visual);
  if (!c) return undefined;
  const { geometry, scale = [1, 1, 1], local } = visual;
  if (geometry.kind !== "primitive") return { c, len: 0 };
  const turn = quaternionFromEulerDeg(local?.rotation?.eulerDeg ?? [0, 0, 0]);
  const sides = shapeSides(geometry.shape)
    .map((side, i) => {
      const factor = scale[i];
      const along: Vector3 = [0, 0, 0];
      along[i] = side * (typeof factor === "number" ? factor : 1);
      const [x, , z] = rotateByQuaternion(turn, along);
      return { x, z, len: Math.hypot(x, z) };
    })
    .sort((a, b) => b.len - a.len);
  const [longest, next] = sides as [(typeof sides)[0], (typeof sides)[0]];
  const { x, z, len } = longest;
  if (len < 1e-6 || len < clearlyLonger * next.len) return { c, len };
  return { c, axis: [x / len, z / len], len };
}

/** The sides of a shape's box along its own axes. */
function shapeSides(shape: VisualShape): Vector3 {
  switch (shape.type) {
    case "box":
      return shape.size;
    case "plane":
      return [shape.size[0], 0, shape.size[1]];
    case "sphere":
      return [2 * shape.radius, 2 * shape.radius, 2 * shape.radius];
    case "cylinder":
      return [2 * shape.radius, shape.height, 2 * shape.radius];
    case "capsule":
      return [2 * shape.radius, Math.max(shape.height, 2 * shape.radius), 2 * shape.radius];
  }
}
