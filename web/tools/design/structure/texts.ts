import type { StructureDesign } from "../../../../core/src/engines/structures/document.ts";
import { readInstability } from "../../../../core/src/engines/structures/instability.ts";
import { type LessonPack, packText } from "../../../../core/src/lesson/pack.ts";
import { labText } from "../../../i18n/labTexts.ts";
import { primaryLanguage } from "../../../i18n/languageTags.ts";
import { formatPlainNumber } from "../../../i18n/numbers.ts";
import { rounded, wordValue } from "../words.ts";

/** Says in the learner's language why a structure cannot stand; null for any other error. */
export function structureEngineError(
  code: string,
  message: string,
  lang: string,
  nodeName: (id: string) => string,
): string | null {
  if (!/^(ENGINE_)?unstable_structure$/i.test(code)) return null;
  const instability = readInstability(message);
  if (!instability) return null;
  const node = nodeName(instability.node);
  if (!instability.moves) return labText(lang, "st_lonely", { node });
  const dir = labText(lang, instability.moves === "x" ? "st_sideways" : "st_upDown");
  return labText(lang, "st_mechanism", { node, dir });
}

/** The size of a force without its sign. */
export function formatForce(newtons: number, lang: string): string {
  const [n, kn] = primaryLanguage(lang) === "ru" ? ["Н", "кН"] : ["N", "kN"];
  const size = Math.abs(newtons);
  return size >= 1000 ? `${rounded(size / 1000, 2)} ${kn}` : `${rounded(size, 1)} ${n}`;
}

/** The engine reports at most a factor of 1000. */
export function formatSafetyFactor(factor: number): string {
  return factor >= 1000 ? `≥ ${formatPlainNumber(1000)}` : rounded(factor, 2);
}

/** The name of a value that the structure engine reports. */
export function structureValueLabel(
  key: string,
  lang: string,
  nodeName: (id: string) => string,
  barName: (id: string) => string,
): string {
  const ofNode = (textKey: string) => ({ key: textKey, param: "node", name: nodeName });
  const ofBar = (textKey: string) => ({ key: textKey, param: "bar", name: barName });
  return wordValue(
    key,
    lang,
    new Map([
      ["displacement", ofNode("dv_node_displacement")],
      ["dx", ofNode("dv_node_dx")],
      ["dy", ofNode("dv_node_dy")],
      ["reaction_x", ofNode("dv_reaction_x")],
      ["reaction_y", ofNode("dv_reaction_y")],
      ["force", ofBar("dv_bar_force")],
      ["stress", ofBar("dv_bar_stress")],
      ["strain", ofBar("dv_bar_strain")],
      ["elongation", ofBar("dv_bar_elongation")],
      ["utilization", ofBar("dv_bar_utilization")],
      ["length", ofBar("dv_bar_length")],
    ]),
  );
}

/** The same for the lesson's own structure, whose nodes may have names. */
export function structureRefusal(
  pack: LessonPack,
  { nodes }: StructureDesign,
  code: string,
  message: string,
  lang: string,
): string | null {
  return structureEngineError(code, message, lang, id => {
    const nameKey = nodes.find(node => node.id === id)?.nameKey;
    return nameKey === undefined ? id.toUpperCase() : packText(pack, nameKey, lang);
  });
}
