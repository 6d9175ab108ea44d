import type {
  BoxShape,
  CylinderShape,
  SceneDocument,
  View2d,
  View3d,
  VisualMaterial,
  VisualShape,
} from "../../../core/src/documents/scene.ts";
import type { Vector3 } from "../../../core/src/protocol/math.ts";
import type { ResolvedVisual } from "../../../core/src/run/resolve.ts";
import type { Rgb } from "./materials.ts";
import type { StageScene } from "./stageScene.ts";

// The words in which the design kinds describe their pictures.

/** The picture of a design: a scene of primitives with all its numbers filled in. */
export type DesignScene = StageScene &
  Pick<SceneDocument, "schemaVersion" | "units" | "coordinateSystem">;

export function designScene(parts: StageScene): DesignScene {
  return {
    schemaVersion: "0.1",
    units: { length: "m", mass: "kg", time: "s", angle: "deg" },
    coordinateSystem: { handedness: "right", up: "y" },
    ...parts,
  };
}

export function surface(
  id: string,
  [r, g, b]: Rgb,
  metallic: number,
  roughness: number,
  opacity = 1,
): VisualMaterial {
  return { id, baseColor: [r, g, b, opacity], metallic, roughness };
}

export const box = (x: number, y: number, z: number): BoxShape => ({
  type: "box",
  size: [x, y, z],
});

export const cylinder = (radius: number, height: number): CylinderShape => ({
  type: "cylinder",
  radius,
  height,
});

/**
 * The depth of a bar that others of its thickness cross in one plane. Those of each colour, counted
 * by `order`, stand out a little over the ones before: two faces in one place flicker.
 */
export const standOut = (thickness: number, order: number): number =>
  thickness * (1 + 0.04 * order);

/** The shape itself or, for low graphics, the box that holds it. */
export function simplified(shape: VisualShape, low: boolean): VisualShape {
  if (!low) return shape;
  if (shape.type === "sphere") return box(2 * shape.radius, 2 * shape.radius, 2 * shape.radius);
  if (shape.type === "cylinder") return box(2 * shape.radius, shape.height, 2 * shape.radius);
  return shape;
}

/** A primitive in the room, turned about x, then y, then z. */
export function solid(
  id: string,
  material: string,
  shape: VisualShape,
  position: Vector3,
  eulerDeg: Vector3 = [0, 0, 0],
): ResolvedVisual {
  return {
    id,
    body: null,
    local: { position, rotation: { eulerDeg } },
    geometry: { kind: "primitive", shape },
    material,
  };
}

export const onBody = (body: string, visual: ResolvedVisual): ResolvedVisual => ({
  ...visual,
  body,
});

/** The view that a scene opens with. */
export const mainView = (position: Vector3, target: Vector3): View3d => ({
  id: "main_3d",
  type: "3d",
  mode: "perspective",
  position,
  target,
  fovDeg: 45,
});

export const topView = (center: [number, number], extent: number): View2d => ({
  id: "top_2d",
  type: "2d",
  plane: "xz",
  center,
  extent,
});

export const frontView = (center: [number, number], extent: number): View2d => ({
  id: "front_2d",
  type: "2d",
  plane: "xy",
  center,
  extent,
});

export const toDegrees = (radians: number): number => (radians * 180) / Math.PI;

/** The lowest and the highest of some numbers, or `fallback` when there are none. */
export function rangeOf(
  values: readonly number[],
  fallback: readonly [number, number],
): readonly [low: number, high: number] {
  return values.length > 0 ? [Math.min(...values), Math.max(...values)] : fallback;
}
