import english from "../locales/en/lab.json";
import russian from "../locales/ru/lab.json";
import { isRightToLeft, languageFallbacks, scriptAwareParents } from "./languageTags.ts";
import type { InterfaceLocale } from "./localeTables.ts";
import { formatPlainNumber } from "./numbers.ts";
import { TextCatalog, type TextParameters } from "./textCatalog.ts";

export const labEnglishTexts = english as InterfaceLocale;
export const labRussianTexts = russian as InterfaceLocale;

/** The Lab's texts. The other pages show some of them too: board names, builder messages, languages. */
export const labTexts = new TextCatalog("lab", labEnglishTexts, languageFallbacks, {
  parents: scriptAwareParents,
  isolate: isRightToLeft,
  num: formatPlainNumber,
});
labTexts.register(labRussianTexts);

export function labText(tag: string, key: string, parameters?: TextParameters): string {
  return labTexts.t(tag, key, parameters);
}

/** The text that names each board picture, by the id of the picture's element. */
export const boardPictureKeys: ReadonlyMap<string, string> = new Map([
  ["editorSvg", "board_circuit"],
  ["logicSvg", "board_logic"],
  ["pcbSvg", "board_pcb"],
  ["progSvg", "board_program"],
  ["robotSvg", "board_robot"],
  ["trussSvg", "board_truss"],
  ["thermalSvg", "board_thermal"],
  ["opticsSvg", "board_optics"],
  ["fluidSvg", "board_fluid"],
  ["controlSvg", "board_control"],
  ["schemeSvg", "board_scheme"],
]);
