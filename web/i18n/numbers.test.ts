import { afterEach, expect, test } from "vitest";
import {
  formatFixed,
  formatPlainNumber,
  localizeDigits,
  rewriteNumber,
  setNumberLanguage,
} from "./numbers.ts";

afterEach(() => setNumberLanguage("en"));

test("numbers are written as the page's language writes them", () => {
  setNumberLanguage("ru");
  expect(formatFixed(Math.PI, 2)).toBe("3,14");
  expect(formatPlainNumber(-0.5)).toBe("-0,5");
  expect(formatPlainNumber(1e-7)).toBe("1E-7");
  expect(formatPlainNumber(Number.NaN)).toBe("NaN");
  expect(localizeDigits("3.5 m")).toBe("3.5 m");
  for (const tag of ["en", "en-XA", "no tag"]) {
    setNumberLanguage(tag);
    expect(formatPlainNumber(-1.5), tag).toBe("-1.5");
  }
});

test("other digits come with their own minus and exponent", () => {
  const digits = [..."٠١٢٣٤٥٦٧٨٩"];
  const arabic = { digits, decimal: "٫", minus: "\u061c-", exponent: "أس" };
  expect(rewriteNumber("-1.5e+21", arabic)).toBe("\u061c-١٫٥أس٢١");
  expect(rewriteNumber("1e-7", arabic)).toBe("١أس\u061c-٧");
  expect(rewriteNumber("+5", arabic)).toBe("+٥");
  expect(rewriteNumber("12 %", arabic)).toBe("12 %");
});
