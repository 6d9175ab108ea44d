import { expect, test } from "vitest";
import { encodeUtf8 } from "../../core/src/protocol/bytes.ts";
import { samplePack } from "../../core/src/testing/loadedPack.ts";
import {
  applyLessonTranslation,
  checkLessonTranslation,
  dropTranslationLocale,
  loadLessonTranslation,
  readTranslationBytes,
  sourceRevision,
} from "./lessonTranslation.ts";

const originals = new Map([
  ["pack.title", "Lamp"],
  ["task", "Set {v} on R1 to 5 V"],
  ["less", "a <b"],
]);

function lessonPack() {
  const pack = samplePack({});
  pack.locales.set("en", originals);
  return pack;
}

const complete = { "pack.title": "Taa", task: "Weka {v} kwenye R1 hadi 5 V", less: "a <b" };

function translation(strings: Record<string, unknown> = complete, changes: object = {}) {
  return {
    format: "vornalis.lesson-translation",
    formatVersion: "0.1",
    pack: { id: "vornalis.sample", version: "1.0.0" },
    locale: "sw",
    source: { locale: "en", revision: sourceRevision(originals, Object.keys(strings)) },
    status: "partial",
    translators: [{ name: "Amina" }],
    reviewers: [],
    strings,
    ...changes,
  };
}

test("the revision names the texts, whatever order they are asked for in", () => {
  // printf '{"a":"é","b":"x"}' | sha256sum
  const texts = new Map([
    ["b", "x"],
    ["a", "é"],
    ["c", "y"],
  ]);
  expect(sourceRevision(texts, ["b", "a", "b", "none"])).toBe("4d11748e2c7b7168");
});

test("finds what is wrong with the file", () => {
  const cases: [object, string[]][] = [
    [{}, []],
    [{ note: "n", updated: "2026-01-02" }, []],
    [{ formatVersion: 0.1 }, ["VERSION formatVersion 0.1 (this app reads 0.1)"]],
    [{ formatVersion: undefined }, ["VERSION formatVersion missing (this app reads 0.1)"]],
    [{ extra: 1 }, ['INVALID unknown field "extra"']],
    [
      { pack: { id: "sample", version: "1.0.0" } },
      ["INVALID pack must name a pack id and version"],
    ],
    [{ reviewers: undefined }, ["INVALID reviewers must list people by name"]],
    [{ translators: [] }, ["INVALID translators must list people by name"]],
    [{ status: "verified" }, ["STATUS verified needs a reviewer"]],
    [{ strings: [] }, ["INVALID strings must hold the translated texts"]],
    [{ strings: { task: " " } }, ["EMPTY task"]],
    [{ strings: { Task: "x" } }, ["INVALID Task not a text key"]],
    [{ strings: { task: "e\u0301\u202e" } }, ["NOT_NFC task", "CONTROL_CHARS task"]],
  ];
  for (const [changes, problems] of cases) {
    expect(said(checkLessonTranslation(translation(complete, changes)))).toEqual(problems);
  }
  expect(said(checkLessonTranslation(null))).toEqual(["INVALID not an object"]);
});

function said(problems: ReturnType<typeof checkLessonTranslation>): string[] {
  return problems.map(({ code, key, detail }) =>
    [code.replace("TRANSLATION_", ""), key, detail].filter(Boolean).join(" "),
  );
}

test("compares each text with the lesson's", () => {
  const cases: [Record<string, string>, string[]][] = [
    [complete, []],
    [{ task: "Weka R1 hadi 5 V" }, ["PLACEHOLDERS task {v} in the lesson, {} here"]],
    [{ task: "Weka {v}, R1: volti 5" }, ["UNIT_CHANGED task V"]],
    [{ task: "Weka {v}, R2: 5 V" }, ["NAME_CHANGED task R1"]],
    [{ "pack.title": "<b>Taa" }, ["MARKUP pack.title"]],
    [{ constructor: "x" }, ["UNKNOWN_KEY constructor"]],
  ];
  for (const [strings, problems] of cases) {
    expect(said(checkLessonTranslation(translation(strings), lessonPack()))).toEqual(problems);
  }
});

test("compares the file with the lesson", () => {
  const cases: [object, string[]][] = [
    [
      { pack: { id: "vornalis.sample", version: "1.0.1" } },
      ["PACK_MISMATCH translates vornalis.sample 1.0.1, this lesson is vornalis.sample 1.0.0"],
    ],
    [{ locale: "en" }, ["LOCALE_EXISTS the lesson has en texts of its own"]],
    [{ source: { locale: "ru", revision: "0".repeat(16) } }, ["SOURCE the lesson has no ru texts"]],
    [
      { source: { locale: "en", revision: "0".repeat(16) } },
      ["SOURCE_CHANGED the lesson's texts differ from the ones this translation was made from"],
    ],
    [{ status: "needs-review" }, ["STATUS needs-review but 2 texts are missing"]],
  ];
  for (const [changes, problems] of cases) {
    const value = translation({ "pack.title": "Taa" }, changes);
    expect(said(checkLessonTranslation(value, lessonPack()))).toEqual(problems);
  }
});

test("reads a file, installs it and takes it away", () => {
  const bytes = (value: unknown) => encodeUtf8(`\ufeff${JSON.stringify(value)}`);
  const pack = lessonPack();
  const { translation: loaded, warnings } = loadLessonTranslation(bytes(translation()), pack);
  expect(warnings).toEqual([]);
  applyLessonTranslation(pack, loaded);
  applyLessonTranslation(pack, loaded);
  expect(pack.manifest.locales).toEqual(["en", "sw"]);
  expect(pack.locales.get("sw")?.get("pack.title")).toBe("Taa");
  dropTranslationLocale(pack, "sw", ["en"]);
  dropTranslationLocale(pack, "en", ["en"]);
  expect(pack.manifest.locales).toEqual(["en"]);
  expect([...pack.locales.keys()]).toEqual(["en"]);

  expect(() => loadLessonTranslation(bytes(translation({ less: "x".repeat(4001) })), pack)).toThrow(
    expect.objectContaining({
      code: "TRANSLATION_TOO_LONG",
      where: "strings.less",
      message: "4001 characters (less) [strings.less]",
    }),
  );
  const refused: [Uint8Array, string][] = [
    [new Uint8Array(1_048_577), "translation file is 1048577 bytes (limit 1048576)"],
    [new Uint8Array([0xff, 0xfe]), "translation file is not UTF-8 text"],
    [encodeUtf8("{"), "translation file is not JSON"],
  ];
  for (const [file, message] of refused) expect(() => readTranslationBytes(file)).toThrow(message);
});
