import {
  above,
  between,
  closed,
  ids,
  integer,
  number,
  objects,
  offered,
  operationsOf,
  tupleOf,
} from "../../documents/common.ts";
import type { Area, DesignEditing } from "../designKind.ts";
import type { OpticsDesign } from "./document.ts";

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

/** How lessons let learners edit designs of the kind `optics`. */
export const opticsEditing: DesignEditing<OpticsDesign, OpticsEditorOptions> = {
  operations: opticsOperations,
  patch: {
    sources: objects(8),
    mirrors: objects(16),
    lenses: objects(8),
    blocks: objects(16),
    screens: objects(8),
    media: objects(8),
  },
  schema: {
    opticsEditor: closed(operationsOf(opticsOperations), {
      materials: ids(8),
      focals: offered(between(-1000, 1000)),
      mirrorLengths: offered(above(0, 1000), 4),
      lensLengths: offered(above(0, 1000), 4),
      fixed: ids(64),
      area: tupleOf(number, 4),
      grid: above(0, 100),
      angleStep: above(0, 90),
      maxMirrors: integer(0, 16),
      maxLenses: integer(0, 8),
    }),
  },
  checkOptions(options: OpticsEditorOptions, start: OpticsDesign, review) {
    const { operations, materials, focals, lensLengths, area } = options;
    const { sources, mirrors = [], lenses = [], blocks = [], screens = [], media = [] } = start;
    review.known(materials, "materials", start.materials, "material ");
    const elements = [...sources, ...mirrors, ...lenses, ...blocks, ...screens, ...media];
    review.known(options.fixed, "fixed", elements, "");
    review.needs(operations, [
      ["material", "materials", materials],
      ["focal", "focal lengths", focals],
      ["add_mirror", "mirror lengths", options.mirrorLengths],
      ["add_lens", "lens lengths and focal lengths", lensLengths, focals],
    ]);
    if (operations.includes("material") && media.length === 0) {
      review.lacks("thing", "changing materials needs a medium on the bench");
    }
    if (!area) return;
    const [x0, y0, x1, y1] = area;
    const { width, height } = start.bench;
    if (!(0 <= x0 && x0 < x1 && x1 <= width && 0 <= y0 && y0 < y1 && y1 <= height)) {
      review.refuse("the working area must be a rectangle on the bench", "/area");
    }
  },
};
