import {
  above,
  between,
  closed,
  ids,
  integer,
  offered,
  operationsOf,
} from "../../documents/common.ts";
import type { DesignEditing } from "../designKind.ts";
import { editedLists } from "../designLists.ts";
import { isOffered } from "../editRules.ts";
import { type ThermalDesign, thermalLimits, thermalLists } from "./document.ts";

/** The operations that lessons can offer, in the order of the authors' list. */
const thermalOperations = [
  "material",
  "mass",
  "move",
  "link",
  "delete",
  "layers",
  "thickness",
  "area",
  "film",
  "power",
  "sensor",
] as const;
export type ThermalOperation = (typeof thermalOperations)[number];

/** Every list holds the values offered. */
export interface ThermalEditorOptions {
  operations: ThermalOperation[];
  materials?: string[];
  /** Millimetres. */
  thicknesses?: number[];
  /** m² */
  areas?: number[];
  /** W/(m²·K) */
  films?: number[];
  /** Watts. */
  powers?: number[];
  /** Kilograms. */
  masses?: number[];
  lockedLinks?: string[];
  maxLinks?: number;
  /** The most layers in one link. */
  maxLayers?: number;
}

const { materials, links } = thermalLists;

/** How lessons let learners edit designs of the kind `thermal`. */
export const thermalEditing: DesignEditing<ThermalDesign, ThermalEditorOptions> = {
  operations: thermalOperations,
  patch: editedLists(thermalLists),
  schema: {
    thermalEditor: closed(operationsOf(thermalOperations), {
      materials: ids(materials.most),
      thicknesses: offered(above(0, 2000)),
      areas: offered(above(0, 100)),
      films: offered(above(0, 100000)),
      powers: offered(between(0, 100000)),
      masses: offered(above(0, 10000)),
      lockedLinks: ids(links.most),
      maxLinks: integer(1, links.most),
      maxLayers: integer(1, thermalLimits.layers),
    }),
  },
  checkOptions(options: ThermalEditorOptions, start: ThermalDesign, review) {
    const { operations, materials, thicknesses, areas, films } = options;
    review.known(materials, "materials", start.materials, "material ");
    review.known(options.lockedLinks, "lockedLinks", start.links, "link ");
    review.needs(operations, [
      ["material", "materials", materials],
      ["mass", "masses", options.masses],
      ["area", "areas", areas],
      ["film", "surface coefficients", films],
      ["power", "powers", options.powers],
      ["thickness", "thicknesses", thicknesses],
      ["layers", "materials and thicknesses", materials, thicknesses],
      ["link", "areas", areas],
    ]);
    const hasLayers = isOffered(materials) && isOffered(thicknesses);
    if (operations.includes("link") && !isOffered(films) && !hasLayers) {
      review.lacks("choices", "new links need a surface coefficient or a layer offered");
    }
    if (operations.includes("sensor") && !isOffered(start.sensors)) {
      review.lacks("thing", "moving sensors needs a sensor in the design");
    }
  },
};
