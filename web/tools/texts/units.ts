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
