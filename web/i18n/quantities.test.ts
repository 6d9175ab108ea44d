import { expect, test, vi } from "vitest";
import { wholeQuantities } from "./quantities.ts";

/** With the marks that keep a line from breaking made visible. */
const seen = (text: string) => text.replaceAll("\u00a0", "_").replaceAll("\u2060", "+");

test.each([
  ["59.98 W after 5 min, 2 %, −18 °C, 90 °/s", "59.98_W after 5_min, 2_%, −18_°C, 90_°/s"],
  ["Скорость вверх (м/с): 3 м/с", "Скорость вверх (м/+с): 3_м/+с"],
  ["1500 об/мин, 0,5 кПа·с/мл, 2 Вт/(м²·К)", "1500_об/+мин, 0,5_кПа·с/+мл, 2_Вт/+(м²·К)"],
  ["السرعة \u20683.7\u2069 m/s و\u200e5 W\u200e", "السرعة \u20683.7\u2069_m/s و\u200e5_W\u200e"],
  ["ፍጥነቱ 5 m/s ነው፣ 4 ከ 4", "ፍጥነቱ 5_m/s ነው፣ 4 ከ 4"],
  ["4 of 4 lessons, да/нет", "4 of 4 lessons, да/нет"],
])("%s", (text, whole) => {
  expect(seen(wholeQuantities(text))).toBe(whole);
  expect(wholeQuantities(wholeQuantities(text))).toBe(wholeQuantities(text));
});

test("Firefox parts units in Latin letters, too", async () => {
  vi.stubGlobal("CSS", { supports: () => true });
  vi.resetModules();
  const firefox = await import("./quantities.ts");
  vi.unstubAllGlobals();
  expect(seen(firefox.wholeQuantities("3 m/s, 2 W/(m²·K), on/off"))).toBe(
    "3_m/+s, 2_W/+(m²·K), on/off",
  );
});
