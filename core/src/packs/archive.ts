import { encodeUtf8 } from "../protocol/bytes.ts";
import { messageOf, VornError } from "../protocol/error.ts";
import { platform } from "../protocol/platform.ts";
import { finish, type Steps } from "../protocol/steps.ts";

export const archiveLimits = {
  archiveBytes: 25 * 1024 * 1024,
  unpackedBytes: 100 * 1024 * 1024,
  maxFiles: 500,
  maxPathBytes: 120,
  maxPathDepth: 6,
  /** Greatest ratio of unpacked to packed size, for entries above `bombMinBytes`. */
  bombRatio: 100,
  bombMinBytes: 65536,
  /** Greatest unpacked size of a file by its extension; no other extension is allowed. */
  caps: new Map([
    [".json", 1048576],
    [".glb", 10485760],
    [".png", 4194304],
    [".svg", 262144],
    [".txt", 262144],
    [".md", 262144],
  ]),
};

const refusedSuffixes = new Set([
  "exe",
  "dll",
  "so",
  "dylib",
  "sys",
  "scr",
  "com",
  "msi",
  "bat",
  "cmd",
  "ps1",
  "psm1",
  "vbs",
  "vbe",
  "wsf",
  "sh",
  "bash",
  "zsh",
  "csh",
  "fish",
  "js",
  "mjs",
  "cjs",
  "jsx",
  "ts",
  "tsx",
  "py",
  "pyc",
  "pyo",
  "pyw",
  "rb",
  "pl",
  "php",
  "lua",
  "tcl",
  "jar",
  "class",
  "war",
  "apk",
  "ipa",
  "dex",
  "app",
  "wasm",
  "wat",
  "html",
  "htm",
  "xhtml",
  "xht",
  "hta",
  "svgz",
  "swf",
  "lnk",
  "reg",
  "dmg",
  "iso",
  "zip",
  "gz",
  "tgz",
  "bz2",
  "xz",
  "7z",
  "rar",
  "tar",
  "jsonl",
]);

const refusedContents: [bytes: number[], label: string][] = [
  [[0x4d, 0x5a], "Windows executable"],
  [[0x7f, 0x45, 0x4c, 0x46], "ELF executable"],
  [[0xfe, 0xed, 0xfa, 0xce], "Mach-O"],
  [[0xfe, 0xed, 0xfa, 0xcf], "Mach-O"],
  [[0xce, 0xfa, 0xed, 0xfe], "Mach-O"],
  [[0xcf, 0xfa, 0xed, 0xfe], "Mach-O"],
  [[0xca, 0xfe, 0xba, 0xbe], "Mach-O fat binary / Java class"],
  [[0x00, 0x61, 0x73, 0x6d], "WebAssembly"],
  [[0x23, 0x21], "script with interpreter line"],
  [[0x50, 0x4b, 0x03, 0x04], "nested ZIP"],
  [[0x50, 0x4b, 0x05, 0x06], "nested ZIP"],
  [[0x1f, 0x8b], "gzip"],
];

const localSignature = 0x04034b50;
const centralSignature = 0x02014b50;
const endSignature = 0x06054b50;
const endLength = 22;
const centralLength = 46;
const localLength = 30;
const stored = 0;
const deflated = 8;

// a byte-order mark stays in the name, where the path rules refuse it
const nameDecoder = new TextDecoder("utf-8", { ignoreBOM: true });

interface Entry {
  name: string;
  method: number;
  crc: number;
  packedSize: number;
  size: number;
  offset: number;
}

/**
 * Returns the files of a pack's archive by path, in the order of its central directory. The whole
 * directory is checked before any data is unpacked. Sizes, checksums and methods are read from it
 * alone, never from the local headers.
 */
export function readZipArchive(archive: Uint8Array): Map<string, Uint8Array> {
  return finish(readZipArchiveSteps(archive));
}

/** Like `readZipArchive`, with a pause after each file. */
export function* readZipArchiveSteps(archive: Uint8Array): Steps<Map<string, Uint8Array>> {
  if (archive.length > archiveLimits.archiveBytes) {
    throw new VornError(
      "ARCHIVE_TOO_LARGE",
      `${archive.length} bytes exceeds ${archiveLimits.archiveBytes}`,
    );
  }
  const view = new DataView(archive.buffer, archive.byteOffset, archive.length);
  const files = new Map<string, Uint8Array>();
  const taken: [start: number, end: number][] = [];
  for (const entry of readDirectory(archive, view)) {
    const start = findData(view, entry);
    const end = start + entry.packedSize;
    // entries that share their data would multiply a small archive into a large one
    if (taken.some(([from, to]) => entry.offset < to && end > from)) {
      throw corrupt("entry overlaps another entry", entry.name);
    }
    taken.push([entry.offset, end]);
    files.set(entry.name, unpackEntry(archive.subarray(start, end), entry));
    yield;
  }
  return files;
}

function readDirectory(archive: Uint8Array, view: DataView): Entry[] {
  const end = findEndRecord(view);
  const count = view.getUint16(end + 10, true);
  const size = view.getUint32(end + 12, true);
  const start = view.getUint32(end + 16, true);
  const disks = view.getUint16(end + 4, true) + view.getUint16(end + 6, true);
  if (disks !== 0 || count === 0xffff || start === 0xffffffff) {
    throw corrupt("multi-disk or ZIP64 archives are not supported");
  }
  if (count > archiveLimits.maxFiles) {
    throw new VornError("TOO_MANY_FILES", `${count} entries exceeds ${archiveLimits.maxFiles}`);
  }
  if (start + size > end) throw corrupt("central directory out of bounds");
  checkDeclaredSizes(view, start, count);

  const entries: Entry[] = [];
  const names = new Map<string, string>();
  let total = 0;
  let at = start;
  for (let i = 0; i < count; i++) {
    if (at + centralLength > archive.length || view.getUint32(at, true) !== centralSignature) {
      throw corrupt("bad central directory entry");
    }
    const next = nextRecord(view, at);
    if (next > start + size) throw corrupt("central directory entry out of bounds");
    const nameEnd = at + centralLength + view.getUint16(at + 28, true);
    const name = nameDecoder.decode(archive.subarray(at + centralLength, nameEnd));
    const isDirectory = name.endsWith("/");
    const entry: Entry = {
      name,
      method: view.getUint16(at + 10, true),
      crc: view.getUint32(at + 16, true),
      packedSize: view.getUint32(at + 20, true),
      size: view.getUint32(at + 24, true),
      offset: view.getUint32(at + 42, true),
    };
    if (view.getUint16(at + 8, true) & 1) {
      throw new VornError("ZIP_ENCRYPTED", "encrypted entries are not allowed", name);
    }
    if (entry.method !== stored && entry.method !== deflated) {
      throw new VornError("ZIP_COMPRESSION", "only stored/deflate allowed", name);
    }
    checkUnixMode(view.getUint16(at + 4, true), view.getUint32(at + 38, true), name);
    checkArchivePath(isDirectory ? name.slice(0, -1) : name, name);
    at = next;
    if (isDirectory) continue;

    const earlier = names.get(name.toLowerCase());
    if (earlier !== undefined) {
      throw new VornError(
        "PATH_DUPLICATE",
        `duplicate entry (equals '${earlier}' ignoring case)`,
        name,
      );
    }
    names.set(name.toLowerCase(), name);
    const extension = checkFileType(name);
    if (entry.size > (archiveLimits.caps.get(extension) ?? 0)) {
      throw new VornError(
        "FILE_TOO_LARGE",
        `${entry.size} bytes exceeds the limit for ${extension}`,
        name,
      );
    }
    if (
      entry.size > archiveLimits.bombMinBytes &&
      entry.size / Math.max(entry.packedSize, 1) > archiveLimits.bombRatio
    ) {
      throw new VornError("ZIP_BOMB_RATIO", "compression ratio too high", name);
    }
    total += entry.size;
    if (total > archiveLimits.unpackedBytes) {
      throw new VornError("UNPACKED_TOO_LARGE", "unpacked size exceeds limit");
    }
    entries.push(entry);
  }
  return entries;
}

/** Finds the last end record in the file. A comment of any length may follow it. */
function findEndRecord(view: DataView): number {
  const last = view.byteLength - endLength;
  const first = last < 0 ? 0 : view.getUint32(0, true);
  if (first !== localSignature && first !== endSignature) {
    throw corrupt("not a ZIP archive (bad signature)");
  }
  for (let at = last; at >= Math.max(0, last - 0xffff); at--) {
    if (view.getUint32(at, true) === endSignature) return at;
  }
  throw corrupt("end of central directory not found (truncated?)");
}

/** Refuses an archive by its total declared size before any entry is checked. */
function checkDeclaredSizes(view: DataView, start: number, count: number): void {
  let sum = 0;
  for (let i = 0, at = start; i < count && at + centralLength <= view.byteLength; i++) {
    sum += view.getUint32(at + 24, true);
    at = nextRecord(view, at);
  }
  if (sum > archiveLimits.unpackedBytes) {
    throw new VornError(
      "UNPACKED_TOO_LARGE",
      `${sum} bytes unpacked exceeds ${archiveLimits.unpackedBytes}`,
    );
  }
}

function nextRecord(view: DataView, at: number): number {
  const name = view.getUint16(at + 28, true);
  const extra = view.getUint16(at + 30, true);
  const comment = view.getUint16(at + 32, true);
  return at + centralLength + name + extra + comment;
}

/** Archives made on Unix carry a file mode, whose type must be a plain file or a directory. */
function checkUnixMode(madeBy: number, attributes: number, name: string): void {
  if (madeBy >> 8 !== 3) return;
  const type = (attributes >>> 16) & 0xf000;
  if (type === 0xa000) {
    throw new VornError("PATH_SYMLINK", "symbolic links are not allowed", name);
  }
  if (type !== 0 && type !== 0x8000 && type !== 0x4000) {
    throw new VornError("PATH_SPECIAL_FILE", "special files are not allowed", name);
  }
}

/** Returns where the entry's data begins. The local header before it varies in length. */
function findData(view: DataView, { name, offset, packedSize, size }: Entry): number {
  if (offset + localLength > view.byteLength || view.getUint32(offset, true) !== localSignature) {
    throw corrupt("bad local header", name);
  }
  const start =
    offset + localLength + view.getUint16(offset + 26, true) + view.getUint16(offset + 28, true);
  if (start + packedSize > view.byteLength) throw corrupt("entry data out of bounds", name);
  if (packedSize > size * 1.05 + 64) {
    throw corrupt("compressed size is implausible for the declared size", name);
  }
  return start;
}

function unpackEntry(packed: Uint8Array, { name, method, size, crc }: Entry): Uint8Array {
  let content: Uint8Array;
  if (method === stored) content = packed.slice();
  else {
    try {
      // one extra byte is enough to detect data longer than declared without unpacking all of it
      content = platform().inflateRaw(packed, size + 1);
    } catch (error) {
      throw corrupt(`cannot inflate: ${messageOf(error)}`, name);
    }
  }
  if (content.length !== size) {
    throw new VornError(
      "ZIP_SIZE_MISMATCH",
      `entry is ${content.length} bytes, header says ${size}`,
      name,
    );
  }
  if (platform().crc32(content) !== crc) throw corrupt("CRC-32 mismatch", name);
  rejectDangerousMagic(name, content);
  return content;
}

/** Refuses every path that another system could read differently. */
export function checkArchivePath(path: string, location = path): void {
  const refuse = (code: string, text: string, where = location) => new VornError(code, text, where);
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  if (/[\u0000-\u001f\u007f]/.test(path)) {
    throw refuse("PATH_INVALID_CHARS", "control character in path", JSON.stringify(path));
  }
  if (path.includes("\\")) throw refuse("PATH_BACKSLASH", "backslash in path");
  if (/^(\/|[A-Za-z]:)/.test(path)) throw refuse("PATH_ABSOLUTE", "absolute path");
  const segments = path.split("/");
  if (segments.includes(".") || segments.includes("..")) {
    throw refuse("PATH_TRAVERSAL", "path traversal segment");
  }
  if (encodeUtf8(path).length > archiveLimits.maxPathBytes) {
    throw refuse("PATH_TOO_LONG", "path too long");
  }
  if (segments.length > archiveLimits.maxPathDepth) throw refuse("PATH_TOO_DEEP", "path too deep");
  if (!segments.every(segment => /^[A-Za-z0-9_][A-Za-z0-9_.-]*$/.test(segment))) {
    throw refuse("PATH_INVALID_CHARS", "illegal characters in path");
  }
}

/** Returns the extension of an allowed file name. Throws when any suffix in the name is refused. */
export function checkFileType(name: string): string {
  const suffixes = name
    .slice(name.lastIndexOf("/") + 1)
    .toLowerCase()
    .split(".")
    .slice(1);
  if (suffixes.some(suffix => refusedSuffixes.has(suffix))) {
    throw new VornError("DANGEROUS_FILE_TYPE", "executable or active file type", name);
  }
  const extension = suffixes.length > 0 ? `.${suffixes.at(-1)}` : "";
  if (!archiveLimits.caps.has(extension)) {
    throw new VornError("UNSUPPORTED_FILE_TYPE", `extension '${extension}' is not allowed`, name);
  }
  return extension;
}

/** Refuses a file whose content is a program or an archive, whatever its name says. */
export function rejectDangerousMagic(name: string, content: Uint8Array): void {
  for (const [bytes, label] of refusedContents) {
    if (bytes.every((byte, i) => content[i] === byte)) {
      throw new VornError("DANGEROUS_CONTENT", `content looks like: ${label}`, name);
    }
  }
}

function corrupt(text: string, where = ""): VornError {
  return new VornError("ZIP_CORRUPT", text, where);
}
