import type { VisualShape } from "../../../../core/src/documents/scene.ts";
import { fromEachThing } from "../../../../core/src/engines/designLists.ts";
import type {
  CopperLayer,
  PcbComponent,
  PcbDesign,
  PcbPlacedList,
} from "../../../../core/src/engines/pcb-design/document.ts";
import {
  type BoardPad,
  boardPads,
  componentBounds,
} from "../../../../core/src/engines/pcb-design/placement.ts";
import type { Vector3 } from "../../../../core/src/protocol/math.ts";
import type { ResolvedVisual } from "../../../../core/src/run/resolve.ts";
import {
  box,
  cylinder,
  type DesignScene,
  designScene,
  mainView,
  simplified,
  solid,
  surface,
  toDegrees,
  topView,
} from "../../stage/scenes.ts";

/** Scene metres per millimetre of the board: a board is drawn ten times its size. */
const scale = 0.01;
/** Millimetres; real copper is too thin to see. */
const copperThickness = 0.12;

const materials = [
  surface("fr4", [0.11, 0.42, 0.27], 0, 0.85),
  surface("cu_top", [0.85, 0.5, 0.25], 0.7, 0.35),
  surface("cu_bottom", [0.35, 0.5, 0.85], 0.5, 0.4),
  surface("pad", [0.85, 0.72, 0.4], 0.8, 0.3),
  surface("hole", [0.05, 0.08, 0.06], 0, 1),
  surface("resistor", [0.83, 0.74, 0.55], 0.1, 0.6),
  surface("capacitor", [0.75, 0.55, 0.3], 0.1, 0.6),
  surface("led", [0.9, 0.15, 0.12], 0.1, 0.25),
  surface("chip", [0.12, 0.12, 0.13], 0.2, 0.5),
  surface("connector", [0.15, 0.15, 0.17], 0.1, 0.6),
  surface("button", [0.35, 0.35, 0.38], 0.2, 0.5),
  surface("cap", [0.85, 0.25, 0.2], 0.1, 0.5),
  surface("generic", [0.5, 0.5, 0.55], 0.1, 0.6),
];

interface FootprintLook {
  material: string;
  round?: boolean;
  /** Millimetres by which the body is smaller than the outline on each side. */
  inset?: number;
}

const plainLook: FootprintLook = { material: "generic" };

const footprintLooks: ReadonlyMap<string, FootprintLook> = new Map([
  ["resistor", { material: "resistor" }],
  ["capacitor", { material: "capacitor" }],
  ["led", { material: "led", round: true }],
  ["chip", { material: "chip", inset: 0.2 }],
  ["connector", { material: "connector" }],
  ["battery", { material: "connector" }],
  ["button", { material: "button" }],
  ["transistor", { material: "chip", round: true }],
  ["diode", { material: "chip" }],
]);

/** The board with its copper and its components, lying on the ground of the scene. */
export function pcbScene(design: PcbDesign, low = false): DesignScene {
  const { board, rules } = design;
  const { width, height, thickness = 1.6 } = board;
  const copperHeight = (thickness + copperThickness) / 2;
  const drilled = thickness + 2 * copperThickness;

  // from here on everything is in millimetres of the board, which `part` turns into the scene's metres
  const part = (
    id: string,
    material: string,
    shape: VisualShape,
    [x, y, above]: Vector3,
    yaw = 0,
  ): ResolvedVisual =>
    solid(
      id,
      material,
      scaled(simplified(shape, low)),
      [(x - width / 2) * scale, above * scale, (y - height / 2) * scale],
      [0, yaw, 0],
    );

  const side = (layer: CopperLayer) => (layer === "bottom" ? -1 : 1);

  const padParts = ({ ref, x, y, shape, w, h, drill, layers }: BoardPad) => {
    const id = ref.replace(".", "_");
    const copper =
      shape === "round" ? cylinder(w / 2, copperThickness) : box(w, copperThickness, h);
    const parts = layers
      .filter(layer => rules.layers.includes(layer))
      .map(layer =>
        // slightly above the traces that end on it, so that the surfaces don't flicker
        part(`v_pad_${id}_${layer}`, "pad", copper, [x, y, side(layer) * (copperHeight + 0.01)]),
      );
    if (drill !== null && !low) {
      parts.push(part(`v_hole_${id}`, "hole", cylinder(drill / 2, drilled + 0.04), [x, y, 0]));
    }
    return parts;
  };

  const bodyParts = (component: PcbComponent) => {
    const bounds = componentBounds(design, component);
    const footprint = design.footprints.find(({ id }) => id === component.footprint);
    if (!bounds || !footprint) return [];
    const { cx, cy, hw, hh } = bounds;
    const { body, pads } = footprint;
    let look = footprintLooks.get(body.look ?? "") ?? plainLook;
    if (look.round && pads.length === 1) {
      // a screw: the pad's rim is seen around its head
      look = { material: "generic", round: true, inset: 0.3 * Math.min(hw, hh) };
    }
    const { material, round, inset = 0 } = look;
    const base = thickness / 2 + copperThickness;
    const shape = round
      ? cylinder(Math.min(hw, hh) - inset, body.height)
      : box(2 * (hw - inset), body.height, 2 * (hh - inset));
    const parts = [part(`v_${component.id}`, material, shape, [cx, cy, base + body.height / 2])];
    if (body.look === "button" && !low) {
      const cap = cylinder(0.55 * Math.min(hw, hh), 1.2);
      parts.push(part(`v_${component.id}_cap`, "cap", cap, [cx, cy, base + body.height + 0.6]));
    }
    return parts;
  };

  const pads = boardPads(design);
  const placed = fromEachThing<PcbDesign, ResolvedVisual[], PcbPlacedList>(design, {
    traces: ({ id, layer, width: wide, points }) =>
      points.slice(1).flatMap(([bx, by], i) => {
        const [ax, ay] = points[i]!;
        const length = Math.hypot(bx - ax, by - ay);
        if (length < 1e-9) return [];
        return part(
          `v_${id}_${i}`,
          `cu_${layer}`,
          box(length + wide, copperThickness, wide),
          [(ax + bx) / 2, (ay + by) / 2, side(layer) * copperHeight],
          toDegrees(-Math.atan2(by - ay, bx - ax)),
        );
      }),
    components: component => [
      ...pads.filter(pad => pad.component === component.id).flatMap(padParts),
      ...bodyParts(component),
    ],
    vias: ({ id, x, y, drill, diameter }) => {
      const copper = part(`v_${id}`, "pad", cylinder(diameter / 2, drilled + 0.02), [x, y, 0]);
      const hole = cylinder(drill / 2, drilled + 0.06);
      return [copper, part(`v_${id}_hole`, "hole", hole, [x, y, 0])];
    },
  });

  const reach = Math.max(width, height) * scale;
  return designScene({
    onBoard: true,
    materials,
    visuals: [
      part("board", "fr4", box(width, thickness, height), [width / 2, height / 2, 0]),
      ...placed.flat(),
    ],
    views: [
      mainView([0, 1.05 * reach, 0.95 * reach], [0, 0, 0.05 * reach]),
      topView([0, 0], height * scale + 0.05),
    ],
  });
}

function scaled(shape: VisualShape): VisualShape {
  if (shape.type === "box") {
    const [x, y, z] = shape.size;
    return box(x * scale, y * scale, z * scale);
  }
  if (shape.type === "cylinder") return cylinder(shape.radius * scale, shape.height * scale);
  return shape;
}
