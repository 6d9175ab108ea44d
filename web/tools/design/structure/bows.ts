import type { StructureIssue } from "../../../../core/src/engines/structures/analysis.ts";
import type { StructureMember } from "../../../../core/src/engines/structures/document.ts";
import type { Point } from "../../boards/boxes.ts";

/** How a buckled bar has bent: the control point of its curve, and the middle of the curve. */
export interface Bow {
  turn: Point;
  middle: Point;
}

export const halfWay = (a: Point, b: Point): Point => [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2];

/** The way along a bar from one share of it to another, straight or over as many pieces as it bends. */
export function wayAlong(
  from: Point,
  to: Point,
  bow: Bow | undefined,
  [start, end]: readonly [number, number] = [0, 1],
): Point[] {
  const [turnX, turnY] = bow?.turn ?? halfWay(from, to);
  const pieces = bow ? 8 : 1;
  return Array.from({ length: pieces + 1 }, (_, i): Point => {
    const t = start + ((end - start) * i) / pieces;
    const on = (a: number, turn: number, b: number) =>
      (1 - t) * (1 - t) * a + 2 * t * (1 - t) * turn + t * t * b;
    return [on(from[0], turnX, to[0]), on(from[1], turnY, to[1])];
  });
}

/** The curves of the buckled bars, by bar id, with y down. All bend away from the truss's middle. */
export function bowsOf(
  issues: readonly StructureIssue[],
  members: readonly StructureMember[],
  places: ReadonlyMap<string, Point>,
): Map<string, Bow> {
  const nodes = [...places.values()];
  const mean = (i: 0 | 1) => nodes.reduce((sum, place) => sum + place[i], 0) / nodes.length;
  const [centreX, centreY] = [mean(0), mean(1)];
  const bows = new Map<string, Bow>();
  for (const { code, member: id } of issues) {
    const member = members.find(one => one.id === id);
    const [a, b] = [places.get(member?.a ?? ""), places.get(member?.b ?? "")];
    if (code !== "buckling" || !a || !b) continue;
    const [dx, dy] = [b[0] - a[0], b[1] - a[1]];
    const [x, y] = halfWay(a, b);
    const outward = (y - centreY) * dx - (x - centreX) * dy;
    // a bar through the middle of the truss bends to the right or upwards
    const throughMiddle = Math.abs(outward) < 1e-6 * (dx * dx + dy * dy);
    const side = throughMiddle ? (Math.abs(dx) > Math.abs(dy) ? -dx : -dy) : outward;
    const bend = 0.12 * Math.sign(side);
    bows.set(id, {
      turn: [x - 2 * bend * dy, y + 2 * bend * dx],
      middle: [x - bend * dy, y + bend * dx],
    });
  }
  return bows;
}
