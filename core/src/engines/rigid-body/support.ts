import type { CombineRule } from "../../documents/scene.ts";
import { dotVectors, scaleVector, subtractVectors, type Vector3 } from "../../protocol/math.ts";
import type { WorldBox } from "./scene.ts";

/** The static face that a body stands on. */
export interface Support {
  bodyId: string;
  /** Unit vector out of the face. */
  normal: Vector3;
  /** Centre of the box that the face belongs to. */
  center: Vector3;
  /** The face's two edge directions, with half its length along each. */
  alongA: Vector3;
  alongB: Vector3;
  halfA: number;
  halfB: number;
  staticFriction: number;
  kineticFriction: number;
}

const contactTolerance = 1e-6; // m
const facingThreshold = 1e-9; // cosine between a face's normal and up

const combinations: Record<CombineRule, (a: number, b: number) => number> = {
  min: Math.min,
  max: Math.max,
  average: (a, b) => (a + b) / 2,
  multiply: (a, b) => a * b,
};

/** The first upward face among the static boxes that `box` touches with its centre above it. */
export function findSupport(
  box: WorldBox,
  statics: readonly WorldBox[],
  up: Vector3,
  combine: CombineRule,
): Support | null {
  for (const ground of statics) {
    const apart = subtractVectors(box.center, ground.center);
    for (const k of [0, 1, 2] as const) {
      for (const sign of [1, -1]) {
        const normal = scaleVector(ground.axes[k], sign);
        if (dotVectors(normal, up) < facingThreshold) continue;

        // the box's reach towards the face must close the gap between them
        const gap = dotVectors(apart, normal) - ground.halfSize[k];
        let reach = 0;
        for (const r of [0, 1, 2] as const) {
          reach += Math.abs(dotVectors(box.axes[r], normal)) * box.halfSize[r];
        }
        if (Math.abs(gap - reach) > contactTolerance) continue;

        const [a, b] = ([0, 1, 2] as const).filter(axis => axis !== k) as [0 | 1, 1 | 2];
        const support: Support = {
          bodyId: ground.bodyId,
          normal,
          center: ground.center,
          alongA: ground.axes[a],
          alongB: ground.axes[b],
          halfA: ground.halfSize[a],
          halfB: ground.halfSize[b],
          staticFriction: combinations[combine](
            box.material.staticFriction,
            ground.material.staticFriction,
          ),
          kineticFriction: combinations[combine](
            box.material.kineticFriction,
            ground.material.kineticFriction,
          ),
        };
        if (isOver(support, box.center)) return support;
      }
    }
  }
  return null;
}

/** Whether a point lies over the face, its edges included. */
export function isOver(support: Support, point: Vector3): boolean {
  const apart = subtractVectors(point, support.center);
  return (
    Math.abs(dotVectors(apart, support.alongA)) <= support.halfA &&
    Math.abs(dotVectors(apart, support.alongB)) <= support.halfB
  );
}
