import { type Camera, type Object3D, Plane, Raycaster, Vector2, Vector3 } from "three";
import type { Vector3 as Triple } from "../../../core/src/protocol/math.ts";

/** A place on the page, as pointer events give it. */
export interface ClientPoint {
  x: number;
  y: number;
}

export interface PickResult {
  bodyId: string | null;
  /** The press is on the rotate handle. */
  handle: boolean;
}

const raycaster = new Raycaster();

/**
 * The ray from the eye through a point of the canvas. Every call returns the same, updated object.
 */
export function rayThrough(
  canvas: HTMLCanvasElement,
  camera: Camera,
  clientX: number,
  clientY: number,
): Raycaster {
  const { left, top, width, height } = canvas.getBoundingClientRect();
  const point = new Vector2(((clientX - left) / width) * 2 - 1, 1 - ((clientY - top) / height) * 2);
  camera.updateMatrixWorld();
  raycaster.setFromCamera(point, camera);
  return raycaster;
}

export function pickBody(ray: Raycaster, candidates: Object3D[]): PickResult {
  for (const { object } of ray.intersectObjects(candidates, true)) {
    const { overlay, isHandle, bodyId } = object.userData;
    // rays also hit invisible objects
    if (overlay || (isHandle && !isShown(object))) continue;
    if (isHandle || bodyId) return { bodyId, handle: isHandle === true };
  }
  return { bodyId: null, handle: false };
}

const isShown = (object: Object3D): boolean =>
  object.visible && (object.parent === null || isShown(object.parent));

export function meetPlane(ray: Raycaster, origin: Triple, normal: Triple): Triple | null {
  const plane = new Plane().setFromNormalAndCoplanarPoint(
    new Vector3(...normal).normalize(),
    new Vector3(...origin),
  );
  return ray.ray.intersectPlane(plane, new Vector3())?.toArray() ?? null;
}

/** Returns where on the page the canvas shows a point of the scene. */
export function toClient(canvas: HTMLCanvasElement, camera: Camera, point: Vector3): ClientPoint {
  const { left, top, width, height } = canvas.getBoundingClientRect();
  const { x, y } = toScreen(camera, point);
  return { x: left + ((x + 1) / 2) * width, y: top + ((1 - y) / 2) * height };
}

/** From -1 to 1 across and up the canvas. */
export function toScreen(camera: Camera, point: Vector3): Vector3 {
  camera.updateMatrixWorld();
  return point.clone().project(camera);
}
