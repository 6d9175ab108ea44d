import {
  above,
  between,
  boolean,
  closed,
  constant,
  listOf,
  type Members,
  ref,
  tupleOf,
} from "../../documents/common.ts";
import { type DesignLists, type ListName, listMembers, listNames } from "../designLists.ts";

/**
 * A lumped thermal network: bodies that each have one temperature, joined by links that carry heat.
 * This is the form the engine gets, with a number in the place of every parameter reference.
 */
export interface ThermalDesign {
  schemaVersion: "0.1";
  kind: "thermal";
  /** The surroundings, held at a temperature in degC; links name them by the id `ambient`. */
  ambient?: { temperature: number };
  materials: ThermalMaterial[];
  bodies: ThermalBody[];
  links: ThermalLink[];
  heaters?: ThermalHeater[];
  sensors?: ThermalSensor[];
}

/** The id of the surroundings as the end of a link. */
export const ambient = "ambient";

export interface ThermalMaterial {
  id: string;
  nameKey?: string;
  /** W/(m·K) */
  conductivity: number;
  /** kg/m³ */
  density: number;
  /** J/(kg·K) */
  specificHeat: number;
  /** Red, green and blue within [0, 1]. */
  color?: [number, number, number];
}

export interface ThermalBody {
  id: string;
  nameKey?: string;
  material: string;
  /** kg; a fixed body can do without. */
  mass?: number;
  /** The start temperature in degC, and the one that a fixed body keeps. */
  initial: number;
  /** A large reservoir or a thermostat. */
  fixed?: boolean;
  /** The place on the drawing, with y pointing down. */
  x: number;
  y: number;
  /** Metres, in the 3D view only. */
  size?: [number, number, number];
}

export interface ThermalLink {
  id: string;
  nameKey?: string;
  a: string;
  b: string;
  /** m² */
  area: number;
  /** In series from `a` to `b`. */
  layers?: ThermalLayer[];
  /** The surface coefficient of heat passing to air or water, W/(m²·K). */
  film?: number;
}

export interface ThermalLayer {
  material: string;
  /** mm */
  thickness: number;
}

export interface ThermalHeater {
  id: string;
  nameKey?: string;
  body: string;
  /** W */
  power: number;
  /** Seconds; from the start when absent. */
  from?: number;
  /** Seconds; for ever when absent. */
  until?: number;
}

export interface ThermalSensor {
  id: string;
  nameKey?: string;
  body: string;
  /** The engine reports when the reading first passes this temperature. */
  threshold?: number;
}

export const thermalLists = {
  materials: { item: ref("thMaterial"), least: 1, most: 12, frozen: true },
  bodies: { item: ref("thBody"), least: 1, most: 16 },
  links: { item: ref("thLink"), most: 32 },
  heaters: { item: ref("thHeater"), most: 8, optional: true },
  sensors: { item: ref("thSensor"), most: 8, optional: true },
} as const satisfies DesignLists<ThermalDesign>;

/** The lists of what the drawing shows. Their things share one set of ids. */
export type ThermalThingList = Exclude<ListName<ThermalDesign>, "materials">;
/** In the order of the table. */
export const thermalThingLists = listNames(thermalLists).filter(
  (name): name is ThermalThingList => name !== "materials",
);

export const thermalLimits = {
  /** The layers of one link. */
  layers: 4,
  /** Seconds of a run. */
  duration: 3600,
} as const;

const lists = listMembers(thermalLists);

/** The `thermal` definition of the design schema and those that only it uses. */
export const thermalDefinitions: Members = {
  thermal: closed(
    {
      schemaVersion: constant("0.1"),
      kind: constant("thermal"),
      ...lists.required,
    },
    { ambient: closed({ temperature: ref("num") }), ...lists.optional },
  ),
  thMaterial: closed(
    { id: ref("id"), conductivity: ref("num"), density: ref("num"), specificHeat: ref("num") },
    { nameKey: ref("localeKey"), color: tupleOf(between(0, 1), 3) },
  ),
  thBody: closed(
    { id: ref("id"), material: ref("id"), initial: ref("num"), x: ref("num"), y: ref("num") },
    {
      nameKey: ref("localeKey"),
      mass: ref("num"),
      fixed: boolean,
      size: tupleOf(above(0, 100), 3),
    },
  ),
  thLink: closed(
    { id: ref("id"), a: ref("id"), b: ref("id"), area: ref("num") },
    {
      nameKey: ref("localeKey"),
      layers: listOf(ref("thLayer"), 0, thermalLimits.layers),
      film: ref("num"),
    },
  ),
  thLayer: closed({ material: ref("id"), thickness: ref("num") }),
  thHeater: closed(
    { id: ref("id"), body: ref("id"), power: ref("num") },
    { nameKey: ref("localeKey"), from: ref("num"), until: ref("num") },
  ),
  thSensor: closed(
    { id: ref("id"), body: ref("id") },
    { nameKey: ref("localeKey"), threshold: ref("num") },
  ),
};
