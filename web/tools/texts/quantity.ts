import { localizeDigits } from "../../i18n/numbers.ts";
import { localUnit, unitSymbol } from "./units.ts";

/**
 * From how small or how large a unit is written with a prefix, and the prefixes by their factors.
 * What three digits round up to a round value counts as that: 999.9 mA are 1 A.
 */
interface PrefixRule {
  below?: number;
  from?: number;
  prefixes: readonly (readonly [factor: number, prefix: string])[];
}

type Prefixes = PrefixRule["prefixes"];
const milli: Prefixes = [[1e-3, "m"]];
const kilo: Prefixes = [[1e3, "k"]];
const prefixRules: ReadonlyMap<string, PrefixRule> = new Map<string, PrefixRule>([
  ["A", { below: 0.9995, prefixes: [[1e-6, "µ"], ...milli] }],
  ["V", { below: 0.09995, prefixes: milli }],
  ["W", { below: 0.09995, prefixes: milli }],
  ["m", { below: 0.009995, prefixes: milli }],
  ["J", { from: 1e4, prefixes: kilo }],
  ["N", { from: 1e4, prefixes: kilo }],
  ["Pa", { from: 1e4, prefixes: kilo }],
  ["ohm", { from: 999.5, prefixes: [...kilo, [1e6, "M"]] }],
]);

/** Below this a value is what the calculation left over. */
export const zeroThreshold = (unit: string) => (unit === "A" || unit === "W" ? 1e-9 : 1e-6);

const maxDecimals = 12;

/**
 * Writes a measured value with its unit, as the page's language writes both, or "-" without one. A value that is
 * `moving` always has as many digits, so that it stands still while it changes.
 */
export function quantity(value: number | undefined, unit: string, moving = false): string {
  if (value === undefined || !Number.isFinite(value)) return "-";
  const shown = formatQuantity(value, unit, moving);
  const text = `${localizeDigits(shown.num)} ${localUnit(shown.unit)}`.trimEnd();
  // an Arabic minus begins with a mark that would turn round the unit too
  return text.startsWith("\u061c") ? `\u200e${text}` : text;
}

/** Three significant digits and the prefix that keeps them short. */
export function formatQuantity(
  value: number,
  unit: string,
  moving = false,
): { num: string; unit: string } {
  if (!Number.isFinite(value)) return { num: "–", unit: unitSymbol(unit) };
  const size = Math.abs(value);
  if (size < zeroThreshold(unit)) return { num: "0", unit: unitSymbol(unit) };
  const { below = 0, from = Number.POSITIVE_INFINITY, prefixes = [] } = prefixRules.get(unit) ?? {};
  const prefixed = size < below || size >= from;
  const written = Number(size.toPrecision(3));
  const fitting = prefixed
    ? (prefixes.filter(([f]) => f <= written).at(-1) ?? prefixes[0])
    : undefined;
  const [factor, prefix] = fitting ?? [1, ""];
  return { num: threeDigits(value / factor, moving), unit: prefix + unitSymbol(unit) };
}

/** The symbols under which the unit may be shown besides its own, each with its factor. */
export function prefixedSymbols(unit: string): (readonly [factor: number, symbol: string])[] {
  const { prefixes = [] } = prefixRules.get(unit) ?? {};
  return prefixes.map(([factor, prefix]) => [factor, prefix + unitSymbol(unit)]);
}

/** An exact value loses its useless zeros; a rounded one keeps them, and they say how exact it is. */
function threeDigits(calculated: number, moving: boolean): string {
  // 5.625 that a calculation missed by its last digit is still rounded as 5.625
  const value = Number(calculated.toPrecision(12));
  // the exponent after rounding: 9.996 is written as 10.0
  const exponent = Number(value.toExponential(2).split("e")[1]);
  const text = value.toFixed(Math.min(Math.max(2 - exponent, 0), maxDecimals));
  const exact = Math.abs(Number(text) - value) <= 1e-9 * Math.max(1, Math.abs(value));
  return exact && !moving && text.includes(".") ? text.replace(/\.?0+$/, "") : text;
}
