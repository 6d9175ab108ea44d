import type { LessonExpression } from "../../../core/src/lesson/lessonExpression.ts";
import { formatQuantity, prefixedSymbols } from "../../tools/texts/quantity.ts";
import { localUnit, unitSymbol } from "../../tools/texts/units.ts";
import type { LessonLanguage } from "./bilingual.ts";
import { unitLabel } from "./values.ts";

// Learners read "12.3 mA" among the results, so a text about them may write "{current} mA" too.

/** The unit with which the results show a value of that size; its own for a size of 0. */
export function resultUnit(size: number, unit: string, language: LessonLanguage): string {
  const { unit: symbol } = formatQuantity(size, unit);
  return symbol === unitSymbol(unit) ? unitLabel(unit, language) : localUnit(symbol, language);
}

/** The factor of the unit that the text has behind `{name}`: 0.001 for "{current} mA". */
export function writtenFactor(
  text: string,
  name: string,
  unit: string,
  language: LessonLanguage,
): number {
  const [, behind = ""] = text.split(`{${name}}`);
  const [symbol] = /^\p{L}+/u.exec(behind.trimStart()) ?? [];
  const prefixed = prefixedSymbols(unit).find(([, one]) => localUnit(one, language) === symbol);
  return prefixed?.[0] ?? 1;
}

/** The result as a number of that unit. */
export function resultIn(factor: number, measure: string): LessonExpression {
  if (factor === 1) return { measure };
  return factor < 1
    ? { op: "mul", args: [{ measure }, Math.round(1 / factor)] }
    : { op: "div", args: [{ measure }, factor] };
}
