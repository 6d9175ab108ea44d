import {
  anyObject,
  between,
  choice,
  closed,
  ids,
  integer,
  listOf,
  number,
  offered,
  operationsOf,
  ref,
} from "../../documents/common.ts";
import type { DesignEditing } from "../designKind.ts";
import { editedLists } from "../designLists.ts";
import { type FluidDesign, type FluidLiquid, fluidLists } from "./document.ts";

/** The operations that lessons can offer, in the order of the authors' list. */
const fluidOperations = [
  "pipe",
  "delete",
  "diameter",
  "length",
  "valve",
  "elevation",
  "pump",
  "tank",
  "fluid",
] as const;
export type FluidOperation = (typeof fluidOperations)[number];

/** Every list holds the values offered. */
export interface FluidEditorOptions {
  operations: FluidOperation[];
  /** Inner diameters in millimetres. */
  diameters?: number[];
  /** Metres. */
  lengths?: number[];
  /** 0 closed to 1 fully open. */
  openings?: number[];
  /** Pump pressures in kPa. */
  pressures?: number[];
  /** Water levels in metres above the tank's node. */
  levels?: number[];
  /** Node heights in metres. */
  elevations?: number[];
  fluids?: FluidLiquid[];
  fixedNodes?: string[];
  lockedPipes?: string[];
  maxPipes?: number;
  maxTanks?: number;
  /** The 2D board shows (x, y) or (x, z). */
  view?: "plan" | "side";
}

const { nodes, pipes, tanks } = fluidLists;

/** How lessons let learners edit designs of the kind `fluid`. */
export const fluidEditing: DesignEditing<FluidDesign, FluidEditorOptions> = {
  operations: fluidOperations,
  patch: { ...editedLists(fluidLists), fluid: anyObject },
  schema: {
    fluidEditor: closed(operationsOf(fluidOperations), {
      diameters: offered(between(0.1, 100)),
      lengths: offered(between(0.001, 1000)),
      openings: offered(between(0, 1)),
      pressures: offered(between(0, 500)),
      levels: offered(between(0, 100)),
      elevations: offered(between(-200, 200)),
      fluids: listOf(ref("flOffered"), 0, 4),
      fixedNodes: ids(nodes.most),
      lockedPipes: ids(pipes.most),
      maxPipes: integer(1, pipes.most),
      maxTanks: integer(1, tanks.most),
      view: choice("plan", "side"),
    }),
    flOffered: closed({ density: number, viscosity: number }, { nameKey: ref("localeKey") }),
  },
  checkOptions(options: FluidEditorOptions, start: FluidDesign, review) {
    review.known(options.fixedNodes, "fixedNodes", start.nodes, "node ");
    review.known(options.lockedPipes, "lockedPipes", start.pipes, "pipe ");
    review.needs(options.operations, [
      ["pipe", "diameters", options.diameters],
      ["diameter", "diameters", options.diameters],
      ["length", "lengths", options.lengths],
      ["pump", "pump pressures", options.pressures],
      ["tank", "tank levels", options.levels],
      ["elevation", "heights", options.elevations],
      ["fluid", "liquids", options.fluids],
    ]);
  },
};
