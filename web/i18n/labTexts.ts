import type { DesignKind } from "../../core/src/designs/kinds.ts";
import english from "../locales/en/lab.json";
import { isRightToLeft, languageFallbacks, scriptAwareParents } from "./languageTags.ts";
import type { InterfaceLocale } from "./localeTables.ts";
import { formatPlainNumber } from "./numbers.ts";
import { TextCatalog, type TextParameters } from "./textCatalog.ts";

export const labEnglishTexts = english as InterfaceLocale;

/** The Lab's texts. The other pages show some of them too: board names, builder messages, languages. */
export const labTexts = new TextCatalog("lab", labEnglishTexts, languageFallbacks, {
  parents: scriptAwareParents,
  isolate: isRightToLeft,
  num: formatPlainNumber,
});

/** The key of one of the Lab's texts. A key made from a code that comes with data is looked up by `labTexts.t`. */
export type LabKey = keyof (typeof english)["strings"];

/** What may follow the beginning of a key that is joined from two pieces. */
export type LabKeyAfter<Beginning extends string> = LabKey extends infer Key
  ? Key extends `${Beginning}${infer Ending}`
    ? Ending
    : never
  : never;

export function labText(tag: string, key: LabKey, parameters?: TextParameters): string {
  return labTexts.t(tag, key, parameters);
}

/** The id of each board's picture, and the text that names the board. */
const boardPictures = {
  circuit: ["editorSvg", "board_circuit"],
  logic: ["logicSvg", "board_logic"],
  pcb: ["pcbSvg", "board_pcb"],
  program: ["progSvg", "board_program"],
  robot: ["robotSvg", "board_robot"],
  structure: ["trussSvg", "board_truss"],
  thermal: ["thermalSvg", "board_thermal"],
  optics: ["opticsSvg", "board_optics"],
  fluid: ["fluidSvg", "board_fluid"],
  control: ["controlSvg", "board_control"],
  scheme: ["schemeSvg", "board_scheme"],
} as const satisfies Record<DesignKind | "circuit" | "logic" | "scheme", [string, LabKey]>;

export const boardPictureKeys: ReadonlyMap<string, LabKey> = new Map(Object.values(boardPictures));
