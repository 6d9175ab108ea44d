import { needDesignKinds } from "../designs/installed.ts";
import { coreVersion, type LessonPack, type PackProblem } from "../lesson/pack.ts";
import { plainMessage, VornError } from "../protocol/error.ts";
import type { EngineRegistry } from "../protocol/registry.ts";
import { finish, type Steps } from "../protocol/steps.ts";
import { versionInRange } from "../protocol/versions.ts";
import { checkPackSemantics, packResourceUse } from "./checks/index.ts";
import { loadPackSteps } from "./loadPack.ts";

const stageNames = [
  "archive",
  "integrity",
  "data",
  "assets",
  "semantics",
  "compat",
  "resources",
] as const;
type StageName = (typeof stageNames)[number];

export interface PackCheckStage {
  readonly id: StageName;
  readonly ok: boolean;
  readonly detail: string;
  /** The figures behind the detail, once the whole pack has passed. */
  readonly facts?: Readonly<Record<string, string | number>>;
}

export interface PackCheckReport {
  readonly ok: boolean;
  readonly pack: LessonPack | null;
  /** The stages up to the first that failed, or all of them. */
  readonly checks: PackCheckStage[];
  /** All problems that the semantic check found in the pack's documents. */
  readonly problems: PackProblem[];
  readonly error: PackProblem | null;
}

/** The stage to which a refusal of the loader belongs: the first row whose prefix fits its code. */
const stagePrefixes: [StageName, string[]][] = [
  [
    "archive",
    ["ZIP_", "PATH_", "ARCHIVE_", "FILE_TOO", "TOO_MANY", "UNPACKED", "DANGEROUS", "UNSUPPORTED"],
  ],
  ["integrity", ["MANIFEST_", "HASH_", "SIZE_", "MISSING_FILE", "UNDECLARED", "CONTENTS_"]],
  ["assets", ["GLB_", "PNG_", "SVG_", "TEXTURE_", "TEXT_"]],
];

/**
 * Checks a lesson pack completely before it may be used. Returns a report for any bytes; throws
 * only for bugs and failures of the host.
 */
export function checkPack(archive: Uint8Array, registry: EngineRegistry): PackCheckReport {
  return finish(checkPackSteps(archive, registry));
}

/** The same check for a page, which would otherwise stand still while a large pack is checked. */
export function* checkPackSteps(
  archive: Uint8Array,
  registry: EngineRegistry,
): Steps<PackCheckReport> {
  let pack: LessonPack;
  try {
    pack = yield* loadPackSteps(archive);
  } catch (error) {
    const problem = problemOf(error);
    const row = stagePrefixes.find(([, prefixes]) =>
      prefixes.some(prefix => problem.code.startsWith(prefix)),
    );
    return failed(row?.[0] ?? "data", [problem], []);
  }
  const engines = pack.manifest.compat.requiredEngines.map(({ id }) => id);
  yield* needDesignKinds(pack.design?.kind, engines);
  const problems = yield* findProblems(pack);
  if (problems.length > 0) return failed("semantics", problems, problems);

  const { min, maxExclusive } = pack.manifest.compat.core;
  if (!versionInRange(coreVersion, min, maxExclusive)) {
    const message = `Core ${coreVersion} is outside the supported range [${min}, ${maxExclusive})`;
    const where = "manifest.json#/compat/core";
    return failed("compat", [{ code: "INCOMPATIBLE_CORE", message, where }], []);
  }
  let installed: string;
  try {
    installed = describeEngines(pack, registry).join(", ");
  } catch (error) {
    const where = "manifest.json#/compat/requiredEngines";
    return failed("compat", [{ ...problemOf(error), where }], []);
  }
  const { bodies, triangles, declared } = packResourceUse(pack);
  const { maxBodies, maxTriangles } = declared;
  const passed = (
    id: StageName,
    detail: string,
    facts: NonNullable<PackCheckStage["facts"]> = {},
  ): PackCheckStage => ({ id, ok: true, detail, facts });
  return {
    ok: true,
    pack,
    problems: [],
    error: null,
    checks: [
      passed("archive", `${pack.files.size} files, ${archive.length} bytes`, {
        files: pack.files.size,
        bytes: archive.length,
      }),
      passed("integrity", `${pack.manifest.contents.length} files verified`, {
        files: pack.manifest.contents.length,
      }),
      passed("data", "manifest, scene, experiment, locales"),
      passed("assets", `${pack.assets.size} assets inspected`, { assets: pack.assets.size }),
      passed("semantics", "references, units, parameter ranges"),
      passed("compat", `Core ${coreVersion} in [${min}, ${maxExclusive}); engines: ${installed}`, {
        core: coreVersion,
        min,
        max: maxExclusive,
        engines: installed,
      }),
      passed(
        "resources",
        `${bodies} bodies (declared ${maxBodies}), ` +
          `${triangles} triangles (declared ${maxTriangles})`,
        { bodies, maxBodies, triangles, maxTriangles },
      ),
    ],
  };
}

/** Creates each engine that the pack requires and tests that the experiment's own one suits it. */
function describeEngines({ manifest, experiment, scene }: LessonPack, registry: EngineRegistry) {
  return manifest.compat.requiredEngines.map(requirement => {
    const { descriptor } = registry.create(requirement, { validateTraffic: false });
    const { engine, precision } = experiment.determinism;
    if (requirement.id === engine) {
      if (!descriptor.precisions.some(offered => offered === precision)) {
        throw new VornError("ENGINE_FEATURES", `engine does not support precision ${precision}`);
      }
      if ((scene.bodies ?? []).length > 0 && !descriptor.dimensions.includes(3)) {
        throw new VornError("ENGINE_FEATURES", "engine does not support 3D scenes");
      }
    }
    return `${descriptor.engineId} ${descriptor.engineVersion}`;
  });
}

/**
 * An engine may throw while the lesson's own tasks are tried out; that is a problem of the pack
 * too.
 */
function* findProblems(pack: LessonPack): Steps<PackProblem[]> {
  try {
    return yield* checkPackSemantics(pack);
  } catch (error) {
    return [problemOf(error)];
  }
}

/** Returns a `VornError` as a problem for the report; rethrows any other error. */
function problemOf(error: unknown): PackProblem {
  if (!(error instanceof VornError)) throw error;
  return { code: error.code, message: plainMessage(error), where: error.where };
}

/** Stages before the failed one count as passed, though the loader may have stopped before them. */
function failed(
  stage: StageName,
  [first]: PackProblem[],
  problems: PackProblem[],
): PackCheckReport {
  const error = first ?? null;
  const checks: PackCheckStage[] = stageNames
    .slice(0, stageNames.indexOf(stage))
    .map(id => ({ id, ok: true, detail: "ok" }));
  checks.push({ id: stage, ok: false, detail: `${error?.code}: ${error?.message}` });
  return { ok: false, pack: null, checks, problems, error };
}
