import {
  above,
  between,
  choice,
  closed,
  ids,
  integer,
  listOf,
  number,
  offered,
  operationsOf,
  setOf,
  tupleOf,
} from "../../documents/common.ts";
import type { Area, DesignEditing } from "../designKind.ts";
import { editedLists } from "../designLists.ts";
import { isOffered } from "../editRules.ts";
import { type StructureDesign, type SupportType, structureLists } from "./document.ts";

/** The operations that lessons can offer, in the order of the authors' list. */
const structureOperations = [
  "add_node",
  "move_node",
  "add_member",
  "delete",
  "support",
  "load",
  "material",
  "area",
] as const;
export type StructureOperation = (typeof structureOperations)[number];

/** Metres; areas in mm² and loads in newton. */
export interface StructureEditorOptions {
  operations: StructureOperation[];
  /** All when absent. */
  materials?: string[];
  areas?: number[];
  supportTypes?: SupportType[];
  /** The loads that the learner may hang on a node. */
  loads?: { fx: number; fy: number }[];
  fixedNodes?: string[];
  /** Where new nodes may go. */
  area?: Area;
  /** The snapping step; 0.5 when absent. */
  grid?: number;
  maxNodes?: number;
  maxMembers?: number;
}

const { materials, nodes, members } = structureLists;

/** How lessons let learners edit designs of the kind `structure`. */
export const structureEditing: DesignEditing<StructureDesign, StructureEditorOptions> = {
  operations: structureOperations,
  patch: editedLists(structureLists),
  schema: {
    structureEditor: closed(operationsOf(structureOperations), {
      materials: ids(materials.most),
      areas: offered(above(0, 100000), 6),
      supportTypes: setOf(choice("pin", "roller", "guide"), 0, 3),
      loads: listOf(closed({ fx: number, fy: number }), 0, 6),
      fixedNodes: ids(nodes.most),
      area: tupleOf(between(-1000, 1000), 4),
      grid: between(0.05, 5),
      maxNodes: integer(nodes.least, nodes.most),
      maxMembers: integer(1, members.most),
    }),
  },
  checkOptions(options: StructureEditorOptions, start: StructureDesign, review) {
    const { operations, fixedNodes, materials, loads, supportTypes, areas, area } = options;
    review.known(fixedNodes, "fixedNodes", start.nodes, "node ");
    review.known(materials, "materials", start.materials, "material ");
    if (operations.includes("load") && !isOffered(loads)) {
      review.lacks("choices", "hanging loads needs the loads offered ('loads')");
    }
    if (operations.includes("support") && !isOffered(supportTypes)) {
      review.lacks("choices", "changing supports needs the support types offered ('supportTypes')");
    }
    const shapesBars = operations.includes("area") || operations.includes("add_member");
    if (shapesBars && !isOffered(areas)) {
      review.lacks("choices", "new or changed bars need the areas offered ('areas')");
    }
    if (operations.includes("add_node") && !area) {
      review.lacks("choices", "adding nodes needs the building area ('area')");
    }
  },
};
