import { expect, test } from "vitest";
import { encodeUtf8 } from "../protocol/bytes.ts";
import { finish } from "../protocol/steps.ts";
import { inspectAssets, rejectActiveStrings } from "./contentSafety.ts";
import { crc32 } from "./services.ts";

const inspect = (path: string, content: string | Uint8Array) => () =>
  finish(
    inspectAssets(new Map([[path, typeof content === "string" ? encodeUtf8(content) : content]])),
  ).get(path);
const refusal = (code: string) => expect.objectContaining({ code });

test.each([
  ["/homepage", "https://vornalis.invalid", null],
  ["/authors/12/url", "http://vornalis.invalid", null],
  ["/homepage", "HTTPS://vornalis.invalid", "EXTERNAL_REFERENCE"],
  ["/homepage", " https://vornalis.invalid", "EXTERNAL_REFERENCE"],
  ["/strings/a~1b", "https://vornalis.invalid", "EXTERNAL_REFERENCE"],
  ["/strings/a~1b", "About: motion", "EXTERNAL_REFERENCE"],
  ["/strings/a~1b", "a ratio of 1:2", null],
  ["/strings/a~1b", "say JavaScript: now", "ACTIVE_CONTENT"],
  ["/strings/a~1b", "<\n script", "ACTIVE_CONTENT"],
])("a text at %s: %s", (pointer, text, code) => {
  const document = pointer
    .split("/")
    .slice(1)
    .reduceRight<unknown>((inner, token) => {
      if (/^\d+$/.test(token)) return [...new Array(Number(token)).fill(0), inner];
      return { [token.replace("~1", "/")]: inner };
    }, text);
  const check = () => rejectActiveStrings(document, "x.json");
  if (code === null) expect(check).not.toThrow();
  else {
    expect(check).toThrow(expect.objectContaining({ code, where: `x.json#${pointer}` }));
  }
});

test.each([
  ["fragments", `<svg a="url('#a') url( #b)"><use href="#a" xlink:href='#b'/></svg>`, null],
  ["a prologue", `\ufeff<?xml version="1.0"?> <!-- > --> <!----><SVG >`, null],
  ["a declaration", "<svg><! DOCTYPE x>", "SVG_ACTIVE_CONTENT"],
  ["another root", "<html><svg>", "SVG_INVALID"],
  ["an open comment", "<!-- <svg>", "SVG_INVALID"],
  ["a script in a comment", "<svg><!-- < / x:Script -->", "SVG_ACTIVE_CONTENT"],
  ["a script behind an odd prefix", '<svg><_é:script xmlns:_é="x">', "SVG_ACTIVE_CONTENT"],
  ["an event handler", "<svg\nonLoad = 'x'>", "SVG_ACTIVE_CONTENT"],
  ["a link to a file", '<svg><use x:href="a.svg#b"/>', "SVG_ACTIVE_CONTENT"],
  ["an empty link", "<svg><a href=''/>", "SVG_ACTIVE_CONTENT"],
  ["a picture by its address", "<svg fill=\"url( 'a.png')\">", "SVG_ACTIVE_CONTENT"],
  ["many comments", `${"<!-- -->".repeat(30000)}x`, "SVG_INVALID"],
  ["a long run of blanks", `<svg><${" ".repeat(262000)}1`, null],
  ["runs of blanks and handlers", `<svg>${" onabc ".repeat(37000)}`, null],
])("an SVG with %s", (_, text, code) => {
  if (code === null) expect(inspect("a.svg", text)()).toEqual({});
  else expect(inspect("a.svg", text)).toThrow(refusal(code));
});

const png = (...chunks: [type: string, data: number[]][]) => {
  const bytes = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];
  const number = (value: number) => [24, 16, 8, 0].map(shift => (value >>> shift) & 255);
  for (const [type, data] of chunks) {
    const body = [...encodeUtf8(type), ...data];
    bytes.push(...number(data.length), ...body, ...number(crc32(new Uint8Array(body))));
  }
  return new Uint8Array(bytes);
};
const header = (width: number, height: number): [string, number[]] => [
  "IHDR",
  [0, 0, width >> 8, width & 255, 0, 0, height >> 8, height & 255, 8, 0, 0, 0, 0],
];
const image: [string, number[]] = ["IDAT", []];
const end: [string, number[]] = ["IEND", []];

test.each<[string, Uint8Array, string | null]>([
  ["a text chunk", png(header(2048, 1), ["tEXt", [1]], image, end), null],
  ["2049 pixels", png(header(2049, 1), image, end), "TEXTURE_TOO_LARGE"],
  ["no pixels", png(header(0, 1), image, end), "PNG_INVALID"],
  ["no header first", png(image, header(1, 1), end), "PNG_INVALID"],
  ["no data", png(header(1, 1), end), "PNG_INVALID"],
  [
    "a changed byte",
    png(header(1, 1), image, end).map((b, i) => (i === 19 ? 9 : b)),
    "PNG_INVALID",
  ],
  ["more behind its end", png(header(1, 1), image, end, image), "PNG_INVALID"],
  ["a cut", png(header(1, 1), image, end).subarray(0, -5), "PNG_INVALID"],
])("a PNG with %s", (_, bytes, code) => {
  if (code === null) expect(inspect("a.png", bytes)()).toEqual({ width: 2048, height: 1 });
  else expect(inspect("a.png", bytes)).toThrow(refusal(code));
});

function glb(json: string, ...bins: (number | Uint8Array)[]): Uint8Array {
  const text = encodeUtf8(json.padEnd(Math.ceil(json.length / 4) * 4));
  const chunks: [number, Uint8Array][] = [[0x4e4f534a, text]];
  for (const bin of bins) {
    chunks.push([0x004e4942, typeof bin === "number" ? new Uint8Array(bin) : bin]);
  }
  const size = chunks.reduce((sum, [, data]) => sum + 8 + data.length, 12);
  const bytes = new Uint8Array(size);
  const view = new DataView(bytes.buffer);
  [0x46546c67, 2, size].forEach((value, i) => {
    view.setUint32(i * 4, value, true);
  });
  let at = 12;
  for (const [type, data] of chunks) {
    view.setUint32(at, data.length, true);
    view.setUint32(at + 4, type, true);
    bytes.set(data, at + 8);
    at += 8 + data.length;
  }
  return bytes;
}
const gltf = (members: string) => `{"asset":{"version":"2.0"}${members}}`;

test("counts a model's triangles by the way its primitives are drawn", () => {
  const meshes = gltf(
    `,"accessors":[{"count":10},{"count":1}],"meshes":[{"primitives":[
      {"indices":0,"attributes":{"POSITION":9}},{"mode":5,"attributes":{"POSITION":0}},
      {"mode":6,"attributes":{"POSITION":1}},{"mode":1}]}]`,
  );
  expect(inspect("a.glb", glb(meshes))()).toEqual({ triangles: 3 + 8 });
});

test.each([
  ["a repeated key", glb('{"a":1,"a":1}'), "GLB_INVALID"],
  ["another version", glb('{"asset":{"version":2}}'), "GLB_INVALID"],
  ["a text of megabytes", glb(gltf(" ".repeat(1100000))), "GLB_INVALID"],
  ["two BIN chunks", glb(gltf(""), 0, 0), "GLB_INVALID"],
  ["a buffer beyond its data", glb(gltf(',"buffers":[{"byteLength":5}]'), 4), "GLB_INVALID"],
  ["an outside buffer", glb(gltf(',"buffers":[{"uri":null}]')), "GLB_EXTERNAL_REFERENCE"],
  ["an unknown extension", glb(gltf(',"extensionsUsed":["X"]')), "GLB_EXTENSION"],
  [
    "an extension that isn't a name",
    glb(gltf(',"extensionsUsed":[{"toString":1}]')),
    "GLB_EXTENSION",
  ],
  ["images that aren't a list", glb(gltf(',"images":{"length":1}')), "GLB_INVALID"],
  [
    "a list's own member as accessor",
    glb(gltf(',"accessors":[],"meshes":[{"primitives":[{"indices":"length"}]}]')),
    "GLB_INVALID",
  ],
  [
    "half an accessor",
    glb(gltf(',"accessors":[{"count":1.5}],"meshes":[{"primitives":[{"indices":0}]}]')),
    "GLB_INVALID",
  ],
  ["a cut", glb(gltf("")).subarray(0, -4), "GLB_INVALID"],
])("a model with %s", (_, bytes, code) => {
  expect(inspect("a.glb", bytes)).toThrow(refusal(code));
});

const drawn = (count: number, primitives: number, nodes: number) => {
  const [primitive, node] = ['{"attributes":{"POSITION":0}}', '{"mesh":0}'];
  const list = (item: string, length: number) => new Array(length).fill(item).join();
  return glb(
    gltf(`,"accessors":[{"count":${count}}],"nodes":[${list(node, nodes)}],
      "meshes":[{"primitives":[${list(primitive, primitives)}]}]`),
  );
};

test("what a small model makes of itself is bounded", () => {
  expect(inspect("a.glb", drawn(3, 2, 500))()).toEqual({ triangles: 1000, objects: 1000 });
  const held = (reason: string) =>
    expect.objectContaining({ message: expect.stringMatching(reason) });
  expect(inspect("a.glb", drawn(150_000_000, 1, 1))).toThrow(held("more than 5000000 vertices"));
  expect(inspect("a.glb", drawn(800_000, 900, 1))).toThrow(held("more than 5000000 vertices"));
  expect(inspect("a.glb", drawn(3, 1, 1001))).toThrow(held("1001 nodes or meshes"));
  expect(inspect("a.glb", drawn(3, 101, 10))).toThrow(held("1010 nodes or meshes"));

  for (const [members, reason] of [
    ['"accessors":[{"count":"9e8"}]', "inconsistent"],
    ['"accessors":[{"count":1,"sparse":{"count":5000000}}]', "more than 5000000 vertices"],
    ['"scenes":[{"nodes":[0,1]}],"nodes":[{"children":["1"]},{}]', "node 1 is in more than one"],
    [
      `"bufferViews":[${new Array(3).fill('{"byteLength":4000000}')}]`,
      "buffer views hold more than",
    ],
    [
      `"accessors":[{"count":9000}],"nodes":[{"mesh":0},{"mesh":0},{"mesh":0}],
        "meshes":[{"primitives":[{"mode":0,"attributes":{"POSITION":0}}]}]`,
      "27000 points",
    ],
  ] as const) {
    expect(inspect("a.glb", glb(gltf(`,${members}`)))).toThrow(held(reason));
  }

  const models = ["a", "b", "c"].map((name): [string, Uint8Array] => [
    `${name}.glb`,
    drawn(900_000, 1, 1),
  ]);
  expect(() => finish(inspectAssets(new Map(models)))).toThrow(held("c.glb"));
});

test("a pack's models have few kinds of surface, in any number of colours", () => {
  const model = (materials: object[]) => {
    const primitives = materials.map((_, material) => ({ material, attributes: { POSITION: 0 } }));
    const lists = { accessors: [{ count: 3 }], materials, meshes: [{ primitives }] };
    return glb(JSON.stringify({ asset: { version: "2.0" }, ...lists }));
  };
  const each = <One>(count: number, of: (i: number) => One) =>
    Array.from({ length: count }, (_, i) => of(i));
  const coloured = each(100, i => ({ name: `m${i}`, emissiveFactor: [i / 100, 0, 0] }));
  expect(inspect("a.glb", model(coloured))).not.toThrow();
  const textured = each(17, texCoord => ({ normalTexture: { index: 0, texCoord } }));
  const halves = new Map([
    ["a.glb", model(textured.slice(0, 9))],
    ["b.glb", model(textured.slice(9))],
  ]);
  expect(() => finish(inspectAssets(halves))).toThrow(/more than 16 kinds of surface/);
});

const jpeg = (width: number, height: number) => {
  const frame = [8, height >> 8, height & 255, width >> 8, width & 255];
  return new Uint8Array([
    0xff,
    0xd8,
    0xff,
    0xe0,
    0,
    4,
    0xff,
    0xc0,
    0xff,
    0xff,
    0xc2,
    0,
    8,
    ...frame,
    0xff,
    0xd9,
  ]);
};

test.each<[string, Uint8Array, number | string]>([
  ["a PNG", png(header(2048, 2), image, end), 4096],
  ["a JPEG", jpeg(2048, 3), 6144],
  ["a PNG of 16000 pixels a side", png(header(16000, 16000), image, end), "TEXTURE_TOO_LARGE"],
  ["a JPEG of 16000 pixels a side", jpeg(16000, 16000), "TEXTURE_TOO_LARGE"],
  ["a JPEG without a frame", jpeg(1, 1).subarray(0, 8), "GLB_INVALID"],
  ["another image", encodeUtf8("<svg></svg>"), "GLB_INVALID"],
])("a model that contains %s", (_, content, result) => {
  const bin = new Uint8Array(4 * Math.ceil(content.length / 4) + 4);
  bin.set(content, 4);
  const views = `[{"buffer":0,"byteOffset":4,"byteLength":${bin.length - 4}}]`;
  const bytes = glb(gltf(`,"images":[{"bufferView":0}],"bufferViews":${views}`), bin);
  if (typeof result === "string") expect(inspect("a.glb", bytes)).toThrow(refusal(result));
  else {
    expect(inspect("a.glb", bytes)()).toEqual({ triangles: 0, pixels: result });
    const lists = `,"images":[{"bufferView":0}],"bufferViews":${views}`;
    // the graphics memory holds an image for each texture
    const twice = glb(gltf(`${lists},"textures":[{"source":0},{"source":0}]`), bin);
    expect(inspect("a.glb", twice)()).toEqual({ triangles: 0, pixels: 2 * result });
  }
});

test("texts are UTF-8 without NUL bytes", () => {
  expect(inspect("a.md", "\ufeffhello")).not.toThrow();
  expect(inspect("a.txt", "a\0b")).toThrow(refusal("TEXT_INVALID"));
  expect(inspect("a.txt", new Uint8Array([0xc3]))).toThrow(refusal("TEXT_INVALID"));
});
