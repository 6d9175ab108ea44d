import type { CopperLayer, PcbComponent, PcbDesign, PcbFootprint } from "./document.ts";

/** A pad in board coordinates. */
export interface BoardPad {
  /** "component.pad" */
  ref: string;
  component: string;
  pad: string;
  x: number;
  y: number;
  shape: "rect" | "round";
  w: number;
  h: number;
  /** Null for a surface pad, which has copper on the top layer only. */
  drill: number | null;
  layers: CopperLayer[];
}

/** The pads of all placed components, in document order. */
export function boardPads(design: PcbDesign): BoardPad[] {
  const footprints = footprintsById(design);
  return design.components.flatMap(component =>
    (footprints.get(component.footprint)?.pads ?? []).map((pad): BoardPad => {
      const [dx, dy] = turn(pad.x, pad.y, component.rotation);
      const upright = isUpright(component);
      return {
        ref: `${component.id}.${pad.id}`,
        component: component.id,
        pad: pad.id,
        x: component.x + dx,
        y: component.y + dy,
        shape: pad.shape,
        w: upright ? pad.w : pad.h,
        h: upright ? pad.h : pad.w,
        drill: pad.drill ?? null,
        layers: pad.drill === undefined ? ["top"] : ["top", "bottom"],
      };
    }),
  );
}

/** The centre and half sizes of a component's body, or null when its footprint doesn't exist. */
export function componentBounds(
  design: PcbDesign,
  component: PcbComponent,
): { cx: number; cy: number; hw: number; hh: number } | null {
  const footprint = design.footprints.find(({ id }) => id === component.footprint);
  if (!footprint) return null;
  const [halfWidth, halfHeight] = [footprint.body.w / 2, footprint.body.h / 2];
  const upright = isUpright(component);
  return {
    cx: component.x,
    cy: component.y,
    hw: upright ? halfWidth : halfHeight,
    hh: upright ? halfHeight : halfWidth,
  };
}

function footprintsById(design: PcbDesign): Map<string, PcbFootprint> {
  const footprints = new Map<string, PcbFootprint>();
  for (const footprint of design.footprints) {
    if (!footprints.has(footprint.id)) footprints.set(footprint.id, footprint);
  }
  return footprints;
}

function isUpright({ rotation }: PcbComponent): boolean {
  return rotation !== 90 && rotation !== 270;
}

/** Clockwise as seen on the screen, whose y points down. */
function turn(x: number, y: number, degrees: number): [number, number] {
  switch (degrees) {
    case 90:
      return [-y, x];
    case 180:
      return [-x, -y];
    case 270:
      return [y, -x];
    default:
      return [x, y];
  }
}
