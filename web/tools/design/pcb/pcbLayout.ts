import type { PcbComponent, PcbDesign } from "../../../../core/src/engines/pcb-design/document.ts";
import type { Airwire, DrcIssue } from "../../../../core/src/engines/pcb-design/issues.ts";
import {
  type BoardPad,
  componentBounds,
} from "../../../../core/src/engines/pcb-design/placement.ts";
import { clamp } from "../../../../core/src/protocol/math.ts";
import {
  type Box,
  boxAround,
  boxesAlong,
  boxOfAll,
  overlap,
  type Point,
  type Sheet,
} from "../../boards/boxes.ts";
import { chooseLabelBox, LabelRoom, near } from "../../boards/labelRoom.ts";

/** A board with what its check has found, as far as that is shown. */
export interface ShownBoard {
  readonly design: PcbDesign;
  readonly pads: readonly BoardPad[];
  readonly airwires: readonly Airwire[];
  readonly issues: readonly DrcIssue[];
  nameOf(component: string): string;
}

/** All that is written and marked on the drawing of a board, each thing at its place. */
export interface PcbLayout {
  readonly names: { readonly size: number; readonly placed: readonly PlacedName[] };
  readonly airwires: readonly { net: string; from: Point; to: Point }[];
  readonly marks: readonly PlacedMark[];
}

export interface PlacedName {
  component: string;
  text: string;
  room: Box;
}

/** A ring around a fault. Of faults at one place the first has a warning sign beside its ring. */
export interface PlacedMark {
  /** The fault's place in the list of the check. */
  issue: number;
  severity: DrcIssue["severity"];
  at: Point;
  ring: number;
  sign?: { at: Point; r: number };
}

/** A missing connection is shown by its airwire. */
const unmarked: ReadonlySet<string> = new Set(["unrouted_net", "unconnected_pad"]);

export function layOutBoard(shown: ShownBoard, sheet: Sheet): PcbLayout {
  const names = placeNames(shown, sheet);
  const places = new Map(shown.pads.map(({ ref, x, y }): [string, Point] => [ref, [x, y]]));
  return {
    names,
    airwires: shown.airwires.flatMap(({ net, from, to }) => {
      // the pads may have moved since the check
      const [a, b] = [places.get(from), places.get(to)];
      return a && b ? { net, from: a, to: b } : [];
    }),
    marks: placeMarks(
      shown,
      names.placed.map(({ room }) => room),
      sheet,
    ),
  };
}

/** Everything there is to see: the board, and the components and pads that reach beyond it. */
export function boardExtent(design: PcbDesign, pads: readonly BoardPad[]): Box {
  const { width, height } = design.board;
  const board = { x0: 0, y0: 0, x1: width, y1: height };
  return boxOfAll([board, ...bodiesOf(design).map(({ box }) => box), ...pads.map(padBox)]);
}

const padBox = ({ x, y, w, h }: BoardPad): Box => boxAround([x, y], w / 2, h / 2);

const bodiesOf = (design: PcbDesign): { component: PcbComponent; box: Box }[] =>
  design.components.flatMap(component => {
    const bounds = componentBounds(design, component);
    if (!bounds) return [];
    return { component, box: boxAround([bounds.cx, bounds.cy], bounds.hw, bounds.hh) };
  });

/**
 * The components' names, inside them or beside them where there is room. Without room the short
 * designator is shown. When zoomed out there are no names.
 */
function placeNames(
  { design, pads, nameOf }: ShownBoard,
  { pixel }: Pick<Sheet, "pixel">,
): PcbLayout["names"] {
  const size = Math.min(12 * pixel, 1.9);
  if (size < 8 * pixel) return { size, placed: [] };
  const { width, height } = design.board;
  // the print is white: beside the board nobody could read it
  const frame = { x0: 0, y0: 0, x1: width, y1: height };
  const bodies = bodiesOf(design);
  const copper = design.traces.flatMap(({ points, width }) => boxesAlong(points, width / 2, size));
  const taken = [...pads.map(padBox), ...bodies.map(({ box }) => box), ...copper];
  const placed = bodies.map(({ component: { id, label }, box }): PlacedName => {
    const place = (text: string) => {
      const [w, h] = [0.32 * size * text.length, 0.55 * size];
      const rooms = placesAt(box, w, h, size, frame).map(spot => boxAround(spot, w, h));
      const others = near(rooms, taken).filter(other => other !== box);
      const room = rooms[chooseLabelBox(rooms, others, frame)] ?? box;
      const covered = others.reduce((sum, other) => sum + overlap(room, other), 0);
      return { component: id, text, room, fits: covered < 0.04 * w * h };
    };
    const full = place(nameOf(id));
    const { fits: _, ...name } = full.fits || label === undefined ? full : place(label);
    taken.push(name.room);
    return name;
  });
  return { size, placed };
}

/** Where a name of those half sizes may stand at a component's body. */
function placesAt({ x0, y0, x1, y1 }: Box, w: number, h: number, size: number, frame: Box) {
  const [x, y] = [(x0 + x1) / 2, (y0 + y1) / 2];
  const [over, aside] = [h + 0.1 * size, w + 0.4 * size];
  // near an edge of the board it reaches further to the other side; some names are wider than reckoned
  const room = w + 0.4 * size;
  const shifted = clamp(clamp(x, frame.x0 + room, frame.x1 - room), x0, x1);
  const around: Point[] = [
    [shifted, y0 - over],
    [shifted, y1 + over],
    [x0 - aside, y],
    [x1 + aside, y],
  ];
  // in a small body the name would hide the body
  const inside = w < 0.475 * (x1 - x0) && h < 0.3 * (y1 - y0);
  return inside ? [[x, y] as const, ...around] : around;
}

function placeMarks(
  { pads, issues }: ShownBoard,
  names: readonly Box[],
  { seen, pixel }: Sheet,
): PlacedMark[] {
  const [ring, r] = [Math.max(0.6, 9 * pixel), 6 * pixel];
  const room = new LabelRoom(seen, pads.map(padBox), names);
  const signed: DrcIssue[] = [];
  return issues.flatMap((issue, i) => {
    const { code, severity, x, y } = issue;
    if (unmarked.has(code)) return [];
    const mark: PlacedMark = { issue: i, severity, at: [x, y], ring };
    if (signed.some(other => Math.hypot(other.x - x, other.y - y) <= 2 * ring)) return mark;
    signed.push(issue);
    const around = Array.from({ length: 8 }, (_, side): Point => {
      const way = ((side + 0.5) * Math.PI) / 4;
      return [x + (ring + r) * Math.sin(way), y - (ring + r) * Math.cos(way)];
    });
    const at = room.find(around, 2 * r, 2 * r);
    return at ? { ...mark, sign: { at, r } } : mark;
  });
}
