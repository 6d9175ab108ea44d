import type { Refusal } from "../../../core/src/protocol/refusal.ts";
import { labText, labTexts } from "../../i18n/labTexts.ts";
import type { DesignKindPanel } from "../../tools/design/panel.ts";
import { generalReasons } from "../../tools/design/reasons.ts";
import { errorMessageKey } from "../../tools/texts/refusals.ts";

/** How an editor words what learners may meet in it. */
export type KindWords = Pick<DesignKindPanel, "engineError" | "refusalText">;

const generalCodes = ["ENGINE_INVALID_DESIGN", "ENGINE_INVALID_ARGUMENT", "ENGINE_INTERNAL"];

/** The refusal in the author's words. One without a reason or a code of its own keeps its message. */
export function wordedReason(refusal: Refusal, lang: string, kind?: KindWords): string {
  const { code = "", message, why } = refusal;
  if (why) {
    if (kind) return kind.engineError(refusal) ?? kind.refusalText(refusal);
    const general = generalReasons(refusal, { lang, name: (_kind, id) => id });
    if (general !== null) return general;
  }
  const key = errorMessageKey(code);
  const says = key === `err_${code.toLowerCase()}` && !generalCodes.includes(code);
  if (!says) return why ? labText(lang, "ref_value") : cleanDetail(message);
  return insideAnother(labTexts.t(lang, key), lang);
}

/** A sentence that goes on another one. */
export const insideAnother = (sentence: string, lang: string): string =>
  sentence.charAt(0).toLocaleLowerCase(lang) + sentence.slice(1);

/** An engine's message without its code and without where in the documents it arose. */
export const cleanDetail = (text: string): string =>
  text
    .replace(/^[A-Z][A-Z0-9_]{2,}: /, "")
    .replace(/\s*\([^\s()]*#\/[^()]*\)/g, "")
    .replace(/\s*\[[^\s[\]]*\]$/, "")
    .trim();
