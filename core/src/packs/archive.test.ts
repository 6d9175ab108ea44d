/*
 * Tries the ZIP reader on archives that the project's own writer made and that are then falsified
 * byte by byte, mostly in the central directory or the end record. The table pairs such archives
 * with the code of their refusal. The remaining tests cover the limit on unpacked data, the round
 * trip through writer and reader, and the exact header fields. The positions used here are those
 * of the ZIP format, with numbers in little-endian order.
 */
import { deflateSync } from "fflate";
import { expect, test } from "vitest";
import { encodeUtf8 } from "../protocol/bytes.ts";
import { readZipArchive } from "./archive.ts";
import { writeZip } from "./archiveWriter.ts";
import { crc32, inflateRaw } from "./services.ts";

interface Entry {
  name: string;
  /** False entries for the archive's directory. */
  claims?: { size?: number; packed?: number; method?: number; flags?: number; attributes?: number };
  content?: Uint8Array;
  /** Points at the data of an earlier entry. */
  dataOf?: number;
}

/** An archive whose directory may lie. */
function craft(entries: Entry[]): Uint8Array {
  // Starts from a valid archive, so that a refusal comes from the patched fields alone. The
  // entries need distinct names, as they pass through a map.
  const honest = writeZip(
    new Map(entries.map(({ name, content = encodeUtf8("{}") }) => [name, content])),
  );
  // Shares the memory of the archive, so the patches below change the bytes that are returned.
  const view = new DataView(honest.buffer);
  // The loop steps through the directory records in this order, so the patches hit the right
  // entries only while the writer sorts the names likewise.
  const names = entries.map(({ name }) => name).sort();
  // The end record is the last 22 bytes and holds the start of the directory at its byte 16, hence
  // 6 from the end.
  let at = view.getUint32(honest.length - 6, true);
  const offsets: number[] = [];
  for (const name of names) {
    const { claims = {}, dataOf } = entries.find(entry => entry.name === name) ?? {};
    offsets.push(view.getUint32(at + 42, true));
    // The checksum and both sizes, bytes 16 to 27, are copied from the first record along with the
    // data's offset. For `dataOf: 0` the two records then agree in full, and the shared data is
    // the only thing wrong. The index counts in sorted order and must point backwards, since the
    // offsets are gathered on the way.
    if (dataOf !== undefined) {
      const first = view.getUint32(honest.length - 6, true);
      for (let i = 16; i < 28; i++) view.setUint8(at + i, view.getUint8(first + i));
      view.setUint32(at + 42, offsets[dataOf]!, true);
    }
    // Only the directory is changed. The header in front of the data keeps the true values.
    if (claims.flags !== undefined) view.setUint16(at + 8, claims.flags, true);
    if (claims.method !== undefined) view.setUint16(at + 10, claims.method, true);
    if (claims.packed !== undefined) view.setUint32(at + 20, claims.packed, true);
    if (claims.size !== undefined) view.setUint32(at + 24, claims.size, true);
    if (claims.attributes !== undefined) view.setUint32(at + 38, claims.attributes, true);
    // A record takes 46 bytes and its name, so the one for "a.json" is 52 long. The writer adds no
    // extra field or comment that would have to be skipped too.
    at += 46 + view.getUint16(at + 28, true);
  }
  return honest;
}

/** The bytes with one 16- or 32-bit field of the end record changed. */
function withEnd(offset: number, value: number, wide = false): Uint8Array {
  // Offsets count from the start of the end record: 4 is the disk number, 10 the number of
  // entries, 12 the size of the directory and 16 its position.
  const archive = craft([{ name: "a.json" }]);
  const view = new DataView(archive.buffer);
  if (wide) view.setUint32(archive.length - 22 + offset, value, true);
  else view.setUint16(archive.length - 22 + offset, value, true);
  return archive;
}

/**
 * Serves twice: as bytes that are no archive, and as content that shrinks to a tiny part of its
 * size.
 */
const zeros = new Uint8Array(1_000_000);
const named = (name: string) => craft([{ name }]);
const claiming = (claims: Entry["claims"], content = encodeUtf8("{}")) =>
  craft([{ name: "a.json", content, claims: claims! }]);

// Some rows go just past a round number: 26214401 is 25 MiB and one byte, 1048577 is 1 MiB and one
// byte, and the long path has 121 characters. For the link and the device, the upper half of the
// attributes is a Unix file mode. Where an archive breaks several rules, the code also pins which
// check comes first.
test.each<[string, Uint8Array, string]>([
  ["nothing", new Uint8Array(), "ZIP_CORRUPT"],
  ["other bytes", zeros, "ZIP_CORRUPT"],
  ["too many bytes", new Uint8Array(26214401), "ARCHIVE_TOO_LARGE"],
  ["a start without an end", craft([{ name: "a.json" }]).subarray(0, 60), "ZIP_CORRUPT"],
  ["a second disk", withEnd(4, 1), "ZIP_CORRUPT"],
  ["a ZIP64 archive", withEnd(16, 0xffffffff, true), "ZIP_CORRUPT"],
  ["501 entries", withEnd(10, 501), "TOO_MANY_FILES"],
  ["more entries than there are", withEnd(10, 2), "ZIP_CORRUPT"],
  ["a directory beyond the end", withEnd(12, 0xfffffff, true), "ZIP_CORRUPT"],
  ["a directory elsewhere", withEnd(16, 0, true), "ZIP_CORRUPT"],
  ["a bomb by its own word", claiming({ size: 0xffffffff }), "UNPACKED_TOO_LARGE"],
  ["a file beyond its cap", claiming({ size: 1048577 }), "FILE_TOO_LARGE"],
  ["an incredible ratio", claiming({}, zeros), "ZIP_BOMB_RATIO"],
  ["a bomb that claims to be small", claiming({ size: 65536 }, zeros), "ZIP_CORRUPT"],
  ["a file one byte too long", claiming({ size: 1 }), "ZIP_SIZE_MISMATCH"],
  ["more data than can be", claiming({ size: 0, packed: 100 }), "ZIP_CORRUPT"],
  ["data beyond the end", claiming({ size: 65536, packed: 60000 }), "ZIP_CORRUPT"],
  ["encryption", claiming({ flags: 1 }), "ZIP_ENCRYPTED"],
  ["an unknown method", claiming({ method: 12 }), "ZIP_COMPRESSION"],
  ["packed data said to be stored", claiming({ method: 0 }), "ZIP_SIZE_MISMATCH"],
  ["a symbolic link", claiming({ attributes: 0xa1ff0000 }), "PATH_SYMLINK"],
  ["a device", claiming({ attributes: 0x21ff0000 }), "PATH_SPECIAL_FILE"],
  [
    "two entries on one piece of data",
    craft([{ name: "a.json" }, { name: "b.json", dataOf: 0 }]),
    "ZIP_CORRUPT",
  ],
  ["names that differ in case", craft([{ name: "A.json" }, { name: "a.json" }]), "PATH_DUPLICATE"],
  ["a line break in a name", named("a\n.json"), "PATH_INVALID_CHARS"],
  ["a byte-order mark in a name", named("\ufeffmanifest.json"), "PATH_INVALID_CHARS"],
  ["a backslash", named("..\\a.json"), "PATH_BACKSLASH"],
  ["an absolute path", named("/a.json"), "PATH_ABSOLUTE"],
  ["a drive", named("c:a.json"), "PATH_ABSOLUTE"],
  ["a way out", named("x/../a.json"), "PATH_TRAVERSAL"],
  ["an empty segment", named("x//a.json"), "PATH_INVALID_CHARS"],
  ["a long path", named(`${"a".repeat(116)}.json`), "PATH_TOO_LONG"],
  ["a deep path", named("a/b/c/d/e/f/g.json"), "PATH_TOO_DEEP"],
  ["a script", named("data.py.json"), "DANGEROUS_FILE_TYPE"],
  ["no extension", named("README"), "UNSUPPORTED_FILE_TYPE"],
  ["a program", craft([{ name: "a.md", content: encodeUtf8("#!/bin/sh") }]), "DANGEROUS_CONTENT"],
])("refuses %s", (_, archive, code) => {
  expect(() => readZipArchive(archive)).toThrow(expect.objectContaining({ code }));
});

test("unpacks data of many pieces and stops as soon as there is too much", () => {
  // Repeatable bytes that compress badly. Each is cut to its low eight bits, so 100 gives 10000 >>
  // 7 = 78.
  const content = Uint8Array.from({ length: 100_000 }, (_, i) => (i * i) >> 7);
  const packed = deflateSync(content);
  // Guards the test itself: shorter data would not exercise unpacking in several pieces.
  expect(packed.length).toBeGreaterThan(3 * 4096);
  expect(inflateRaw(packed, content.length)).toEqual(content);
  expect(() => inflateRaw(packed, content.length - 1)).toThrow("exceeds the declared size");
  // the damage behind the limit is never reached
  const damaged = packed.slice().fill(255, 10_000);
  // The damage starts at packed byte 10,000, long after 1000 bytes have come out. A reader that
  // unpacked everything before comparing sizes would meet it and fail in another way.
  expect(() => inflateRaw(damaged, 1000)).toThrow("exceeds the declared size");
  // Data that stops early must throw and not come back as a shorter file.
  expect(() => inflateRaw(packed.subarray(0, 10_000), content.length)).toThrow("unexpected EOF");
});

test("reads what it wrote, in order, and writes the same bytes again", () => {
  const files = new Map([
    ["z.txt", encodeUtf8("abc")],
    ["manifest.json", encodeUtf8("{}")],
    ["a/b.md", new Uint8Array()],
  ]);
  const archive = writeZip(files);
  // The manifest comes first although it was added second, and the other names are sorted. The
  // empty file survives as an entry without bytes.
  expect([...readZipArchive(archive)]).toEqual([
    ["manifest.json", files.get("manifest.json")],
    ["a/b.md", files.get("a/b.md")],
    ["z.txt", files.get("z.txt")],
  ]);
  // The order in which files are added must leave no trace, or equal lessons would get different
  // hashes.
  expect(writeZip(new Map([...files].reverse()))).toEqual(archive);
  // an archive in the middle of a larger buffer, with a comment behind it
  const around = new Uint8Array(archive.length + 65535 + 7);
  // The 7 bytes in front catch a reader that ignores where its view begins. The 65535 behind are
  // the longest comment the format allows, so the end record lies as far from the end as it can.
  around.set(archive, 7);
  expect(readZipArchive(around.subarray(7)).size).toBe(3);
});

test("writes the headers that other readers expect", () => {
  const archive = writeZip(new Map([["ж.txt", encodeUtf8("abc")]]));
  const view = new DataView(archive.buffer);
  // The level must match the writer's, because the expected sizes and offsets are computed from
  // this length.
  const packed = deflateSync(encodeUtf8("abc"), { level: 9 });
  const name = encodeUtf8("ж.txt");
  expect(crc32(encodeUtf8("abc"))).toBe(0x352441c2);
  // Reads neighbouring fields: `at` moves past a field first, and the field is then read backwards
  // from there. The widths 4 and 2 from position 0 give bytes 0 to 3 and 4 to 5.
  const fields = (at: number, widths: number[]) =>
    widths.map(width => {
      at += width;
      return width === 2 ? view.getUint16(at - 2, true) : view.getUint32(at - 4, true);
    });
  // These ten fields stand alike in the local header and in the directory. The flag 0x800 marks
  // the name as UTF-8, which matters for "ж.txt" with its 6 bytes for 5 characters. Time and date
  // are constants, so the clock can't change the bytes.
  const shared = [20, 0x800, 8, 0, 33, 0x352441c2, packed.length, 3, name.length, 0];
  const widths = [2, 2, 2, 2, 2, 4, 4, 4, 2, 2];
  const central = 30 + name.length + packed.length;
  expect(fields(0, [4, ...widths])).toEqual([0x04034b50, ...shared]);
  // The directory record has one more field before the shared ones, whose upper byte 3 stands for
  // Unix. That makes 0x81a4 in the attributes a plain file with mode 644.
  expect(fields(central, [4, 2, ...widths, 2, 2, 2, 4, 4])).toEqual([
    0x02014b50,
    0x0314,
    ...shared,
    0,
    0,
    0,
    0x81a40000,
    0,
  ]);
  expect(fields(central + 46 + name.length, [4, 2, 2, 2, 2, 4, 4, 2])).toEqual([
    0x06054b50,
    0,
    0,
    1,
    1,
    46 + name.length,
    central,
    0,
  ]);
});
