import type { PackLocale } from "../documents/locale.ts";
import type { EntryName, FileRole, PackManifest } from "../documents/manifest.ts";
import { formatVersionAtLeast, type LessonPack } from "../lesson/pack.ts";
import { VornError } from "../protocol/error.ts";
import { platform } from "../protocol/platform.ts";
import { validateAgainstSchema } from "../protocol/schema.ts";
import { finish, type Steps } from "../protocol/steps.ts";
import { RecentResults } from "../run/recentResults.ts";
import { readZipArchiveSteps } from "./archive.ts";
import { inspectAssets, rejectActiveStrings } from "./contentSafety.ts";
import { parseStrictJson } from "./strictJson.ts";

/**
 * The optional documents of a pack in reading order, with the format version that introduced each.
 */
const optionalEntries = [
  ["circuit", "0.3"],
  ["mechanism", "0.4"],
  ["logic", "0.5"],
  ["design", "0.6"],
  ["lesson", "0.2"],
] as const satisfies [EntryName, string][];

type Files = ReadonlyMap<string, Uint8Array>;

/** The hashes of files that fit their manifest. */
const verified = new WeakMap<Uint8Array, string>();
/**
 * The documents that were found valid, by schema and hash. The Studio reads its pack after every
 * edit, and most edits change one document.
 */
const valid = new RecentResults<true>(256);

/** Bytes whose check takes some milliseconds. */
const longDocument = 50_000;

/**
 * Reads a pack's archive, verifies every file against the manifest and every document against its
 * schema. Throws for the first fault. Doesn't check whether the documents agree with each other.
 */
export function loadPack(archive: Uint8Array): LessonPack {
  return finish(loadPackSteps(archive));
}

/** Like `loadPack`, with a pause after each file that was unpacked, hashed or read. */
export function* loadPackSteps(archive: Uint8Array): Steps<LessonPack> {
  const files = yield* readZipArchiveSteps(archive);
  if (!files.has("manifest.json")) {
    throw new VornError("MANIFEST_MISSING", "manifest.json is required at the package root");
  }
  const manifest = yield* readDocument<PackManifest>(files, "manifest.json", "manifest");
  yield* verifyContents(manifest, files);

  const { entry } = manifest;
  requireRole(manifest, entry.scene, "scene");
  requireRole(manifest, entry.experiment, "experiment");
  const documents = {
    scene: yield* readDocument<LessonPack["scene"]>(files, entry.scene, "scene"),
    experiment: yield* readDocument<LessonPack["experiment"]>(
      files,
      entry.experiment,
      "experiment",
    ),
    ...(yield* readOptionalEntries(manifest, files)),
  };
  const locales = new Map<string, ReadonlyMap<string, string>>();
  for (const tag of manifest.locales) {
    const path = `locales/${tag}.json`;
    requireRole(manifest, path, "locale");
    const { locale, strings } = yield* readDocument<PackLocale>(files, path, "locale");
    if (locale !== tag) {
      throw new VornError(
        "LOCALE_TAG",
        `file declares '${locale}' but is named for '${tag}'`,
        path,
      );
    }
    locales.set(tag, new Map(Object.entries(strings)));
  }
  if (!manifest.locales.includes(manifest.defaultLocale)) {
    throw new VornError("LOCALE_DEFAULT", "defaultLocale is not in locales");
  }
  const assets = yield* inspectAssets(files);
  return {
    manifest,
    ...documents,
    locales,
    sha256: platform().sha256Hex(archive),
    files,
    assets,
  };
}

/** `Document` must be the type that the schema describes. */
function* readDocument<Document>(files: Files, path: string, schema: string): Steps<Document> {
  const bytes = files.get(path) ?? new Uint8Array();
  const value = parseStrictJson(bytes, path);
  const hash = verified.get(bytes);
  const known = `${schema} ${hash}`;
  if (hash === undefined || !valid.get(known)) {
    yield bytes.length > longDocument ? "long" : undefined;
    rejectActiveStrings(value, path);
    validateAgainstSchema(value, schema, path);
    if (hash !== undefined) valid.keep(known, true);
  }
  yield;
  return value as Document;
}

function* verifyContents(manifest: PackManifest, files: Files): Steps<void> {
  const declared = new Set<string>();
  for (const { path, size, sha256 } of manifest.contents) {
    const refuse = (code: string, text: string) => new VornError(code, text, path);
    if (path === "manifest.json") throw refuse("CONTENTS_SELF", "manifest lists itself");
    if (declared.has(path)) throw refuse("CONTENTS_DUPLICATE", "path declared twice");
    declared.add(path);
    const file = files.get(path);
    if (!file) throw refuse("MISSING_FILE", "declared file is not in the package");
    if (file.length !== size) {
      throw refuse("SIZE_MISMATCH", `file is ${file.length} bytes, manifest says ${size}`);
    }
    if (platform().sha256Hex(file) !== sha256) {
      throw refuse("HASH_MISMATCH", "sha256 does not match the manifest");
    }
    verified.set(file, sha256);
    yield;
  }
  for (const path of files.keys()) {
    if (path !== "manifest.json" && !declared.has(path)) {
      throw new VornError("UNDECLARED_FILE", "file is not listed in manifest.contents", path);
    }
  }
}

function requireRole(manifest: PackManifest, path: string, role: FileRole): void {
  if (!manifest.contents.some(item => item.path === path && item.role === role)) {
    throw new VornError(
      "ENTRY_MISMATCH",
      `${path} is not declared with role '${role}'`,
      "manifest.json#/entry",
    );
  }
}

type OptionalDocuments = Pick<LessonPack, (typeof optionalEntries)[number][0]>;

function* readOptionalEntries(manifest: PackManifest, files: Files): Steps<OptionalDocuments> {
  const documents: Record<string, unknown> = {};
  for (const [name, since] of optionalEntries) {
    documents[name] = null;
    const path = manifest.entry[name];
    if (path !== undefined) {
      if (!formatVersionAtLeast(manifest.formatVersion, since)) {
        throw new VornError(
          `EXTENSION_REQUIRES_${since.replace(".", "_")}`,
          `entry.${name} needs formatVersion ${since} or newer`,
          `manifest.json#/entry/${name}`,
        );
      }
      requireRole(manifest, path, name);
      documents[name] = yield* readDocument(files, path, name);
    } else if (manifest.contents.some(item => item.role === name)) {
      throw new VornError(
        "ROLE_COUNT",
        `a '${name}' file is declared but entry.${name} is not set`,
        "manifest.json#/contents",
      );
    }
  }
  // the loop set every name, and `readDocument` checked each value against its schema
  return documents as unknown as OptionalDocuments;
}
