import type { LogicDesign, LogicDesignWire } from "../../lesson/builderTasks.ts";
import {
  type BoardPoint,
  logicHalfExtents,
  logicPortHeading,
  logicPortPosition,
} from "./geometry.ts";
import { type LogicOffer, logicPartPorts, logicPartType } from "./offer.ts";

const stub = 0.25; // how far a wire runs straight out of a port
const clearance = 0.5; // between a part and a wire that passes it
const tolerance = 1e-9;

/**
 * Returns the corners of a wire from its output port to its input port, with right angles only. The
 * list is empty when one of the wire's parts is missing.
 */
export function routeLogicWire(
  design: LogicDesign,
  offer: LogicOffer,
  { from, to }: Pick<LogicDesignWire, "from" | "to">,
): BoardPoint[] {
  const [source, target] = [from, to].map(end => design.parts.find(part => part.id === end.part));
  const sourceType = source && logicPartType(offer, source);
  const targetType = target && logicPartType(offer, target);
  if (!sourceType || !targetType) return [];

  const start = logicPortPosition(sourceType, source, from.port);
  const end = logicPortPosition(targetType, target, to.port);
  const leaving = logicPortHeading(sourceType, source, from.port);
  const entering = logicPortHeading(targetType, target, to.port);
  // the stubs of neighbouring inputs differ, so that their wires don't run on one line
  const input = Math.max(0, logicPartPorts(targetType, target).in.indexOf(to.port));
  const out = move(start, leaving, stub);
  const into = move(end, entering, stub * (1 + input));

  // u is the axis along which the wire leaves, v the other one
  const [u, v] = leaving[0] !== 0 ? ([0, 1] as const) : ([1, 0] as const);
  const at = (alongU: number, alongV: number): BoardPoint =>
    u === 0 ? [alongU, alongV] : [alongV, alongU];

  let corners: BoardPoint[];
  if (entering[u] === 0) {
    const corner = at(end[u], start[v]);
    const direct =
      ahead(start, corner, leaving) >= -tolerance && ahead(end, corner, entering) >= -tolerance;
    corners = direct ? [corner] : [out, at(out[u], into[v]), into];
  } else if (entering[u] === leaving[u]) {
    const far = leaving[u] > 0 ? Math.max(out[u], into[u]) : Math.min(out[u], into[u]);
    corners = [out, at(far, out[v]), at(far, into[v]), into];
  } else if (ahead(start, end, leaving) > tolerance) {
    const jog = ahead(out, into, leaving) >= 0 ? into[u] : (start[u] + end[u]) / 2;
    corners = [at(jog, start[v]), at(jog, end[v])];
  } else {
    // the input lies behind: pass between the two parts, or beyond both
    const axis = v === 0 ? "x" : "y";
    const spans = [
      { centre: source[axis], half: logicHalfExtents(sourceType, source)[axis] },
      { centre: target[axis], half: logicHalfExtents(targetType, target)[axis] },
    ].sort((a, b) => a.centre - b.centre);
    const [near, far] = spans as [(typeof spans)[0], (typeof spans)[0]];
    const gap = [near.centre + near.half, far.centre - far.half] as const;
    const pass =
      gap[0] < gap[1] ? (gap[0] + gap[1]) / 2 : Math.max(gap[0], far.centre + far.half) + clearance;
    corners = [out, at(out[u], pass), at(into[u], pass), into];
  }
  return straighten([start, ...corners, end]);
}

function move([x, y]: BoardPoint, [dx, dy]: BoardPoint, distance: number): BoardPoint {
  return [x + dx * distance, y + dy * distance];
}

/** How far `to` lies beyond `from` in a direction. */
function ahead(from: BoardPoint, to: BoardPoint, [dx, dy]: BoardPoint): number {
  return (to[0] - from[0]) * dx + (to[1] - from[1]) * dy;
}

/** Drops the points that repeat the one before or that lie within a straight run. */
function straighten(points: BoardPoint[]): BoardPoint[] {
  const same = (a: number, b: number) => Math.abs(a - b) <= tolerance;
  const kept: BoardPoint[] = [];
  for (const point of points) {
    const [before, last] = [kept.at(-2), kept.at(-1)];
    if (last && same(last[0], point[0]) && same(last[1], point[1])) continue;
    const straight = (axis: 0 | 1) =>
      before && last && same(before[axis], last[axis]) && same(last[axis], point[axis]);
    if (straight(0) || straight(1)) kept.pop();
    kept.push(point);
  }
  return kept;
}
