import { afterEach, expect, test } from "vitest";
import { isRightToLeft, scriptAwareParents } from "./languageTags.ts";
import type { InterfaceLocale } from "./localeTables.ts";
import {
  markContentTexts,
  recordTextOrigin,
  setShownLanguage,
  TextCatalog,
  textOrigin,
} from "./textCatalog.ts";

function table(
  language: string,
  strings: Record<string, string>,
  header: Partial<InterfaceLocale> = {},
): InterfaceLocale {
  return {
    language,
    namespace: "lab",
    status: "needs-review",
    translators: [],
    reviewers: [],
    updated: "",
    strings,
    ...header,
  };
}

function catalog(...translations: InterfaceLocale[]): TextCatalog {
  const english = table("en", { run: "Run {n} of {name}", stop: "Stop", pi: "PI", off: "off" });
  const texts = new TextCatalog("lab", english, undefined, {
    parents: scriptAwareParents,
    isolate: isRightToLeft,
  });
  for (const translation of translations) texts.register(translation);
  return texts;
}

afterEach(() => setShownLanguage("en"));

test("a text comes from the closest language that has it", () => {
  const texts = catalog(
    table("ar", { stop: "قف", off: "" }),
    table("AR_eg", { off: "مصر" }),
    table("ha", { stop: "Tsaya" }),
  );
  expect(texts.languages).toEqual(["en", "ar", "ar-EG", "ha"]);
  expect(texts.t("ar-EG", "stop")).toBe("قف");
  expect(texts.t("ar-EG", "off")).toBe("مصر");
  expect(texts.t("ar", "off")).toBe("off");
  expect(texts.t("ha-Arab", "stop")).toBe("Stop");
  expect(texts.t("ar", "constructor")).toBe("constructor");
  expect(texts.shownLanguage("ar-EG")).toBe("ar-EG");
  expect(texts.shownLanguage("zgh")).toBe("en");
  expect(texts.status("ar")).toBe("partial");
  expect(texts.status("zgh")).toBe("fallback");
  expect(() => texts.register(table("english", {}))).toThrow("english: not a language tag");
  expect(() => texts.register(table("sw", {}, { namespace: "studio" }))).toThrow(
    "sw/studio: not the lab texts",
  );
});

test("values are filled in once and kept apart from right-to-left text", () => {
  const texts = catalog();
  expect(texts.t("en", "run", { n: 3, name: "{n}" })).toBe("Run 3 of {n}");
  expect(texts.t("en", "run", { n: 3, toString: "x" })).toBe("Run 3 of {name}");
  expect(texts.t("ar", "run", { n: 3 })).toBe("Run \u20683\u2069 of {name}");
});

test("remembers which shown texts are foreign to the page", () => {
  const texts = catalog(table("ru", { pi: "PI", off: "off" }, { keptInSource: ["pi"] }));
  setShownLanguage("ru");
  for (const key of ["stop", "pi", "off"]) texts.t("ru", key);
  expect(textOrigin(" Stop ")).toEqual({ lang: "en", kind: "fallback" });
  expect(textOrigin("PI")).toEqual({ lang: "en", kind: "kept" });
  expect(textOrigin("off")).toBeUndefined();

  markContentTexts([
    ["Stop", "en-GB"],
    ["Стоп", "ru"],
  ]);
  texts.t("ru", "stop");
  expect(textOrigin("Stop")).toEqual({ lang: "en-GB", kind: "content" });
  expect(textOrigin("Стоп")).toBeUndefined();

  // the page keeps "5 W" on one line, by other marks than the text was recorded with
  recordTextOrigin("Lamp, 5 W", "en");
  expect(textOrigin("Lamp, 5\u00a0W")).toBeDefined();

  // The registry holds 4000 texts; the one used last stays longest.
  for (let i = 0; i < 3997; i++) recordTextOrigin(`text ${i}`, "en");
  recordTextOrigin("Stop", "en");
  recordTextOrigin("one more", "en");
  expect(textOrigin("PI")).toBeUndefined();
  expect(textOrigin("Stop")).toBeDefined();
});
