import type { StructureDesign } from "../../../../core/src/engines/structures/document.ts";
import type { Point } from "../../boards/boxes.ts";
import { textWidth } from "../labels.ts";
import { freeSide, placesOf, signSize, type TrussTexts, textSize } from "./trussLayout.ts";

const lowBoard = 220; // px
const longest = 46; // px, of a force arrow

interface Margins {
  /** The length of force arrows. On a low board they are shorter. */
  arrow: number;
  top: number;
  side: number;
  bottom: number;
}

/** The pixels that supports, arrows and their texts need around a truss on a board of this size. */
export function trussMargins(
  design: StructureDesign,
  bounds: readonly [x0: number, y0: number, x1: number, y1: number],
  [width, height]: readonly [width: number, height: number],
  words: Pick<TrussTexts, "force">,
): Margins {
  // too low for texts above and below the arrows
  const low = height < lowBoard;
  const arrow = Math.min(Math.max(0.13 * height, 20), longest);
  const bottom = signSize * 1.7 + arrow + (low ? 8 : 24);

  const [x0, y0, x1, y1] = bounds;
  const places = placesOf(design);
  const perPixel = Math.max((y1 - y0) / Math.max(height - bottom, 1), (x1 - x0) / width);
  const free = (metres: number) => (perPixel > 0 ? metres / perPixel : 0);
  let [above, aside] = [0, 0];
  for (const { node, fx, fy } of design.loads) {
    const place = places.get(node);
    const size = Math.hypot(fx, fy);
    if (!place || size < 1e-9) continue;
    const force: Point = [fx, -fy];
    const way = freeSide(node, force, design, places) === "before" ? -1 : 1;
    const [ux, uy] = [(way * fx) / size, (-way * fy) / size];
    above = Math.max(above, -uy * (arrow + (low ? 12 : 30)) - free(place[1] - y0));
    const text = textWidth(words.force(size), textSize);
    const edge = ux < 0 ? place[0] - x0 : x1 - place[0];
    if (Math.abs(ux) > 0.7) aside = Math.max(aside, arrow + text + 20 - free(edge));
  }
  const { supports } = design;
  for (const { node, type } of supports) {
    const place = places.get(node);
    const lifts = type !== "guide" && freeSide(node, [0, -1], design, places) === "beyond";
    if (!place || !lifts) continue;
    above = Math.max(above, 1.55 * signSize + arrow + 20 - free(place[1] - y0));
  }
  // two supports that can't give way sideways may be pushed apart
  const pushed = supports.length === 2 && supports.every(({ type }) => type !== "roller");
  return {
    arrow,
    bottom,
    top: Math.max(Math.min(36, 0.12 * height), above),
    side: Math.max(36, aside, pushed ? arrow + signSize + 24 : 0),
  };
}
