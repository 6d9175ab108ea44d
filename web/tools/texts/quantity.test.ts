import { expect, test } from "vitest";
import { formatQuantity, quantity } from "./quantity.ts";
import { localUnit } from "./units.ts";

test.each([
  [0.0123, "A", "12.3 mA"],
  [0.5, "A", "500 mA"],
  [0.9999999999999999, "A", "1 A"],
  [-0.5, "A", "-500 mA"],
  [2.5e-7, "A", "0.25 µA"],
  [5e-10, "A", "0 A"],
  [4e-7, "s", "0 s"],
  [0.0005, "V", "0.5 mV"],
  [0.0042, "m", "4.2 mm"],
  [0.02, "m", "0.02 m"],
  [12345, "J", "12.3 kJ"],
  [9999, "J", "9999 J"],
  [1500, "ohm", "1.5 kΩ"],
  [2.2e6, "ohm", "2.2 MΩ"],
  [330, "ohm", "330 Ω"],
  // a prefix follows the rounded value
  [0.0009996, "A", "1.00 mA"],
  [0.9999, "A", "1.00 A"],
  [999.4, "ohm", "999 Ω"],
  [999.6, "ohm", "1.00 kΩ"],
  [999900, "ohm", "1.00 MΩ"],
  [0.0012345, "s", "0.00123 s"],
  [123.456, "deg", "123 °"],
  [1 / 3, "kg", "0.333 kg"],
  // a rounded value keeps its zeros, an exact one doesn't
  [2.5, "s", "2.5 s"],
  [2.5001, "s", "2.50 s"],
  [9.996, "s", "10.0 s"],
  [99.96, "s", "100 s"],
  [100, "s", "100 s"],
  [-4e-7, "s", "0 s"],
  [0.5, "1", "0.5"],
  [undefined, "s", "-"],
  [Number.NaN, "s", "-"],
])("%s %s reads %s", (value, unit, text) => {
  expect(quantity(value, unit)).toBe(text);
});

test("a moving value keeps its zeros", () => {
  expect([0.4, 0.41, 12].map(value => quantity(value, "s", true))).toEqual([
    "0.400 s",
    "0.410 s",
    "12.0 s",
  ]);
});

test.each([
  ["Ω", "Ом"],
  ["kN", "кН"],
  ["µA", "мкА"],
  ["m/s²", "м/с²"],
  ["mm^2", "мм²"],
  ["W/(m²·K)", "Вт/(м²·К)"],
  ["°C", "°C"],
])("%s is written %s in Russian", (symbol, russian) => {
  expect(localUnit(symbol, "ru")).toBe(russian);
});

test("a value without an end keeps its unit", () => {
  expect(formatQuantity(Number.POSITIVE_INFINITY, "ohm")).toEqual({ num: "–", unit: "Ω" });
});
