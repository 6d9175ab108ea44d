import { roundTo } from "../../../../core/src/protocol/math.ts";
import { formatPlainNumber } from "../../../i18n/numbers.ts";
import type { ScaleFormat } from "../scaleLegend.ts";

/** Three significant digits, but never less than whole units. */
function threeDigits(value: number): string {
  if (value === 0 || !Number.isFinite(value)) return formatPlainNumber(0);
  const decimals = Math.max(0, 2 - Math.floor(Math.log10(Math.abs(value))));
  return formatPlainNumber(roundTo(value, decimals));
}

export const pressureText = (kilopascals: number): string => `${threeDigits(kilopascals)} kPa`;

export const pressureScaleFormat: ScaleFormat = {
  unit: "kPa",
  key: "fl_scale",
  fmt: pressureText,
};
