import { roundTo } from "../../../core/src/protocol/math.ts";
import { labText, labTexts } from "../../i18n/labTexts.ts";
import { tableText } from "../../i18n/localeTables.ts";
import { formatPlainNumber } from "../../i18n/numbers.ts";

/**
 * A sentence of a kind's rules and the text that says it to the learner. Each group of the pattern
 * fills the placeholder of the same name; it holds an id, and `names` tells what it is the id of.
 */
export interface RefusalWords {
  pattern: RegExp;
  key: string;
  /** The kinds of thing by placeholder; a group without one is filled in as it is. */
  names?: Readonly<Record<string, string>>;
}

/** What any kind's rules may say. */
const commonRefusals: readonly RefusalWords[] = [
  {
    pattern:
      /is not part of this task|cannot be changed in (the editor|this task)|task does not offer|not one the task offers|is not allowed$/,
    key: "de_notOffered",
  },
];

/** A refused edit in the learner's words; a sentence that nobody has words for stays as it is. */
export function wordRefusal(
  message: string,
  lang: string,
  table: readonly RefusalWords[],
  nameOf: (kind: string, id: string) => string,
): string {
  for (const { pattern, key, names = {} } of [...table, ...commonRefusals]) {
    const found = pattern.exec(message);
    if (!found) continue;
    const vars = Object.entries(found.groups ?? {}).map(([place, id]) => {
      const kind = Object.hasOwn(names, place) ? names[place] : undefined;
      return [place, kind === undefined ? id : nameOf(kind, id)];
    });
    return labText(lang, key, Object.fromEntries(vars));
  }
  return message;
}

/** How the values of one thing of a design are called: `param` is filled with the thing's name. */
export interface ObjectValueWords {
  key: string;
  param: string;
  name(id: string): string;
}

/**
 * The name of an engine's value. A value of the whole design, "mass", has the text `dv_mass`; one of
 * a thing, "force:bar1", is worded by the entry for "force". Others keep their key.
 */
export function wordValue(
  valueKey: string,
  lang: string,
  ofObjects: ReadonlyMap<string, ObjectValueWords>,
): string {
  const colon = valueKey.indexOf(":");
  if (colon < 0) {
    const key = `dv_${valueKey}`;
    return tableText(labTexts.source, key) === undefined ? valueKey : labText(lang, key);
  }
  const words = ofObjects.get(valueKey.slice(0, colon));
  if (!words) return valueKey;
  return labText(lang, words.key, { [words.param]: words.name(valueKey.slice(colon + 1)) });
}

/** A number for the learner: rounded, halves upwards, without needless zeros, in the page's digits. */
export function rounded(value: number, decimals = 3): string {
  return formatPlainNumber(roundTo(value, decimals));
}
