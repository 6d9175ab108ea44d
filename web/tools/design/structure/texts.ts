import { readInstability } from "../../../../core/src/engines/structures/instability.ts";
import { labText } from "../../../i18n/labTexts.ts";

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
