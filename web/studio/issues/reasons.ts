import { labText } from "../../i18n/labTexts.ts";
import { studioText } from "../../i18n/studioTexts.ts";
import type { DesignKindPanel } from "../../tools/design/panel.ts";
import { errorMessageKey } from "../../tools/texts/refusals.ts";
import { formatInputNumber } from "../model/values.ts";

// Engines and rules say in English why they refuse something. Authors read it in their own language.

/** How an editor words what learners may meet in it. */
export type KindWords = Pick<DesignKindPanel, "engineError" | "refusalText">;

/** Refusals that only authors meet, as they may set any number. The first match counts. */
const authorsRefusals: readonly (readonly [key: string, pattern: RegExp])[] = [
  ["ref_last", /needs at least one/],
  ["ref_overlap", /overlap|cross each other/],
  ["ref_outside", /must lie on the|on the board$|inside the field|needs a place/],
  ["ref_minMax", /min < max/],
  ["ref_order", /in time order/],
  ["ref_gone", /does not exist/],
  ["ref_between", /(?<lo>-?\d[\d.e-]*) ?(?:to|\.\.) ?(?<hi>-?\d[\d.e]*)/],
  ["ref_many", /(?:at most|more than) (?<n>\d+) (?!(?:cm|mm|m|s|rpm|V)\b)[a-z]/],
  ["ref_most", /(?:at most|within|up to|more than) (?<hi>\d[\d.e]*)/],
  ["ref_positive", /positive|above 0|>= 0/],
  // the design's schema only tells that something is wrong
  ["ref_value", /no alternative of/],
];

const generalCodes = ["ENGINE_INVALID_DESIGN", "ENGINE_INVALID_ARGUMENT", "ENGINE_INTERNAL"];

/** The refusal in the author's words; without any it stays as it is, but for its code. */
export function wordedReason(refusal: string, lang: string, kind?: KindWords): string {
  const [, code = "", message = refusal] = /^([A-Z][A-Z0-9_]{2,}): (.*)$/s.exec(refusal) ?? [];
  const own = kind?.engineError?.(code, message, lang) ?? kind?.refusalText(message, lang);
  if (own !== undefined && own !== message) return own;
  for (const [key, pattern] of authorsRefusals) {
    const found = pattern.exec(message);
    if (!found) continue;
    const numbers = Object.entries(found.groups ?? {}).map(
      ([name, number]) => [name, formatInputNumber(Number(number), lang)] as const,
    );
    return studioText(lang, key, Object.fromEntries(numbers));
  }
  const key = errorMessageKey(code);
  const says = key === `err_${code.toLowerCase()}` && !generalCodes.includes(code);
  if (!says) return cleanDetail(message);
  // it stands inside another sentence
  const sentence = labText(lang, key);
  return sentence.charAt(0).toLocaleLowerCase(lang) + sentence.slice(1);
}

/** An engine's message without its code and without where in the documents it arose. */
export const cleanDetail = (text: string): string =>
  text
    .replace(/^[A-Z][A-Z0-9_]{2,}: /, "")
    .replace(/\s*\([^\s()]*#\/[^()]*\)/g, "")
    .replace(/\s*\[[^\s[\]]*\]$/, "")
    .trim();
