import { distanceToSegment } from "../../protocol/math.ts";
import type { RobotField, RobotObstacle, RobotParts } from "./document.ts";

/** Direction components up to this count as 0. */
const parallel = 1e-12;

/** The radius of the disc that stands for a robot in collisions. */
export function robotRadius({ length, width }: RobotParts["chassis"]): number {
  return Math.sqrt(length * length + width * width) / 2;
}

/** The distance from a disc to a box; negative when they overlap. */
export function obstacleClearance(x: number, y: number, radius: number, box: RobotObstacle) {
  const dx = Math.max(box.x - x, 0, x - (box.x + box.w));
  const dy = Math.max(box.y - y, 0, y - (box.y + box.h));
  return Math.sqrt(dx * dx + dy * dy) - radius;
}

/** Whether a disc overlaps a wall or an obstacle. Touching one is allowed. */
export function robotBlocked(x: number, y: number, radius: number, field: RobotField): boolean {
  return (
    x - radius < 0 ||
    y - radius < 0 ||
    x + radius > field.width ||
    y + radius > field.height ||
    (field.obstacles ?? []).some(box => obstacleClearance(x, y, radius, box) < 0)
  );
}

/**
 * The distance from a place to the next wall or obstacle in a direction, but at most `range`.
 * `angle` is in radians from +x.
 */
export function rayDistance(
  x: number,
  y: number,
  angle: number,
  range: number,
  { width, height, obstacles = [] }: RobotField,
): number {
  const [dx, dy] = [Math.cos(angle), Math.sin(angle)];
  const toWall = (from: number, direction: number, size: number) => {
    if (direction > parallel) return (size - from) / direction;
    return direction < -parallel ? -from / direction : Number.POSITIVE_INFINITY;
  };
  let distance = Math.min(range, toWall(x, dx, width), toWall(y, dy, height));
  for (const box of obstacles) {
    const [enterX, leaveX] = crossing(x, dx, box.x, box.x + box.w);
    const [enterY, leaveY] = crossing(y, dy, box.y, box.y + box.h);
    const enter = Math.max(enterX, enterY);
    const leave = Math.min(leaveX, leaveY);
    if (enter <= leave && leave >= 0) distance = Math.min(distance, Math.max(0, enter));
  }
  return Math.max(0, distance);
}

/** The stretch of a ray on which one of its coordinates lies between two bounds. */
function crossing(from: number, direction: number, low: number, high: number): [number, number] {
  if (Math.abs(direction) < parallel) {
    const inside = from >= low && from <= high;
    return inside ? [-Infinity, Infinity] : [Infinity, -Infinity];
  }
  const [a, b] = [(low - from) / direction, (high - from) / direction];
  return a < b ? [a, b] : [b, a];
}

/** Whether a place lies on one of the floor's lines. */
export function onLine(x: number, y: number, { lines = [] }: RobotField): boolean {
  return lines.some(({ width, points }) =>
    points.some((end, i) => {
      const start = points[i - 1];
      return start !== undefined && distanceToSegment([x, y], start, end) <= width / 2;
    }),
  );
}
