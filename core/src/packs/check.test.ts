import { expect, test } from "vitest";
import {
  findPackLocaleFor,
  type LessonPack,
  localeFallbackChain,
  packText,
  pickPackLocale,
} from "../lesson/pack.ts";
import { decodeUtf8, encodeUtf8 } from "../protocol/bytes.ts";
import { createEngineRegistry } from "../run/engines.ts";
import { type SamplePack, samplePack } from "../testing/samplePack.ts";
import { readZipArchive } from "./archive.ts";
import { type PackFile, writePack, writeZip } from "./archiveWriter.ts";
import { checkPack } from "./check.ts";

const registry = createEngineRegistry();

test("a sound pack passes every stage", () => {
  const bytes = samplePack();
  const { ok, pack, checks, error, problems } = checkPack(bytes, registry);
  expect({ ok, error, problems }).toEqual({ ok: true, error: null, problems: [] });
  expect(checks).toMatchObject([
    { id: "archive", detail: `6 files, ${bytes.length} bytes` },
    { id: "integrity", detail: "5 files verified" },
    { id: "data" },
    { id: "assets", detail: "0 assets inspected" },
    { id: "semantics" },
    { id: "compat", detail: expect.stringMatching(/; engines: vornalis.rigid-body \d/) },
    { id: "resources", detail: "1 bodies (declared 1), 12 triangles (declared 12)" },
  ]);
  expect(pack?.sha256).toMatch(/^[0-9a-f]{64}$/);
});

type Break = (pack: SamplePack) => void;
const text = { role: "doc", bytes: encodeUtf8("x") } as const;

test.each<[string, string, string, Break]>([
  [
    "an older format with a lesson",
    "data",
    "EXTENSION_REQUIRES_0_2",
    p => {
      p.manifest.formatVersion = "0.1";
    },
  ],
  [
    "a circuit that no entry names",
    "data",
    "ROLE_COUNT",
    p => {
      p.files["c.json"] = { role: "circuit", bytes: encodeUtf8("{}") };
    },
  ],
  [
    "an entry of another role",
    "data",
    "ENTRY_MISMATCH",
    p => {
      p.manifest.entry.scene = "lesson.json";
    },
  ],
  [
    "a locale under another's name",
    "data",
    "LOCALE_TAG",
    p => {
      p.documents["locales/en"].locale = "de";
    },
  ],
  [
    "no texts in its default language",
    "data",
    "LOCALE_DEFAULT",
    p => {
      p.manifest.defaultLocale = "de";
    },
  ],
  [
    "a member that isn't in the schema",
    "data",
    "SCHEMA_VIOLATION",
    p => {
      p.documents.scene.constructor = 1;
    },
  ],
  [
    "a script in a text",
    "data",
    "ACTIVE_CONTENT",
    p => {
      p.documents["locales/en"].strings.title = "javascript:x";
    },
  ],
  [
    "a broken picture",
    "assets",
    "PNG_INVALID",
    p => {
      p.files["a.png"] = { ...text, role: "image" };
    },
  ],
  [
    "a parameter named like a member of every object",
    "semantics",
    "PARAM_UNDECLARED",
    p => {
      p.documents.scene.bodies[0].mass.$param = "constructor";
    },
  ],
  [
    "a later core",
    "compat",
    "INCOMPATIBLE_CORE",
    p => {
      p.manifest.compat.core = { min: "0.1.1", maxExclusive: "1.0.0" };
    },
  ],
  [
    "an engine that isn't there",
    "compat",
    "ENGINE_NOT_INSTALLED",
    p => {
      p.manifest.compat.requiredEngines.push({ id: "a.b", min: "0.0.1", maxExclusive: "9.0.0" });
    },
  ],
  [
    "another precision",
    "compat",
    "ENGINE_FEATURES",
    p => {
      p.documents.experiment.determinism.precision = "float32";
    },
  ],
])("refuses a pack with %s in stage %s", (_, stage, code, change) => {
  const report = checkPack(samplePack(change), registry);
  expect(report).toMatchObject({ ok: false, pack: null, error: { code } });
  expect(report.checks.at(-1)).toMatchObject({
    id: stage,
    ok: false,
    detail: `${code}: ${report.error?.message}`,
  });
  expect(report.problems.length > 0).toBe(stage === "semantics");
  expect(report.error?.message).not.toContain(`[${report.error?.where}]`);
});

test.each<[string, string, (files: Map<string, Uint8Array>) => void]>([
  ["no manifest", "MANIFEST_MISSING", files => files.delete("manifest.json")],
  ["a missing file", "MISSING_FILE", files => files.delete("lesson.json")],
  ["a longer file", "SIZE_MISMATCH", files => files.set("lesson.json", encodeUtf8("{}"))],
  ["a changed file", "HASH_MISMATCH", files => files.get("lesson.json")?.fill(32)],
  ["a file of its own", "UNDECLARED_FILE", files => files.set("x.txt", text.bytes)],
])("refuses an archive with %s", (_, code, change) => {
  const files = readZipArchive(samplePack());
  change(files);
  const report = checkPack(writeZip(files), registry);
  expect(report.error?.code).toBe(code);
  expect(report.checks.map(({ id }) => id)).toEqual(["archive", "integrity"]);
});

test("whatever happens to a pack, the answer is a report within a second", () => {
  const random = seeded(20250);
  const sound = samplePack();
  const { pack } = checkPack(sound, registry);
  if (!pack) throw new Error("the sample is broken");
  let refused = 0;
  let slowest = 0;
  for (let round = 0; round < 1500; round++) {
    const bytes = round % 3 === 0 ? damage(sound, random) : rewrite(pack, random);
    // the processor's time, since a busy machine may stop this process for long
    const start = process.cpuUsage();
    const report = checkPack(bytes, registry);
    const { user, system } = process.cpuUsage(start);
    slowest = Math.max(slowest, (user + system) / 1000);
    expect(report.error === null).toBe(report.ok);
    if (!report.ok) refused++;
  }
  expect(slowest).toBeLessThan(1000);
  expect(refused).toBeGreaterThan(1000);
}, 60_000);

type Random = (below: number) => number;

function seeded(seed: number): Random {
  return below => {
    seed = (Math.imul(seed, 1664525) + 1013904223) >>> 0;
    return Math.floor((seed / 2 ** 32) * below);
  };
}

/** A few bytes changed, cut out or repeated. */
function damage(bytes: Uint8Array, random: Random): Uint8Array {
  const at = random(bytes.length);
  const to = Math.min(bytes.length, at + random(60));
  switch (random(3)) {
    case 0:
      return new Uint8Array([...bytes.subarray(0, at), ...bytes.subarray(to)]);
    case 1:
      return new Uint8Array([...bytes.subarray(0, to), ...bytes.subarray(at)]);
    default: {
      const changed = bytes.slice();
      for (let i = 0; i <= random(4); i++) changed[random(bytes.length)] = random(256);
      return changed;
    }
  }
}

const hostile = [
  "null",
  "0",
  "-1",
  "1e999",
  "1e308",
  "0.1",
  '""',
  '"constructor"',
  '"__proto__"',
  "[]",
  "{}",
  "[[]]",
  '{"__proto__":{"id":"x"}}',
  '{"toString":1,"valueOf":1}',
  '{"$param":"constructor"}',
  '{"$param":"mass","scale":0}',
  "true",
];

/** One value of one document replaced, with sizes and hashes that fit. */
function rewrite({ manifest, files }: LessonPack, random: Random): Uint8Array {
  const paths = [...files.keys()].filter(path => path.endsWith(".json"));
  const target = paths[random(paths.length)] ?? "";
  const places: [owner: Record<string, unknown>, key: string][] = [];
  const document = JSON.parse(decodeUtf8(files.get(target) ?? new Uint8Array()));
  (function walk(value: unknown) {
    if (typeof value !== "object" || value === null) return;
    for (const key of Object.keys(value)) {
      places.push([value as Record<string, unknown>, key]);
      walk((value as Record<string, unknown>)[key]);
    }
  })(document);
  const [owner, key] = places[random(places.length)] ?? [document, ""];
  owner[key] = "@";
  // as text, so that names and numbers arrive which no object here could hold
  const written = JSON.stringify(document).replace('"@"', hostile[random(hostile.length)] ?? "");
  const changed = encodeUtf8(written);
  if (target === "manifest.json") return writeZip(new Map(files).set(target, changed));
  const packFiles = manifest.contents.map(({ path, role }): [string, PackFile] => {
    const bytes = path === target ? changed : (files.get(path) ?? changed);
    return [path, { role, bytes }];
  });
  return writePack(manifest, new Map(packFiles));
}

test("texts come from the closest language that has them", () => {
  const bytes = samplePack(p => {
    p.manifest.locales.push("sr");
    p.documents["locales/en"].strings.more = "More";
    p.documents["locales/sr"] = { locale: "sr", strings: { title: "Кутија" } };
  });
  const { pack } = checkPack(bytes, registry);
  if (!pack) throw new Error("the pack was refused");
  expect(localeFallbackChain("sr-Latn-RS")).toEqual(["sr-Latn-RS", "sr-Latn", "sr-RS", "sr"]);
  expect(localeFallbackChain("")).toEqual([]);
  expect(pickPackLocale(pack, "sr-RS")).toBe("sr");
  expect(pickPackLocale(pack, "fr")).toBe("en");
  expect(packText(pack, "title", "sr-Latn-RS")).toBe("Кутија");
  expect(packText(pack, "more", "sr")).toBe("More");
  expect(findPackLocaleFor(pack, "more", "sr")).toBe("en");
  expect(packText(pack, "constructor", "sr")).toBe("constructor");
});
