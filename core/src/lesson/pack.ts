import type { DesignDocument } from "../designs/kinds.ts";
import type { CircuitDocument } from "../documents/circuit.ts";
import type { ExperimentDocument } from "../documents/experiment.ts";
import type { LogicDocument } from "../documents/logic.ts";
import { formatVersions, type PackManifest } from "../documents/manifest.ts";
import type { MechanismDocument } from "../documents/mechanism.ts";
import type { SceneDocument } from "../documents/scene.ts";
import { VornError } from "../protocol/error.ts";
import type { EngineRequirement } from "../protocol/messages.ts";
import type { LessonDocument } from "./lesson.ts";

/** What a model needs to be drawn, or the size of a PNG image in pixels. */
export interface AssetFacts {
  readonly triangles?: number;
  /** How many objects a model adds to the scene; absent for a single one. */
  readonly objects?: number;
  /** The pixels of all images in a model that has any. */
  readonly pixels?: number;
  readonly width?: number;
  readonly height?: number;
}

/**
 * A lesson pack that was read and passed the loader's checks. Treat it as read-only: only
 * installing or removing a translation changes `locales` and the manifest's list of them.
 */
export interface LessonPack {
  readonly manifest: PackManifest;
  readonly scene: SceneDocument;
  readonly experiment: ExperimentDocument;
  readonly lesson: LessonDocument | null;
  readonly circuit: CircuitDocument | null;
  readonly mechanism: MechanismDocument | null;
  readonly logic: LogicDocument | null;
  readonly design: DesignDocument | null;
  /** The texts of each language by their key, in the order of the manifest's `locales`. */
  readonly locales: Map<string, ReadonlyMap<string, string>>;
  /** SHA-256 of the whole archive. */
  readonly sha256: string;
  /** Every file of the archive, the manifest included, in archive order. */
  readonly files: ReadonlyMap<string, Uint8Array>;
  /** The results of inspecting each model and image. */
  readonly assets: ReadonlyMap<string, AssetFacts>;
}

/** One problem of a pack or of its documents. */
export interface PackProblem {
  readonly code: string;
  readonly message: string;
  /** The document, "#" and a pointer into it. */
  readonly where: string;
}

/** The version of the core that packs are compatible with or not. */
export const coreVersion = "0.1.0";

/** Returns the manifest's requirement for the engine that the experiment runs on. */
export function requiredEngine({
  manifest,
  experiment,
}: Pick<LessonPack, "manifest" | "experiment">): EngineRequirement {
  const { engine } = experiment.determinism;
  const requirement = manifest.compat.requiredEngines.find(({ id }) => id === engine);
  if (!requirement) {
    throw new VornError(
      "ENGINE_UNDECLARED",
      `experiment uses engine '${engine}' that the manifest does not require`,
    );
  }
  return requirement;
}

/** The first later version that may be incompatible with this one. */
export function nextVersionBound(version: string): string {
  const [major = 0, minor = 0] = version.split(".").map(Number);
  return major > 0 ? `${major + 1}.0.0` : `0.${minor + 1}.0`;
}

/** Whether the version is not older than the minimum; false when either is unknown. */
export function formatVersionAtLeast(version: string, minimum: string): boolean {
  const known: readonly string[] = formatVersions;
  return known.includes(minimum) && known.indexOf(version) >= known.indexOf(minimum);
}

/** The tag and its less specific forms, the closest first. */
export function localeFallbackChain(tag: string): string[] {
  if (tag === "") return [];
  const [a, b, c] = tag.split("-", 3);
  const chain = [tag];
  if (c !== undefined) chain.push(`${a}-${b}`, `${a}-${c}`);
  if (b !== undefined) chain.push(`${a}`);
  return chain;
}

/** Returns the pack's language that best suits a reader of `tag`. */
export function pickPackLocale(pack: LessonPack, tag: string): string {
  return searchOrder(pack, tag).find(t => pack.locales.has(t)) ?? pack.manifest.defaultLocale;
}

/** Returns the pack's language in which a reader of `tag` sees this text. */
export function findPackLocaleFor(pack: LessonPack, key: string, tag: string): string | undefined {
  return searchOrder(pack, tag).find(t => pack.locales.get(t)?.has(key));
}

/** Returns the text for a reader of `tag`, or the key itself when there is no text. */
export function packText(pack: LessonPack, key: string, tag: string): string {
  const locale = findPackLocaleFor(pack, key, tag);
  return (locale === undefined ? undefined : pack.locales.get(locale)?.get(key)) ?? key;
}

function searchOrder(pack: LessonPack, tag: string): string[] {
  return [...localeFallbackChain(tag), pack.manifest.defaultLocale, "en"];
}
