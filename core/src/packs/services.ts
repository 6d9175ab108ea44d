import { sha256 } from "@noble/hashes/sha2.js";
import { Inflate, inflateSync } from "fflate";
import { encodeUtf8 } from "../protocol/bytes.ts";
import { installPlatform, type PlatformServices } from "../protocol/platform.ts";

let schemas: PlatformServices["schema"] = noSchemas;

/**
 * Installs the services that the page and the headless entry share. The schemas bring the rules of
 * all engines along, so the page starts without them and installs them with its lesson code, which
 * may come first.
 */
export function installCoreServices(schema = schemas): void {
  schemas = schema;
  installPlatform({ sha256Hex, inflateRaw, crc32, schema });
}

function noSchemas(name: string): never {
  throw new Error(`the schema ${name} was asked for before the lesson code was loaded`);
}

export function sha256Hex(content: string | Uint8Array): string {
  const digest = sha256(typeof content === "string" ? encodeUtf8(content) : content);
  let hex = "";
  for (const byte of digest) hex += byte.toString(16).padStart(2, "0");
  return hex;
}

/** Deflate expands at most about a thousandfold, so the output of one piece stays small. */
const inflatePieceBytes = 4096;

/**
 * Feeds long data piece by piece, so that a decompression bomb is refused early. Most files of a
 * lesson are a single piece and need no stream.
 */
export function inflateRaw(compressed: Uint8Array, limit: number): Uint8Array {
  if (compressed.length === 0) throw new Error("unexpected end of the data");
  const output = new Uint8Array(limit + 1);
  let length = 0;
  const take = (piece: Uint8Array) => {
    length += piece.length;
    if (length > limit) throw new Error("output exceeds the declared size");
    return piece;
  };
  if (compressed.length <= inflatePieceBytes) return take(inflateSync(compressed, { out: output }));
  const stream = new Inflate(piece => output.set(take(piece), length - piece.length));
  for (let at = 0; at < compressed.length; at += inflatePieceBytes) {
    const end = at + inflatePieceBytes;
    stream.push(compressed.subarray(at, end), end >= compressed.length);
  }
  return output.subarray(0, length);
}

let crcTable: Uint32Array | undefined;

export function crc32(bytes: Uint8Array): number {
  crcTable ??= Uint32Array.from({ length: 256 }, (_, n) => {
    let c = n;
    for (let k = 0; k < 8; k++) c = c & 1 ? (c >>> 1) ^ 0xedb88320 : c >>> 1;
    return c;
  });
  let crc = 0xffffffff;
  for (let i = 0; i < bytes.length; i++) crc = crcTable[(crc ^ bytes[i]!) & 0xff]! ^ (crc >>> 8);
  return (crc ^ 0xffffffff) >>> 0;
}
