import { closed, constant, type Members, ref } from "../../documents/common.ts";
import { type DesignLists, listMembers } from "../designLists.ts";

/**
 * A steady pipe network of one liquid in laminar flow, in metres with z up. This is the form the
 * engine gets, with a number in the place of every parameter reference.
 */
export interface FluidDesign {
  schemaVersion: "0.1";
  kind: "fluid";
  fluid: FluidLiquid;
  /** m/s², 9.80665 when absent. */
  gravity?: number;
  nodes: FluidNode[];
  pipes: FluidPipe[];
  tanks?: FluidTank[];
  outlets?: FluidOutlet[];
}

export interface FluidLiquid {
  nameKey?: string;
  /** kg/m³ */
  density: number;
  /** Dynamic viscosity in mPa·s. */
  viscosity: number;
}

export interface FluidNode {
  id: string;
  nameKey?: string;
  /** The place on the plan. */
  x: number;
  y: number;
  /** The height. */
  z: number;
}

export interface FluidPipe {
  id: string;
  nameKey?: string;
  a: string;
  b: string;
  /** At least the straight distance between its ends. */
  length: number;
  /** Inner diameter in mm. */
  diameter: number;
  valve?: FluidValve;
  /** An ideal pump that adds its pressure, in kPa, from end `a` to end `b`. */
  pump?: { pressure: number };
}

export interface FluidValve {
  /** 0 is closed, 1 fully open. */
  opening: number;
  /** The passage when fully open in mm; the pipe's own diameter when absent. */
  diameter?: number;
}

/** An open tank, which holds its node at the head of its water surface. */
export interface FluidTank {
  id: string;
  nameKey?: string;
  node: string;
  /** The water surface above the node. */
  level: number;
}

/** An opening to the atmosphere, which holds its node at the head of its height. */
export interface FluidOutlet {
  id: string;
  nameKey?: string;
  node: string;
}

export const fluidLists = {
  nodes: { item: ref("flNode"), least: 1, most: 32 },
  pipes: { item: ref("flPipe"), most: 48 },
  tanks: { item: ref("flTank"), most: 8, optional: true },
  outlets: { item: ref("flOutlet"), most: 8, optional: true },
} as const satisfies DesignLists<FluidDesign>;

/** How many pipes may have each of the things that are fitted to them. */
export const fluidLimits = { valves: 16, pumps: 4 } as const;

/** The valve openings that a task offers unless it names its own. */
export const valveOpenings = [0, 0.1, 0.25, 0.5, 1];

const lists = listMembers(fluidLists);

/** The `fluid` definition of the design schema and those that only it uses. */
export const fluidDefinitions: Members = {
  fluid: closed(
    {
      schemaVersion: constant("0.1"),
      kind: constant("fluid"),
      fluid: ref("flLiquid"),
      ...lists.required,
    },
    { gravity: ref("num"), ...lists.optional },
  ),
  flLiquid: closed({ density: ref("num"), viscosity: ref("num") }, { nameKey: ref("localeKey") }),
  flNode: closed(
    { id: ref("id"), x: ref("num"), y: ref("num"), z: ref("num") },
    { nameKey: ref("localeKey") },
  ),
  flPipe: closed(
    { id: ref("id"), a: ref("id"), b: ref("id"), length: ref("num"), diameter: ref("num") },
    {
      nameKey: ref("localeKey"),
      valve: closed({ opening: ref("num") }, { diameter: ref("num") }),
      pump: closed({ pressure: ref("num") }),
    },
  ),
  flTank: closed(
    { id: ref("id"), node: ref("id"), level: ref("num") },
    { nameKey: ref("localeKey") },
  ),
  flOutlet: closed({ id: ref("id"), node: ref("id") }, { nameKey: ref("localeKey") }),
};
