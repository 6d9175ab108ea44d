import type {
  MechanismBuilderTask,
  MechanismPart,
  MechanismPartType,
  MechanismPointRef,
  WorkingPlane,
} from "../../lesson/builderTasks.ts";
import {
  addVectors,
  axisQuaternion,
  multiplyQuaternions,
  normalizeQuaternion,
  type Quaternion,
  quaternionFromEulerDeg,
  rotateByQuaternion,
  subtractVectors,
  type Vector3,
} from "../../protocol/math.ts";

/** A place and a direction in the working plane: metres and degrees. */
export interface PlanePose {
  x: number;
  y: number;
  angleDeg: number;
}

/** A place and a direction in the scene. */
export interface Pose {
  position: Vector3;
  rotation: Quaternion;
}

type Point = MechanismPointRef["point"];

export const mechanismPointsByType: Readonly<Record<MechanismPartType, readonly Point[]>> = {
  support: ["pin"],
  link: ["a", "m", "b"],
  slider: ["pin"],
};

/** Where a part's points are in its own frame. */
export function partPoints({
  type,
  length = 0,
}: Pick<MechanismPart, "type" | "length">): Map<Point, [x: number, y: number]> {
  if (type !== "link") return new Map([["pin", [0, 0]]]);
  return new Map([
    ["a", [0, 0]],
    ["m", [length / 2, 0]],
    ["b", [length, 0]],
  ]);
}

export function findPlane(
  { planes }: Pick<MechanismBuilderTask, "planes">,
  id: string,
): WorkingPlane | undefined {
  return planes.find(plane => plane.id === id);
}

/** Where the plane is in the scene; the scene's own XY plane when there is none. */
export function planeFrame(plane: WorkingPlane | undefined): Pose {
  const { position = [0, 0, 0], rotation } = plane?.frame ?? {};
  return { position: [...position], rotation: frameRotation(rotation) };
}

function frameRotation(rotation: WorkingPlane["frame"]["rotation"]): Quaternion {
  if (!rotation) return [0, 0, 0, 1];
  if ("quaternion" in rotation) return normalizeQuaternion(rotation.quaternion);
  return quaternionFromEulerDeg(rotation.eulerDeg);
}

/** The pose in the scene of something that lies in the plane. */
export function placeOnPlane(
  { position, rotation }: Pose,
  id: string,
  x: number,
  y: number,
  angleDeg: number,
): Pose & { id: string } {
  return {
    id,
    position: addVectors(position, rotateByQuaternion(rotation, [x, y, 0])),
    rotation: multiplyQuaternions(rotation, axisQuaternion(2, angleDeg)),
  };
}

/** The reverse of `placeOnPlane`. */
export function planePose(frame: Pose, pose: Pose): PlanePose {
  const [qx, qy, qz, qw] = frame.rotation;
  const back: Quaternion = [-qx, -qy, -qz, qw];
  const [x, y] = rotateByQuaternion(back, subtractVectors(pose.position, frame.position));
  const [, , z, w] = multiplyQuaternions(back, pose.rotation);
  return { x, y, angleDeg: (2 * Math.atan2(z, w) * 180) / Math.PI };
}

/** Where a part's point is in the scene when the part has this pose. */
export function pointWorldPosition(
  part: Pick<MechanismPart, "type" | "length">,
  point: string,
  { position, rotation }: Pose,
): Vector3 {
  const [x, y] = partPoints(part).get(point as Point) ?? [0, 0];
  return addVectors(position, rotateByQuaternion(rotation, [x, y, 0]));
}
