import type { LessonPack } from "../lesson/pack.ts";

const units = [
  "mm cm m km mm² cm² m² mg g kg mL L ms s min h",
  "m/s m/s² km/h mL/s N kN Pa kPa MPa J kJ MJ W kW",
  "mA A V kV Ω kΩ Hz % ° °C",
  "мм см м км мм² см² м² мг г кг мл л мс с мин ч",
  "м/с м/с² км/ч мл/с Н кН Па кПа МПа Дж кДж МДж Вт кВт",
  "мА А В кВ Ом кОм Гц",
].flatMap(line => line.split(" "));
// a number may also be a placeholder that the page fills in
const looseUnit = new RegExp(`[\\w{.,]*[\\d}] (?:${units.join("|")})(?![\\p{L}\\d/²{])`, "gu");

/**
 * Finds numbers with a plain space before their unit, where a line may break. Each is told as
 * "language key: number and unit".
 */
export function findLooseUnits({ locales }: Pick<LessonPack, "locales">): string[] {
  return [...locales].flatMap(([tag, texts]) =>
    [...texts].flatMap(([key, text]) =>
      Array.from(text.matchAll(looseUnit), ([found]) => `${tag} ${key}: ${found}`),
    ),
  );
}
