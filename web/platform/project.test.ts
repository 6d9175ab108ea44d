import { expect, test } from "vitest";
import { encodeUtf8 } from "../../core/src/protocol/bytes.ts";
import { decodeProject, encodeProject, type ProjectRecord, validateProject } from "./project.ts";

const project: ProjectRecord = {
  version: 2,
  savedAt: "2024-05-01T09:30:00.000Z",
  pack: new Uint8Array([80, 75, 3, 4, 255]),
  parameters: { mass: 2.5, constructor: 1 } as never,
  edits: { box: -0.25 },
  lang: "pt-BR",
  viewMode: "persp",
  low: false,
  speed: 10,
  builder: {
    design: { parts: [{ id: "a" }] },
    challenges: { first: { assisted: true } },
    mode: "build",
    results: { turn: 360, ratio: null },
    view: "2d",
  },
  translations: ["{}"],
};

test("a project comes back from its file as it was", () => {
  const bytes = encodeProject(project);
  expect(validateProject(decodeProject(bytes))).toEqual(project);
  // devices break long base64 texts into lines
  const text = new TextDecoder().decode(bytes).replace("UEsDBP8=", "UEsD\\nBP8");
  expect(validateProject(decodeProject(encodeUtf8(`\ufeff${text}`)))).toEqual(project);
});

test.each([
  ["null", "not a saved VORNALIS project"],
  ['{"format":"other"}', "not a saved VORNALIS project"],
  [
    '{"format":"vornalis-project","version":2}',
    "saved project format 2 is not supported by this app version",
  ],
  [
    '{"format":"vornalis-project","version":{"toString":1}}',
    'saved project format {"toString":1} is not supported by this app version',
  ],
  ['{"format":"vornalis-project","version":1,"project":null}', "saved project has no package"],
  ['{"format":"vornalis-project","version":1,"project":{"pack":"UEs*"}}', "not base64"],
])("refuses the file %s", (text, message) => {
  expect(() => decodeProject(encodeUtf8(text))).toThrow(new Error(message));
});

const numbered = (count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, i) => [`r${i}`, i]));
const building = (changes: object) => ({ builder: { ...project.builder, ...changes } });

test.each<[string, object]>([
  ["unsupported project version 3", { version: 3 }],
  ["unsupported project version undefined", { version: undefined }],
  ["package bytes missing or too large", { pack: new Uint8Array() }],
  ["package bytes missing or too large", { pack: new Uint8Array(26214401) }],
  ["package bytes missing or too large", { pack: "UEsD" }],
  ["lang", { lang: "pt-br" }],
  ["viewMode", { viewMode: "3d" }],
  ["low", { low: 0 }],
  ["speed", { speed: 9 }],
  ["speed", { speed: 0 }],
  ["speed", { speed: 301, parameters: { mass: Number.NaN } }],
  ["savedAt", { savedAt: "x".repeat(41) }],
  ["builder", { builder: null }],
  ["builder", building({ mode: "play" })],
  ["builder", building({ challenges: [] })],
  ["builder.challenges.a", building({ challenges: { a: { assisted: 1 } } })],
  ["builder.design too large", building({ design: "x".repeat(199999) })],
  ["builder.results", building({ results: numbered(41) })],
  ["builder.results.r", building({ results: { r: "1" } })],
  ["builder.view", building({ view: "persp" })],
  ["translations", { translations: new Array(21).fill("") }],
  ["parameters must be an object", { parameters: [] }],
  ["parameters.Mass is invalid", { parameters: { Mass: 1 } }],
  ["edits.__proto__ is invalid", { edits: JSON.parse('{"__proto__":1}') }],
  ["edits.box is invalid", { edits: { box: Number.POSITIVE_INFINITY } }],
])("refuses a record: %s", (message, changes) => {
  expect(() => validateProject({ ...project, ...changes })).toThrow(
    expect.objectContaining({ code: "PROJECT_INVALID", where: "", message }),
  );
});

test("normalises what it accepts", () => {
  const { builder, ...first } = project;
  const foreign = { ...project, version: 1, pack: project.pack.buffer, more: 1 };
  expect(validateProject(foreign)).toEqual({ ...first, version: 1 });
  const copy = validateProject(project);
  expect(copy.builder?.design).not.toBe(builder?.design);
  expect(copy.parameters).not.toBe(project.parameters);
});
