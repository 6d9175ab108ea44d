/*
 * Defines which changes a lesson may offer on an optical bench, the schema of its options and the
 * checks that need the starting design. The schema bounds each option by itself, and
 * `checkOptions` then compares the options with each other and with what stands on the bench.
 * Limits and list names come from the design's own table, so both follow it when it changes.
 */
import {
  above,
  between,
  closed,
  ids,
  integer,
  number,
  offered,
  operationsOf,
  tupleOf,
} from "../../documents/common.ts";
import type { Area, DesignEditing } from "../designKind.ts";
import { editedLists } from "../designLists.ts";
import { type OpticsDesign, opticsElementLists, opticsLists } from "./document.ts";

/** The operations that lessons can offer, in the order of the authors' list. */
const opticsOperations = [
  "move",
  "rotate",
  "material",
  "focal",
  "add_mirror",
  "add_lens",
  "delete",
] as const;
export type OpticsOperation = (typeof opticsOperations)[number];

/** Centimetres. */
export interface OpticsEditorOptions {
  operations: OpticsOperation[];
  materials?: string[];
  focals?: number[];
  /** Lengths of new mirrors. */
  mirrorLengths?: number[];
  /** Lengths of new lenses. */
  lensLengths?: number[];
  /** Elements that stay as they are. */
  fixed?: string[];
  /** Where moved and new elements may stand. */
  area?: Area;
  grid?: number;
  /** Degrees per turning step. */
  angleStep?: number;
  maxMirrors?: number;
  maxLenses?: number;
}

/**
 * The table's limits bound the options too: `maxMirrors` goes up to 16, `maxLenses` up to 8, and
 * `fixed` may name as many things as all element lists hold together, 64.
 */
const { materials, mirrors, lenses } = opticsLists;

/** How lessons let learners edit designs of the kind `optics`. */
export const opticsEditing: DesignEditing<OpticsDesign, OpticsEditorOptions> = {
  operations: opticsOperations,
  patch: editedLists(opticsLists),
  schema: {
    opticsEditor: closed(operationsOf(opticsOperations), {
      materials: ids(materials.most),
      focals: offered(between(-1000, 1000)),
      mirrorLengths: offered(above(0, 1000), 4),
      lensLengths: offered(above(0, 1000), 4),
      fixed: ids(opticsElementLists.reduce((sum, list) => sum + opticsLists[list].most, 0)),
      area: tupleOf(number, 4),
      grid: above(0, 100),
      angleStep: above(0, 90),
      maxMirrors: integer(0, mirrors.most),
      maxLenses: integer(0, lenses.most),
    }),
  },
  checkOptions(options: OpticsEditorOptions, start: OpticsDesign, review) {
    // Inside this method `materials` means the ids that the lesson offers, not the table entry
    // above.
    const { operations, materials, focals, lensLengths, area } = options;
    review.known(materials, "materials", start.materials, "material ");
    // Absent lists count as empty. Materials aren't among the elements, so `fixed` can't name
    // them.
    const elements = opticsElementLists.flatMap<{ id: string }>(list => start[list] ?? []);
    review.known(options.fixed, "fixed", elements, "");
    // A new lens needs both a length and a focal length, hence two lists in its row.
    review.needs(operations, [
      ["material", "materials", materials],
      ["focal", "focal lengths", focals],
      ["add_mirror", "mirror lengths", options.mirrorLengths],
      ["add_lens", "lens lengths and focal lengths", lensLengths, focals],
    ]);
    if (operations.includes("material") && !start.media?.length) {
      review.lacks("thing", "changing materials needs a medium on the bench");
    }
    if (!area) return;
    const [x0, y0, x1, y1] = area;
    const { width, height } = start.bench;
    // Strict comparisons between opposite sides rule out an empty area. On a bench of 100 by 100,
    // [50, 0, 75, 100] passes and [50, 0, 50, 100] doesn't.
    if (!(0 <= x0 && x0 < x1 && x1 <= width && 0 <= y0 && y0 < y1 && y1 <= height)) {
      review.refuse("the working area must be a rectangle on the bench", "/area");
    }
  },
};
