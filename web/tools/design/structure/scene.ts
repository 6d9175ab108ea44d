import type { VisualShape } from "../../../../core/src/documents/scene.ts";
import { fromEachThing } from "../../../../core/src/engines/designLists.ts";
import type { StructureReport } from "../../../../core/src/engines/structures/analysis.ts";
import type {
  StructureDesign,
  StructureMember,
  TrussList,
} from "../../../../core/src/engines/structures/document.ts";
import { entryOf } from "../../../../core/src/protocol/entries.ts";
import type { ResolvedVisual } from "../../../../core/src/run/resolve.ts";
import type { Point } from "../../boards/boxes.ts";
import {
  box,
  cylinder,
  type DesignScene,
  designScene,
  frontView,
  mainView,
  rangeOf,
  solid,
  standOut,
  surface,
  toDegrees,
} from "../../stage/scenes.ts";
import { bowsOf, wayAlong } from "./bows.ts";

/** Scene metres across; a longer truss is drawn smaller. */
const widest = 10;
/** The lowest node's height above the ground. */
const lift = 0.5;

const materials = [
  surface("ground", [0.72, 0.74, 0.7], 0, 0.95),
  surface("ghost", [0.62, 0.64, 0.68], 0, 0.9),
  surface("node", [0.2, 0.22, 0.26], 0.5, 0.4),
  surface("support", [0.38, 0.4, 0.44], 0.2, 0.6),
  surface("tension", [0.85, 0.22, 0.18], 0.3, 0.5),
  surface("compression", [0.18, 0.38, 0.85], 0.3, 0.5),
  surface("idle", [0.6, 0.6, 0.62], 0.3, 0.5),
  surface("failed", [0.45, 0.02, 0.02], 0.2, 0.4),
  surface("load", [0.95, 0.6, 0.1], 0, 0.5),
];

/**
 * The truss standing in the scene's xy plane: in the colours of its materials, or with a report in
 * those of its forces and bent by the report's `deformationScale`.
 */
export function trussScene(
  design: StructureDesign,
  low = false,
  report: { state: StructureReport } | null = null,
): DesignScene {
  const { nodes, members } = design;
  const [x0, x1] = rangeOf(
    nodes.map(({ x }) => x),
    [0, 4],
  );
  const [y0, y1] = rangeOf(
    nodes.map(({ y }) => y),
    [0, 2],
  );
  const span = Math.max(x1 - x0, y1 - y0, 1);
  const scale = span > widest ? widest / span : 1;
  // nodes are drawn large enough to be seen on a long bridge
  const size = Math.max(scale, 0.4);
  const place = ([x, y]: Point): [number, number, number] => [
    (x - (x0 + x1) / 2) * scale,
    (y - y0) * scale + lift,
    0,
  ];

  const state = report?.state;
  const magnified = Math.max(state?.deformationScale ?? 0, 0);
  const colours = [...new Set(members.map(member => memberMaterial(member, state)))];
  const designed = new Map(nodes.map(({ id, x, y }): [string, Point] => [id, [x, y]]));
  const drawn = new Map(
    nodes.map(({ id, x, y }): [string, Point] => {
      const { dx, dy } = entryOf(state?.nodes, id) ?? { dx: 0, dy: 0 };
      return [id, [x + magnified * dx, y + magnified * dy]];
    }),
  );

  // buckled bars bend as in the drawing, whose y axis points down
  const flipped = ([x, y]: Point): Point => [x, -y];
  const bows = bowsOf(
    state?.issues ?? [],
    members,
    new Map([...drawn].map(([id, point]) => [id, flipped(point)])),
  );

  const wayOf = ({ id, a, b }: StructureMember): Point[] => {
    const [from, to] = [drawn.get(a), drawn.get(b)];
    return from && to ? wayAlong(flipped(from), flipped(to), bows.get(id)).map(flipped) : [];
  };

  // lifts the truss so that its deformed shape, with its bent bars, stays above the ground
  const outline = [...drawn.values(), ...members.flatMap(wayOf)];
  const ground = Math.min(0.2, ...outline.map(point => place(point)[1] - 0.15));

  /**
   * A bar between two points of the design; its thickness and its distance from the wall are in
   * scene metres. A piece of a bent bar overlaps the next ones, or gaps would open between them.
   */
  const bar = (
    id: string,
    material: string,
    p: Point | undefined,
    q: Point | undefined,
    thickness: number,
    { inFront = 0, bent = false } = {},
  ): ResolvedVisual[] => {
    if (!p || !q) return [];
    const length = Math.hypot(q[0] - p[0], q[1] - p[1]) * scale;
    if (length < 1e-9) return [];
    const middle = place([(p[0] + q[0]) / 2, (p[1] + q[1]) / 2]);
    middle[2] = inFront;
    const slope = toDegrees(Math.atan2(q[1] - p[1], q[0] - p[0]));
    if (low) {
      const long = bent ? length + 0.06 * thickness : length;
      const depth = standOut(thickness, Math.max(0, colours.indexOf(material)));
      return [solid(id, material, box(long, thickness, depth), middle, [0, 0, slope])];
    }
    const radius = thickness / 2;
    const shape: VisualShape = bent
      ? { type: "capsule", radius, height: length + thickness }
      : cylinder(radius, length);
    return [solid(id, material, shape, middle, [0, 0, slope - 90])];
  };

  // the arrow is no longer than the bars: it would hide a small truss, such as a bicycle
  const longest = Math.max(
    ...members.map(({ a, b }) => {
      const [from, to] = [designed.get(a), designed.get(b)];
      return from && to ? Math.hypot(to[0] - from[0], to[1] - from[1]) * scale : 0;
    }),
  );
  const arrow = longest > 0 ? Math.min(0.7, 0.6 * longest) : 0.7;
  const barb = 0.4 * arrow;

  const parts = fromEachThing<StructureDesign, ResolvedVisual[], TrussList>(design, {
    members(member) {
      const { id, a, b, area } = member;
      const thickness = Math.min(0.2, 0.05 + Math.sqrt(area) / 400) * size;
      const material = memberMaterial(member, state);
      const way = wayOf(member);
      const bent = bows.has(id);
      const pieces = way.slice(1).flatMap((end, i) => {
        const name = i > 0 ? `v_${id}_bend${i}` : `v_${id}`;
        return bar(name, material, way[i], end, thickness, { bent });
      });
      if (magnified === 0 || low) return pieces;
      const before = [designed.get(a), designed.get(b)] as const;
      return [...pieces, ...bar(`v_${id}_ghost`, "ghost", ...before, 0.35 * thickness)];
    },
    nodes({ id }) {
      const point = drawn.get(id);
      if (!point || low) return [];
      return [solid(`v_node_${id}`, "node", { type: "sphere", radius: 0.07 * size }, place(point))];
    },
    supports({ node, type }) {
      const point = designed.get(node);
      if (!point) return [];
      const [x, y] = place(point);
      const n = 0.16 * size;
      const id = `v_sup_${node}`;
      if (type === "guide") {
        return [solid(id, "support", box(n, 1.6 * n, 1.6 * n), [x - n, y, 0])];
      }
      const sign = [solid(id, "support", box(1.4 * n, 1.2 * n, 1.6 * n), [x, y - 0.75 * n, 0])];
      if (type === "roller") {
        const plate = box(2 * n, 0.12 * n, 1.8 * n);
        sign.push(solid(`${id}_plate`, "support", plate, [x, y - 1.42 * n, 0]));
      }
      const high = y - 1.48 * n - ground;
      if (high > 0) {
        const pier = box(2 * n, high, 1.8 * n);
        sign.push(solid(`${id}_pier`, "ground", pier, [x, ground + high / 2, 0]));
      }
      return sign;
    },
    loads({ node, fx, fy }) {
      const tip = drawn.get(node);
      if (!tip || Math.hypot(fx, fy) < 1e-9) return [];
      const against = Math.atan2(-fy, -fx);
      const stroke = (id: string, turn: number, length: number) => {
        const [dx, dy] = [Math.cos(against + turn), Math.sin(against + turn)];
        const tail: Point = [tip[0] + (dx * length) / scale, tip[1] + (dy * length) / scale];
        return bar(id, "load", tail, tip, 0.04, { inFront: 0.15 });
      };
      return [
        ...stroke(`v_load_${node}`, 0, arrow),
        ...stroke(`v_load_${node}_a`, 0.6, barb),
        ...stroke(`v_load_${node}_b`, -0.6, barb),
      ];
    },
  });

  const width = Math.max((x1 - x0) * scale, 2);
  const height = Math.max((y1 - y0) * scale, 1);
  return designScene({
    materials: [
      ...materials,
      ...design.materials.map(({ id, color = [0.55, 0.58, 0.62] }) =>
        surface(`m_${id}`, color, 0.3, 0.5),
      ),
    ],
    visuals: [
      solid("ground", "ground", box((x1 - x0 + 2) * scale, 0.2, 2.2), [0, ground - 0.1, 0]),
      ...parts.flat(),
    ],
    views: [
      mainView([0.35 * width, 0.9 * height + 1, 1.05 * width + 1.5], [0, 0.45 * height + 0.5, 0]),
      frontView([0, 0.5 * height + 0.5], 0.7 * Math.max(width, height) + 0.5),
    ],
  });
}

function memberMaterial({ id, material }: StructureMember, state?: StructureReport): string {
  if (!state) return `m_${material}`;
  const { force = 0, utilization = 0 } = entryOf(state.members, id) ?? {};
  if (utilization > 1) return "failed";
  if (force > 1e-6) return "tension";
  return force < -1e-6 ? "compression" : "idle";
}
