import { primaryLanguage } from "../../i18n/languageTags.ts";
import { languageOfNumbers } from "../../i18n/numbers.ts";

const unitSymbols: ReadonlyMap<string, string> = new Map([
  ["1", ""],
  ["ohm", "Ω"],
  ["m/s^2", "m/s²"],
  ["deg", "°"],
  ["deg/s", "°/s"],
  ["deg/s^2", "°/s²"],
  ["%", "%"],
  ["kg/m^3", "kg/m³"],
  ["mPa*s", "mPa·s"],
  ["kPa*s/mL", "kPa·s/mL"],
  ["degC", "°C"],
  ["m^2", "m²"],
  ["W/(m*K)", "W/(m·K)"],
  ["J/(kg*K)", "J/(kg·K)"],
  ["W/(m^2*K)", "W/(m²·K)"],
]);

/** How a unit of the documents is shown; nothing for a plain count. */
export function unitSymbol(unit: string): string {
  return unitSymbols.get(unit) ?? unit;
}

const russianUnits: ReadonlyMap<string, string> = new Map(
  Object.entries({
    ...{ m: "м", cm: "см", mm: "мм", km: "км", s: "с", ms: "мс", min: "мин", h: "ч" },
    ...{ g: "г", kg: "кг", t: "т", L: "л", mL: "мл", N: "Н", kN: "кН", Pa: "Па", mPa: "мПа" },
    ...{ kPa: "кПа", MPa: "МПа", J: "Дж", kJ: "кДж", MJ: "МДж", W: "Вт", mW: "мВт", kW: "кВт" },
    ...{ A: "А", mA: "мА", µA: "мкА", V: "В", mV: "мВ", µV: "мкВ", kV: "кВ", K: "К", Hz: "Гц" },
    ...{ Ω: "Ом", kΩ: "кОм", MΩ: "МОм" },
  }),
);

/** Writes a unit's symbol in a language, without one in that of the page's numbers. */
export function localUnit(symbol: string, lang = languageOfNumbers()): string {
  const raised = symbol.replace("^2", "²").replace("^3", "³");
  if (primaryLanguage(lang) !== "ru" || raised === "°C") return raised;
  return raised.replace(/\p{L}+/gu, name => russianUnits.get(name) ?? name);
}

/** "Temperature (°C)" for "Temperature"; a plain count stays as it is. */
export const addUnitSuffix = (label: string, unit: string, lang: string): string =>
  label + unitSuffix(unit, lang);

/** "Temperature (°C)" without the unit, for a place where the value has it. */
export function stripUnitSuffix(label: string, unit: string, lang: string): string {
  const suffix = unitSuffix(unit, lang);
  return suffix && label.endsWith(suffix) ? label.slice(0, -suffix.length) : label;
}

function unitSuffix(unit: string, lang: string): string {
  const symbol = localUnit(unitSymbol(unit), lang);
  return symbol && ` (${symbol})`;
}
