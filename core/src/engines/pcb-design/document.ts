import {
  above,
  between,
  choice,
  closed,
  constant,
  listOf,
  type Members,
  oneOf,
  ref,
  setOf,
  text,
  tupleOf,
} from "../../documents/common.ts";
import { type DesignLists, type ListName, listMembers, listNames } from "../designLists.ts";

export type CopperLayer = "top" | "bottom";

/**
 * A printed circuit board with its components placed and its copper routed. Millimetres, x to the
 * right and y down, as on the screen; components sit on the top side.
 */
export interface PcbDesign {
  schemaVersion: "0.1";
  kind: "pcb";
  /** The outline reaches from (0, 0) to (width, height); `thickness` serves drawing only. */
  board: { width: number; height: number; thickness?: number };
  rules: PcbRules;
  footprints: PcbFootprint[];
  components: PcbComponent[];
  nets: PcbNet[];
  traces: PcbTrace[];
  vias: PcbVia[];
}

export interface PcbRules {
  layers: CopperLayer[];
  minTraceWidth: number;
  minClearance: number;
  edgeClearance: number;
  minViaDrill: number;
  minAnnularRing: number;
}

export interface PcbFootprint {
  id: string;
  pads: PcbPad[];
  /** The component's outline, centred on its origin, and its height above the board. */
  body: { w: number; h: number; height: number; look?: string };
}

export interface PcbPad {
  id: string;
  /** Relative to the component's origin. */
  x: number;
  y: number;
  /** A round pad is a circle of diameter `w`, which equals `h`. */
  shape: "rect" | "round";
  w: number;
  h: number;
  /** A pad with a drill has copper on both layers, one without on the top only. */
  drill?: number;
}

export interface PcbComponent {
  id: string;
  footprint: string;
  x: number;
  y: number;
  /** Degrees, clockwise as seen on the screen. */
  rotation: 0 | 90 | 180 | 270;
  /** The designator printed on the board, such as R1. */
  label?: string;
  nameKey?: string;
}

export interface PcbNet {
  id: string;
  nameKey?: string;
  /** "component.pad" each. */
  pads: string[];
}

export interface PcbTrace {
  id: string;
  layer: CopperLayer;
  width: number;
  points: [number, number][];
  /** The net that the trace was drawn for; the check reports it when the copper says otherwise. */
  net?: string;
}

export interface PcbVia {
  id: string;
  x: number;
  y: number;
  drill: number;
  diameter: number;
}

export const pcbLimits = {
  /** Millimetres along each side. */
  board: 200,
  padsPerFootprint: 64,
  /** On the whole board. */
  pads: 512,
  padsPerNet: 64,
  pointsPerTrace: 64,
  /** On the whole board. */
  segments: 2048,
  /** Issues and airwires that a check's report lists; its counts include the rest. */
  issues: 256,
  airwires: 512,
} as const;

export const pcbLists = {
  footprints: { item: ref("pcbFootprint"), least: 1, most: 32, frozen: true },
  components: { item: ref("pcbComponent"), least: 1, most: 64 },
  nets: { item: ref("pcbNet"), most: 128, frozen: true },
  traces: { item: ref("pcbTrace"), most: 256 },
  vias: { item: ref("pcbVia"), most: 128 },
} as const satisfies DesignLists<PcbDesign>;

/** The lists of what lies on the board, which learners edit. Their things share one set of ids. */
export type PcbPlacedList = Exclude<ListName<PcbDesign>, "footprints" | "nets">;
export const pcbPlacedLists = listNames(pcbLists).filter(
  (name): name is PcbPlacedList => name !== "footprints" && name !== "nets",
);

const id = ref("id");
const layer = choice("top", "bottom");
const position = ref("mmPos");
const size = ref("mmSize");

export const pcbDefinitions: Members = {
  pcb: closed({
    schemaVersion: constant("0.1"),
    kind: constant("pcb"),
    board: closed({ width: size, height: size }, { thickness: between(0.4, 3.2) }),
    rules: closed({
      layers: oneOf({ const: ["top"] }, setOf(layer, 2, 2)),
      minTraceWidth: size,
      minClearance: size,
      edgeClearance: oneOf(between(0, 100), ref("paramRef")),
      minViaDrill: size,
      minAnnularRing: size,
    }),
    ...listMembers(pcbLists).required,
  }),
  mmPos: oneOf(between(-1000, 1000), ref("paramRef")),
  mmSize: oneOf(above(0, 1000), ref("paramRef")),
  pcbPadId: text(8, "^[a-z0-9]+$"),
  pcbPadRef: text(73, "^[a-z][a-z0-9_]*\\.[a-z0-9]+$"),
  pcbFootprint: closed({
    id,
    pads: listOf(ref("pcbPad"), 1, pcbLimits.padsPerFootprint),
    body: closed(
      { w: above(0, 200), h: above(0, 200), height: above(0, 50) },
      {
        look: choice(
          "resistor",
          "capacitor",
          "led",
          "chip",
          "connector",
          "battery",
          "button",
          "transistor",
          "diode",
          "generic",
        ),
      },
    ),
  }),
  pcbPad: closed(
    {
      id: ref("pcbPadId"),
      x: between(-100, 100),
      y: between(-100, 100),
      shape: choice("rect", "round"),
      w: above(0, 20),
      h: above(0, 20),
    },
    { drill: above(0, 10) },
  ),
  pcbComponent: closed(
    { id, footprint: id, x: position, y: position, rotation: choice(0, 90, 180, 270) },
    { label: text(12, "^[A-Za-z0-9+_.-]+$"), nameKey: ref("localeKey") },
  ),
  pcbNet: closed(
    { id, pads: setOf(ref("pcbPadRef"), 1, pcbLimits.padsPerNet) },
    { nameKey: ref("localeKey") },
  ),
  pcbTrace: closed(
    { id, layer, width: size, points: listOf(tupleOf(position, 2), 2, pcbLimits.pointsPerTrace) },
    { net: id },
  ),
  pcbVia: closed({ id, x: position, y: position, drill: size, diameter: size }),
};
