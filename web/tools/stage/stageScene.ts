import type {
  SceneVisual,
  View2d,
  View3d,
  VisualMaterial,
} from "../../../core/src/documents/scene.ts";
import type { Vector3 } from "../../../core/src/protocol/math.ts";
import type { ResolvedVisual } from "../../../core/src/run/resolve.ts";

export type { ResolvedVisual, SceneVisual };

/** A 2D view on any plane, as the mechanism builder works on. */
export interface PlaneView2d extends View2d {
  origin: Vector3;
  normal: Vector3;
  up: Vector3;
}

/** What the stage draws: a lesson's scene with its numbers filled in, or one that an editor made. */
export interface StageScene {
  materials: VisualMaterial[];
  /** A body without a type is one that moves. */
  bodies?: { id: string; type?: string }[];
  visuals: ResolvedVisual[];
  views: (View3d | View2d | PlaneView2d)[];
}

export interface StagePack {
  scene: StageScene;
  /** The models that the scene names, by their path. */
  files: ReadonlyMap<string, Uint8Array>;
}
