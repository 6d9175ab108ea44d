import { VornError } from "../protocol/error.ts";
import { parseStrictJson } from "./strictJson.ts";

const magic = 0x46546c67;
const jsonChunk = 0x4e4f534a;
const binChunk = 0x004e4942;
const headerLength = 12;
/** A model's data is in its BIN chunk, so a larger JSON chunk would only waste time. */
const maxJsonLength = 1048576;

const allowedExtensions = new Set([
  "KHR_materials_unlit",
  "KHR_texture_transform",
  "KHR_materials_emissive_strength",
]);

type Json = { readonly [member: string]: unknown };

/**
 * Returns the number of triangles of a model. Throws when it refers to anything outside its file.
 */
export function inspectGlb(bytes: Uint8Array, path: string): { triangles: number } {
  const refuse = (text: string, code = "GLB_INVALID") => new VornError(code, text, path);
  const { json, binLength } = readChunks(bytes, refuse);
  let gltf: unknown;
  try {
    gltf = parseStrictJson(json, path);
  } catch (error) {
    if (error instanceof VornError) throw refuse(`JSON chunk: ${error.message}`);
    throw error;
  }
  if (!isObject(gltf) || !isObject(gltf.asset) || gltf.asset.version !== "2.0") {
    throw refuse("asset.version must be '2.0'");
  }
  const list = (owner: Json, member: string): unknown[] => {
    const value = owner[member] ?? [];
    if (!Array.isArray(value)) throw refuse("inconsistent mesh/accessor references");
    return value;
  };
  for (const name of [...list(gltf, "extensionsRequired"), ...list(gltf, "extensionsUsed")]) {
    if (typeof name !== "string" || !allowedExtensions.has(name)) {
      const written = typeof name === "string" ? name : JSON.stringify(name);
      throw refuse(`extension not allowed in v0.1: ${written}`, "GLB_EXTENSION");
    }
  }
  for (const member of ["buffers", "images"]) {
    list(gltf, member).forEach((element, i) => {
      if (!isObject(element) || !Object.hasOwn(element, "uri")) return;
      throw refuse(
        `${member}[${i}].uri is not allowed; data must live in the BIN chunk`,
        "GLB_EXTERNAL_REFERENCE",
      );
    });
  }
  const buffer = list(gltf, "buffers")[0];
  const bufferLength = isObject(buffer) ? (buffer.byteLength ?? 0) : 0;
  if (typeof bufferLength !== "number" || bufferLength > binLength) {
    throw refuse("buffers[0].byteLength exceeds BIN chunk");
  }

  const accessors = list(gltf, "accessors");
  let triangles = 0;
  for (const mesh of list(gltf, "meshes")) {
    if (!isObject(mesh) || !Array.isArray(mesh.primitives)) {
      throw refuse("inconsistent mesh/accessor references");
    }
    for (const primitive of mesh.primitives) {
      const count = countTriangles(primitive, accessors);
      if (count === undefined) throw refuse("inconsistent mesh/accessor references");
      triangles += count;
    }
  }
  return { triangles };
}

type Refuse = (text: string) => VornError;

function readChunks(bytes: Uint8Array, refuse: Refuse): { json: Uint8Array; binLength: number } {
  if (bytes.length < 20) throw refuse("file shorter than a GLB header");
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  if (view.getUint32(0, true) !== magic) throw refuse("bad GLB magic");
  if (view.getUint32(4, true) !== 2) throw refuse("only glTF 2.0 containers are supported");
  if (view.getUint32(8, true) !== bytes.length) {
    throw refuse("header length does not match file size");
  }
  let json = bytes.subarray(0, 0);
  let binLength: number | undefined;
  for (let at = headerLength; at < bytes.length; ) {
    if (at + 8 > bytes.length) throw refuse("truncated chunk header");
    const length = view.getUint32(at, true);
    const type = view.getUint32(at + 4, true);
    const next = at + 8 + length;
    if (length % 4 !== 0 || next > bytes.length) {
      throw refuse("chunk length misaligned or past end of file");
    }
    if (at === headerLength) {
      if (type !== jsonChunk) throw refuse("first chunk must be JSON");
      if (length > maxJsonLength) throw refuse("JSON chunk: larger than a JSON file may be");
      json = bytes.subarray(at + 8, next);
    } else if (type === binChunk) {
      if (binLength !== undefined) throw refuse("more than one BIN chunk");
      binLength = length;
    }
    at = next;
  }
  let end = json.length;
  while (end > 0 && (json[end - 1] === 0x20 || json[end - 1] === 0)) end--;
  return { json: json.subarray(0, end), binLength: binLength ?? 0 };
}

/**
 * The number of triangles of a primitive: 0 for points and lines, undefined for a broken reference.
 */
function countTriangles(primitive: unknown, accessors: unknown[]): number | undefined {
  if (!isObject(primitive)) return undefined;
  const mode = primitive.mode ?? 4;
  if (mode !== 4 && mode !== 5 && mode !== 6) return 0;
  const attributes = isObject(primitive.attributes) ? primitive.attributes : {};
  const index = Object.hasOwn(primitive, "indices") ? primitive.indices : attributes.POSITION;
  const accessor = typeof index === "number" ? accessors[index] : undefined;
  const count = isObject(accessor) ? accessor.count : undefined;
  if (typeof count !== "number" || !Number.isInteger(count) || count < 0) return undefined;
  return mode === 4 ? Math.floor(count / 3) : Math.max(count - 2, 0);
}

function isObject(value: unknown): value is Json {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}
