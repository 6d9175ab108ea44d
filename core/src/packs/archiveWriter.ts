import { deflateSync } from "fflate";
import type { ContentEntry, FileRole, PackManifest } from "../documents/manifest.ts";
import { encodeUtf8 } from "../protocol/bytes.ts";
import { platform } from "../protocol/platform.ts";
import { finish, type Steps } from "../protocol/steps.ts";

/** 1 January 1980. A fixed date makes the archive depend on its files alone. */
export const zipDosDate = 33;
/** A regular file that all may read and its owner may write. */
export const zipExternalAttributes = 0x81a40000;

const zipVersion = 20;
const madeOnUnix = 0x0300;
const deflated = 8;
/** Bytes that take some milliseconds to pack. */
const longFile = 50_000;

/**
 * What was computed of files whose bytes are still in use, since the Studio packs its lesson after
 * every edit. Nobody changes the bytes of a file.
 */
const hashes = new WeakMap<Uint8Array, string>();
const deflations = new WeakMap<Uint8Array, Uint8Array>();

function kept<Value>(
  known: WeakMap<Uint8Array, Value>,
  bytes: Uint8Array,
  compute: () => Value,
): Value {
  const value = known.get(bytes) ?? compute();
  known.set(bytes, value);
  return value;
}

/** A file of a pack with what the manifest says about it. */
export interface PackFile extends Partial<Pick<ContentEntry, "license" | "attribution">> {
  readonly role: FileRole;
  readonly bytes: Uint8Array;
}

/**
 * Returns the bytes of a `.vornpack` with these files. Adds the manifest's list of contents, with
 * each file's size and hash. Doesn't check anything.
 */
export function writePack(
  manifest: Omit<PackManifest, "contents">,
  files: ReadonlyMap<string, PackFile>,
): Uint8Array {
  return finish(writePackSteps(manifest, files));
}

/** The same with a pause after each file. */
export function* writePackSteps(
  manifest: Omit<PackManifest, "contents">,
  files: ReadonlyMap<string, PackFile>,
): Steps<Uint8Array> {
  const archive = packFiles(manifest, files);
  yield;
  return yield* writeZipSteps(archive);
}

/** The archive's files by path: first the completed manifest, then the others as given. */
export function packFiles(
  manifest: Omit<PackManifest, "contents">,
  files: ReadonlyMap<string, PackFile>,
): Map<string, Uint8Array> {
  const contents = [...files].map(([path, { role, bytes, ...credits }]): ContentEntry => {
    const sha256 = kept(hashes, bytes, () => platform().sha256Hex(bytes));
    return { path, role, sha256, size: bytes.length, ...credits };
  });
  const archive = new Map<string, Uint8Array>([
    ["manifest.json", jsonFileBytes({ ...manifest, contents })],
  ]);
  for (const [path, { bytes }] of files) archive.set(path, bytes);
  return archive;
}

/** Encodes a document as packs store it, indented for human readers. */
export function jsonFileBytes(value: unknown): Uint8Array<ArrayBuffer> {
  return encodeUtf8(`${JSON.stringify(value, null, 2)}\n`);
}

/** A ZIP archive of the files, the manifest first and the others by path. */
export const writeZip = (files: ReadonlyMap<string, Uint8Array>): Uint8Array =>
  finish(writeZipSteps(files));

function* writeZipSteps(files: ReadonlyMap<string, Uint8Array>): Steps<Uint8Array> {
  const paths = [...files.keys()].sort((a, b) => {
    if (a === "manifest.json" || b === "manifest.json") return a === "manifest.json" ? -1 : 1;
    return a < b ? -1 : 1;
  });
  const archive: Uint8Array[] = [];
  const central: Uint8Array[] = [];
  let offset = 0;
  for (const path of paths) {
    const content = files.get(path) ?? new Uint8Array();
    if (content.length > longFile && !deflations.has(content)) yield "long";
    const name = encodeUtf8(path);
    const packed = kept(deflations, content, () => deflateSync(content, { level: 9 }));
    // both headers hold these fields in the same order
    const shared: Field[] = [
      [2, zipVersion],
      [2, /^[ -~]*$/.test(path) ? 0 : 0x0800],
      [2, deflated],
      [2, 0],
      [2, zipDosDate],
      [4, platform().crc32(content)],
      [4, packed.length],
      [4, content.length],
      [2, name.length],
      [2, 0],
    ];
    const entry = [record([[4, 0x04034b50], ...shared]), name, packed];
    archive.push(...entry);
    const header = record([
      [4, 0x02014b50],
      [2, madeOnUnix + zipVersion],
      ...shared,
      [2, 0],
      [2, 0],
      [2, 0],
      [4, zipExternalAttributes],
      [4, offset],
    ]);
    central.push(header, name);
    offset += lengthOf(entry);
    yield;
  }
  const directory = join(central);
  const end = record([
    [4, 0x06054b50],
    [2, 0],
    [2, 0],
    [2, paths.length],
    [2, paths.length],
    [4, directory.length],
    [4, offset],
    [2, 0],
  ]);
  yield;
  return join([...archive, directory, end]);
}

type Field = [width: 2 | 4, value: number];

/** Little-endian numbers in a row. */
function record(fields: Field[]): Uint8Array {
  const bytes = new Uint8Array(fields.reduce((length, [width]) => length + width, 0));
  const view = new DataView(bytes.buffer);
  let at = 0;
  for (const [width, value] of fields) {
    if (width === 2) view.setUint16(at, value, true);
    else view.setUint32(at, value, true);
    at += width;
  }
  return bytes;
}

const lengthOf = (parts: readonly Uint8Array[]) =>
  parts.reduce((length, part) => length + part.length, 0);

function join(parts: readonly Uint8Array[]): Uint8Array {
  const bytes = new Uint8Array(lengthOf(parts));
  let at = 0;
  for (const part of parts) {
    bytes.set(part, at);
    at += part.length;
  }
  return bytes;
}
