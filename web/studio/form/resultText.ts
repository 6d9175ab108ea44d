import {
  type MeasurementKind,
  specialValueText,
  specialValueWords,
} from "../../tools/texts/specialValues.ts";
import { formatValue } from "../model/values.ts";

/** A result of the engine as learners read it: some numbers stand for a word. */
export const resultText = (
  lang: string,
  value: number,
  unit: string,
  special: MeasurementKind | undefined,
  digits = 6,
): string =>
  specialValueText(special, value, specialValueWords(lang)) ??
  formatValue(value, unit, lang, digits);
