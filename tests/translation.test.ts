import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { runTranslation } from "../bin/translation.ts";
import { samplePack } from "../core/src/testing/samplePack.ts";
import { labEnglishTexts } from "../web/i18n/labTexts.ts";
import { sourceRevision } from "../web/i18n/lessonTranslation.ts";

const folder = mkdtempSync(join(tmpdir(), "translation-"));
afterAll(() => rmSync(folder, { recursive: true }));

let lines: string[];
beforeEach(() => {
  lines = [];
  vi.spyOn(console, "log").mockImplementation(line => lines.push(line));
});

/** Checks a file with this content and returns the exit code, followed by what was said. */
function check(content: object | string, ...more: string[]): unknown[] {
  const file = join(folder, "file");
  writeFileSync(file, typeof content === "string" ? content : JSON.stringify(content));
  lines = [];
  return [runTranslation(["check", file, ...more]), ...lines.slice(1)];
}

test("a lesson's translation is compared with its lesson", () => {
  const title = "Set {v} to 5 V";
  const lesson = join(folder, "lesson.vornpack");
  writeFileSync(
    lesson,
    samplePack(({ documents }) => {
      documents["locales/en"].strings.title = title;
    }),
  );
  const translation = (text: string, changes: object = {}) => ({
    format: "vornalis.lesson-translation",
    formatVersion: "0.1",
    pack: { id: "org.vornalis.test.fall", version: "1.0.0" },
    locale: "sw",
    source: { locale: "en", revision: sourceRevision(new Map([["title", title]]), ["title"]) },
    status: "needs-review",
    translators: [{ name: "Amina" }],
    reviewers: [],
    strings: { title: text },
    ...changes,
  });
  expect(check(translation("Weka {v} hadi volti 5"), lesson)).toEqual([
    0,
    "  warning  title: should keep the unit (V)",
    "  ok       org.vornalis.test.fall 1.0.0 in sw: 1 texts, needs-review",
  ]);
  expect(check(translation("Weka 5 V"), lesson)).toEqual([
    1,
    "  failed   title: must hold the same {values} as the source ({v} in the lesson, {} here)",
  ]);
  expect(check(translation("Weka 5 V"))).toEqual([0, expect.stringMatching(/name the lesson's/)]);
  expect(check(translation("x", { status: "verified" }))).toEqual([
    1,
    "  failed   verified needs a reviewer",
  ]);
  expect(check("hello")).toEqual([1, "  failed   translation file is not JSON"]);
});

test("a table of interface texts is compared with the English one", () => {
  const table = { ...labEnglishTexts, language: "sw", status: "partial", role: undefined };
  const [key = ""] = Object.keys(table.strings);
  expect(check({ ...table, strings: { [key]: table.strings[key] } })).toEqual([
    0,
    expect.stringMatching(/^ {2}ok {7}lab texts in sw: 1 of \d+, partial$/),
  ]);
  expect(check({ ...table, strings: { [key]: " ", no_such_text: "x" } })).toEqual([
    1,
    `  failed   ${key}: has no text`,
    "  failed   no_such_text: the source has no text under this key",
  ]);
});
