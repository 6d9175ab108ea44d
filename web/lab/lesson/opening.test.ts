import { zipSync } from "fflate";
import { afterEach, expect, test, vi } from "vitest";
import { pagelessLab } from "../testing.ts";
import { importFile, looksLikeJson } from "./opening.ts";

afterEach(() => vi.unstubAllGlobals());

test.each([
  ["{}", true],
  ["\uFEFF          {", true],
  [`${" ".repeat(64)}{`, true],
  [`${" ".repeat(65)}{`, false],
  ["PK\u0003\u0004{", false],
  ["", false],
])("JSON begins with a brace after few blanks: %j", (text, json) => {
  expect(looksLikeJson(new TextEncoder().encode(text))).toBe(json);
});

test("only a project file may be larger than a lesson", async () => {
  const { app } = pagelessLab();
  const limit = 25 * 1024 * 1024;
  const read: string[] = [];
  app.importBytes = async (_, name = "") => read.push(name) > 0;
  for (const [name, start, size] of [
    ["lesson", "PK", limit],
    ["large lesson", "PK", limit + 1],
    ["project", "{", limit + 1],
    ["huge project", "{", 64 * 1024 * 1024 + 1],
  ] as const) {
    const file = new File([start, new Uint8Array(size - start.length)], name);
    await importFile(app, file, () => {});
  }
  expect(read).toEqual(["lesson", "project"]);
  expect(app.imports.lastError).toMatchObject({ code: "ARCHIVE_TOO_LARGE", where: "huge project" });
});

test.each(["Anna (1)/урок.VORNPACK", "work.vornproject"])(
  "a zipped file must be unpacked first: %s",
  async name => {
    const { app, said } = pagelessLab();
    const file = new Uint8Array(70_000);
    expect(await app.importBytes(zipSync({ "letter.docx": file, [name]: file }))).toBe(false);
    expect(said.at(-1)).toContain("unpack it first");
  },
);
