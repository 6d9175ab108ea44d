import { expect, test } from "vitest";
import { encodeUtf8 } from "../protocol/bytes.ts";
import { parseChosenJson, parseStrictJson } from "./strictJson.ts";

const nested = (levels: number) => "[".repeat(levels) + "]".repeat(levels);

test.each([
  ["a key in siblings, nested objects and lists", '{"a":{"a":1},"b":[{"a":1},{"a":2}]}'],
  ["quotes, braces and a final backslash in texts", '{"a":"}\\"[{\\\\","b":"a","c":["a","a"]}'],
  ["32 levels", nested(32)],
  ["__proto__ as a name", '{"__proto__":1,"constructor":2}'],
])("reads %s", (_, text) => {
  expect(parseStrictJson(encodeUtf8(text), "x.json")).toEqual(JSON.parse(text));
});

test.each<[string, string | number[], string]>([
  ["33 levels", nested(33), "nesting deeper than 32 levels"],
  ["half a million levels", nested(500000), "nesting deeper than 32 levels"],
  ["a repeated key", '{"a":1,"b":[{}],"a":1}', 'duplicate key "a"'],
  ["a repeated key in disguise", '{"a":1,"\\u0061":1}', 'duplicate key "a"'],
  ["a repeated __proto__", '{"__proto__":1,"__proto__":1}', 'duplicate key "__proto__"'],
  ["a byte-order mark", "\ufeff{}", "byte-order mark is not allowed"],
  ["a lone byte", [0x22, 0xff, 0x22], "not valid UTF-8"],
  ["an encoded surrogate", [0x22, 0xed, 0xa0, 0x80, 0x22], "not valid UTF-8"],
  ["nothing", "", ""],
  ["a syntax error before a repeated key", '{"a":1,"a":1', ""],
])("refuses %s", (_, content, message) => {
  const bytes = typeof content === "string" ? encodeUtf8(content) : new Uint8Array(content);
  expect(() => parseStrictJson(bytes, "x.json")).toThrow(
    expect.objectContaining({
      code: "JSON_INVALID",
      where: "x.json",
      message: message === "" ? expect.any(String) : `${message} [x.json]`,
    }),
  );
});

test("a chosen file that would hold the page is refused before it is parsed", () => {
  const project = JSON.stringify({ pack: "A".repeat(3_000_000), notes: ['\\"{['.repeat(300_000)] });
  expect(JSON.stringify(parseChosenJson(project))).toBe(project);
  for (const hostile of [
    nested(1001),
    "[".repeat(2_000_000),
    `["\\\\",${"{},".repeat(400_000)}1]`,
    `[${'"",'.repeat(1_000_001)}1]`,
  ]) {
    expect(() => parseChosenJson(hostile)).toThrow(
      expect.objectContaining({ code: "JSON_INVALID" }),
    );
  }
});
