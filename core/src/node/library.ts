/*
 * Turns the source folders of a library into lesson packs held in memory. The listing yields pairs
 * of group and name, and the build takes such a pair, reads its sources together with what the
 * library and the direction share, adds derived version ranges and resources, then packs and
 * checks the result. Nothing is written to disk here: the caller gets the bytes with their report
 * and decides what becomes of them.
 */
import { statSync } from "node:fs";
import { join } from "node:path";
import type { PackManifest, PackResources } from "../documents/manifest.ts";
import { coreVersion, type LessonPack, nextVersionBound, packText } from "../lesson/pack.ts";
import { writePack } from "../packs/archiveWriter.ts";
import type { LessonCatalogEntry } from "../packs/catalog.ts";
import { checkPack, type PackCheckReport } from "../packs/check.ts";
import { loadPack } from "../packs/loadPack.ts";
import { leastResources, neededResources } from "../packs/needs.ts";
import { parseStrictJson } from "../packs/strictJson.ts";
import type { EngineRegistry } from "../protocol/registry.ts";
import { readBytes } from "./files.ts";
import {
  type Json,
  listFolder,
  merge,
  readJson,
  readLesson,
  readTexts,
  type SharedContent,
} from "./lessonSource.ts";

export interface BuiltLesson {
  readonly entry: LessonCatalogEntry;
  readonly bytes: Uint8Array;
  /**
   * May tell of a failed check, because the build doesn't throw for one. Look at its `ok` before
   * using the bytes.
   */
  readonly report: PackCheckReport;
}

/** The lessons of a library folder by direction, each in the order in which learners meet them. */
export function listLessons(library: string): { group: string; name: string }[] {
  const { directions } = readJson(join(library, "common/library.json")) as {
    directions: string[];
  };
  return directions.flatMap(group => {
    const folder = join(library, group);
    const { lessons = [] } = readJson(join(folder, "direction.json")) as { lessons?: string[] };
    const present = listFolder(folder).filter(name => statSync(join(folder, name)).isDirectory());
    // Listed names without a folder are dropped, and unlisted folders follow the listed ones. With
    // the lessons b, x and the folders a, b, c found in that order, the result is b, a, c.
    const listed = lessons.filter(name => present.includes(name));
    const others = present.filter(name => !lessons.includes(name));
    return [...listed, ...others].map(name => ({ group, name }));
  });
}

/** Writes one lesson as a pack and checks it. Throws for a fault in its sources. */
export function buildLesson(
  library: string,
  group: string,
  name: string,
  registry: EngineRegistry,
): BuiltLesson {
  const source = readLesson(join(library, group, name), name, readShared(library, group));
  // The range is this wide because the engine is created just to read its descriptor. The range in
  // the manifest starts at the version found there.
  const { descriptor } = registry.create(
    { id: source.engine, min: "0.0.0", maxExclusive: "1000.0.0" },
    { validateTraffic: false },
  );
  const write = (resources: PackResources): Uint8Array => {
    const engine = {
      id: source.engine,
      min: descriptor.engineVersion,
      maxExclusive: nextVersionBound(descriptor.engineVersion),
      features: descriptor.features,
    };
    const core = { min: coreVersion, maxExclusive: nextVersionBound(coreVersion) };
    const derived = { compat: { core, requiredEngines: [engine] }, resources: { ...resources } };
    // the manifest is validated against its schema when the pack is read
    const manifest = merge(derived, source.manifest) as unknown as PackManifest;
    return writePack(manifest, source.files);
  };
  // the pack is written twice, because its resources are measured on a loaded pack
  const bytes = write(neededResources(loadPack(write(leastResources))));
  // The check runs on the second writing, the same bytes that are returned, so the report, the
  // size and the hash speak of one pack.
  const report = checkPack(bytes, registry);
  return { entry: describeLesson(loadPack(bytes), group, name, bytes.length), bytes, report };
}

function readShared(library: string, group: string): SharedContent {
  const common = join(library, "common");
  const direction = readJson(join(library, group, "direction.json"));
  return {
    defaults: merge(readJson(join(common, "library.json")), direction) as SharedContent["defaults"],
    materials: parseStrictJson(
      readBytes(join(common, "materials.json")),
      "materials.json",
    ) as Json[],
    texts: readTexts(join(common, "locales")),
    license: new Uint8Array(readBytes(join(common, "LICENSE.txt"))),
  };
}

function describeLesson(
  pack: LessonPack,
  group: string,
  name: string,
  size: number,
): LessonCatalogEntry {
  const { id, version, formatVersion, titleKey, descriptionKey } = pack.manifest;
  const inAllLanguages = (key: string) =>
    Object.fromEntries([...pack.locales.keys()].map(tag => [tag, packText(pack, key, tag)]));
  // The file name leaves out the group, so lessons of equal name and version in two directions
  // would share a file. `buildLibrary` prevents this by refusing a second lesson of the same name.
  return {
    file: `${name}-${version}.vornpack`,
    size,
    sha256: pack.sha256,
    name,
    id,
    version,
    formatVersion,
    group,
    title: inAllLanguages(titleKey),
    summary: inAllLanguages(pack.lesson?.summaryKey ?? descriptionKey),
  };
}
