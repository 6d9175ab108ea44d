import {
  above,
  between,
  choice,
  closed,
  ids,
  operationsOf,
  setOf,
} from "../../documents/common.ts";
import type { DesignEditing } from "../designKind.ts";
import { editedLists } from "../designLists.ts";
import { type CopperLayer, type PcbDesign, pcbLists } from "./document.ts";

/** The operations that lessons can offer, in the order of the authors' list. */
const pcbOperations = ["move", "rotate", "route", "delete", "via"] as const;
export type PcbOperation = (typeof pcbOperations)[number];

/** Millimetres. */
export interface PcbEditorOptions {
  operations: PcbOperation[];
  traceWidths: number[];
  /** The board's layers when absent. */
  layers?: CopperLayer[];
  /** The size of new vias. */
  via?: { drill: number; diameter: number };
  /** Components that stay where they are. */
  locked?: string[];
  /** The snapping step; 0.5 when absent. */
  grid?: number;
}

/** How lessons let learners edit designs of the kind `pcb`. */
export const pcbEditing: DesignEditing<PcbDesign, PcbEditorOptions> = {
  operations: pcbOperations,
  patch: editedLists(pcbLists),
  schema: {
    pcbEditor: closed(
      {
        ...operationsOf(pcbOperations),
        traceWidths: setOf(above(0, 10), 1, 4),
      },
      {
        layers: setOf(choice("top", "bottom"), 1, 2),
        via: closed({ drill: above(0, 5), diameter: above(0, 10) }),
        locked: ids(pcbLists.components.most),
        grid: between(0.1, 5),
      },
    ),
  },
  checkOptions({ operations, locked, layers, via }: PcbEditorOptions, start: PcbDesign, review) {
    review.known(locked, "locked", start.components, "component ");
    layers?.forEach((layer, k) => {
      if (start.rules.layers.includes(layer)) return;
      review.refuse(`the board has no ${layer} layer`, `/layers/${k}`);
    });
    if (operations.includes("via") && !via) {
      review.lacks("choices", "placing vias needs the via size ('via')");
    }
  },
};
