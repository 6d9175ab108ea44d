import type { Bindable } from "../../documents/common.ts";
import type { FileRole } from "../../documents/manifest.ts";
import { formatVersionAtLeast, type LessonPack, type PackProblem } from "../../lesson/pack.ts";
import type { Steps } from "../../protocol/steps.ts";
import { collectParamRefs, type DeclaredParameters, paramRange } from "../../run/bindings.ts";

/**
 * Checks one aspect of a pack's documents. Reports problems to the review instead of throwing. A
 * check that runs engines returns its work in steps.
 */
export type PackCheck = (review: PackReview) => void | Steps<void>;

/** The pack being checked, the problems found so far, and the tests that several checks share. */
export class PackReview {
  readonly problems: PackProblem[] = [];
  readonly parameters: DeclaredParameters;

  constructor(readonly pack: LessonPack) {
    this.parameters = new Map(pack.experiment.parameters.map(p => [p.id, p]));
  }

  /** `where` is a document's name, "#" and a pointer with unescaped keys. */
  report(code: string, message: string, where: string): void {
    this.problems.push({ code, message, where });
  }

  /** Reports a feature that came with a later format version than the pack's. */
  needsFormat(version: string, feature: string, where: string, orNewer = ""): void {
    this.requireFormat(version, `${feature} needs`, where, orNewer);
  }

  /** Like `needsFormat`, but with the verb in the text, for features in the plural. */
  requireFormat(version: string, featureNeeds: string, where: string, orNewer = ""): void {
    if (formatVersionAtLeast(this.pack.manifest.formatVersion, version)) return;
    const code = `EXTENSION_REQUIRES_${version.replace(".", "_")}`;
    this.report(code, `${featureNeeds} formatVersion ${version}${orNewer}`, where);
  }

  /** Reports every item with the id of an earlier one. */
  uniqueIds(
    items: readonly { id: string }[],
    what: string,
    whereOf: (index: number) => string,
    seen = new Set<string>(),
  ): void {
    items.forEach(({ id }, i) => {
      if (seen.has(id)) this.report("ID_DUPLICATE", `duplicate ${what} id '${id}'`, whereOf(i));
      seen.add(id);
    });
  }

  /**
   * Reports the field's parameter when it isn't declared. Returns true when there is nothing to
   * report.
   */
  isDeclared(field: Bindable, where: string): boolean {
    if (typeof field === "number" || this.parameters.has(field.$param)) return true;
    this.report("PARAM_UNDECLARED", `parameter '${field.$param}' is not declared`, where);
    return false;
  }

  /** Reports every undeclared parameter of a document. */
  allDeclared(document: unknown, base: string): void {
    for (const { binding, pointer } of collectParamRefs(document, base)) {
      this.isDeclared(binding, pointer);
    }
  }

  /** Reports a parameter with a unit other than the field's. */
  unit(field: Bindable, needed: string, where: string, what = "this field"): void {
    const parameter = typeof field === "number" ? undefined : this.parameters.get(field.$param);
    if (!parameter || parameter.unit === needed) return;
    this.report(
      "UNIT_MISMATCH",
      `parameter '${parameter.id}' has unit '${parameter.unit}' but ${what} needs '${needed}'`,
      where,
    );
  }

  /** Reports a field that can take a value outside the bounds. */
  range(field: Bindable, lowest: number, highest: number, label: string, where: string): void {
    const range = paramRange(field, this.parameters);
    if (!range || (range[0] >= lowest && range[1] <= highest)) return;
    this.report(
      "RANGE_VIOLATION",
      `${label} must stay within ${interval(lowest, highest)} but can reach ${interval(...range)}`,
      where,
    );
  }

  /** Reports a field whose parameter isn't declared, or has the wrong unit or range. */
  field(
    field: Bindable,
    unit: string,
    [lowest, highest]: readonly [number, number],
    label: string,
    where: string,
  ): void {
    if (!this.isDeclared(field, where)) return;
    this.unit(field, unit, where, label);
    this.range(field, lowest, highest, label, where);
  }

  /** Reports a file that the pack doesn't declare with this role. */
  asset(path: string, role: FileRole, where: string): void {
    const entry = this.pack.manifest.contents.find(file => file.path === path);
    if (!entry) {
      const message = `asset '${path}' is not declared in manifest.contents`;
      this.report("ASSET_UNDECLARED", message, where);
    } else if (entry.role !== role) {
      this.report("ASSET_ROLE", `asset '${path}' has role '${entry.role}'`, where);
    }
  }

  /** Reports a document that uses more than the manifest declares. */
  declared(used: number, declared: number | undefined, message: string): void {
    if (used <= (declared ?? 0)) return;
    this.report(
      "RESOURCE_UNDERDECLARED",
      `${message} but manifest.resources declares ${declared ?? 0}`,
      "manifest.json#/resources",
    );
  }

  /** The features that the manifest requires of the experiment's engine. */
  offeredFeatures(): string[] {
    const { manifest, experiment } = this.pack;
    const { engine } = experiment.determinism;
    return manifest.compat.requiredEngines.find(({ id }) => id === engine)?.features ?? [];
  }
}

export function interval(lowest: number, highest: number): string {
  return `[${bound(lowest)}, ${bound(highest)}]`;
}

const bound = (value: number) => String(value).replace("Infinity", "inf");

export const idsOf = (items: readonly { id: string }[] | undefined): Set<string> =>
  new Set(items?.map(({ id }) => id));

export function isUnit(quaternion: readonly number[], tolerance = 0.001): boolean {
  return Math.abs(Math.hypot(...quaternion) - 1) <= tolerance;
}
