import type { EngineRequirement } from "../protocol/messages.ts";
import {
  above,
  choice,
  closed,
  constant,
  documentSchema,
  engineIdPattern,
  integer,
  listOf,
  localeTagPattern,
  ref,
  setOf,
  shared,
  text,
} from "./common.ts";

/** The versions of the pack format, oldest first; each is the one before it with additions. */
export const formatVersions = ["0.1", "0.2", "0.3", "0.4", "0.5", "0.6"] as const;
export type FormatVersion = (typeof formatVersions)[number];

/** The documents that the manifest's `entry` names; each file's role has the same name. */
export const entryNames = [
  "scene",
  "experiment",
  "lesson",
  "circuit",
  "mechanism",
  "logic",
  "design",
] as const;
export type EntryName = (typeof entryNames)[number];

const fileRoles = [
  "scene",
  "experiment",
  "locale",
  "model",
  "texture",
  "image",
  "license",
  "doc",
  "lesson",
  "circuit",
  "mechanism",
  "logic",
  "design",
] as const;
export type FileRole = (typeof fileRoles)[number];

export interface PackManifest {
  format: "vornpack";
  formatVersion: FormatVersion;
  id: string;
  version: string;
  defaultLocale: string;
  locales: string[];
  titleKey: string;
  descriptionKey: string;
  domain: "mechanics" | "electricity" | "thermodynamics" | "optics" | "fluids" | "other";
  license: { spdx: string; file: string; url?: string };
  authors: { name: string; url?: string }[];
  compat: {
    core: { min: string; maxExclusive: string };
    requiredEngines: EngineRequirement[];
    views: ("3d" | "2d")[];
  };
  resources: PackResources;
  /** Archive paths of the documents. */
  entry: { scene: string; experiment: string } & { [name in EntryName]?: string };
  /** Every file of the archive but the manifest itself. */
  contents: ContentEntry[];
  tags?: string[];
  homepage?: string;
}

/** The ceilings that a pack declares; an absent one counts as 0. */
export interface PackResources {
  estimatedPeakMemoryMB: number;
  maxBodies: number;
  maxColliders: number;
  maxTriangles: number;
  maxTextureDimension: number;
  maxNodes?: number;
  maxComponents?: number;
  maxLinks?: number;
  maxMechanismJoints?: number;
  maxLogicComponents?: number;
  maxLogicWires?: number;
}

export interface ContentEntry {
  path: string;
  role: FileRole;
  sha256: string;
  size: number;
  license?: string;
  attribution?: string;
}

const semver = text(32, "^(0|[1-9][0-9]*)\\.(0|[1-9][0-9]*)\\.(0|[1-9][0-9]*)(-[0-9A-Za-z.-]+)?$");
const spdx = {
  type: "string",
  pattern:
    "^(CC0-1\\.0|CC-BY-4\\.0|CC-BY-SA-4\\.0|MIT|Apache-2\\.0|LicenseRef-[A-Za-z0-9.-]{1,48})$",
};

export const manifestSchema = documentSchema(
  "vornpack/0.1/manifest",
  "VORNALIS .vornpack manifest v0.1",
  closed(
    {
      format: constant("vornpack"),
      formatVersion: choice(...formatVersions),
      id: text(100, engineIdPattern),
      version: ref("semver"),
      defaultLocale: ref("localeTag"),
      locales: setOf(ref("localeTag"), 1, 64),
      titleKey: ref("localeKey"),
      descriptionKey: ref("localeKey"),
      domain: choice("mechanics", "electricity", "thermodynamics", "optics", "fluids", "other"),
      license: closed({ spdx, file: ref("path") }, { url: text(200) }),
      authors: listOf(
        closed({ name: { ...(text(100) as object), minLength: 1 } }, { url: text(200) }),
        1,
        32,
      ),
      compat: closed({
        core: ref("versionRange"),
        requiredEngines: listOf(
          closed(
            { id: ref("engineId"), min: ref("semver"), maxExclusive: ref("semver") },
            {
              features: setOf({ type: "string", pattern: "^[a-z][a-z0-9_.-]{0,47}$" }, 0, 16),
            },
          ),
          1,
          8,
        ),
        views: { ...(setOf(choice("3d", "2d"), 1, 2) as object), contains: constant("3d") },
      }),
      resources: closed(
        {
          estimatedPeakMemoryMB: above(0, 256),
          maxBodies: integer(0, 200),
          maxColliders: integer(0, 400),
          maxTriangles: integer(0, 100000),
          maxTextureDimension: integer(0, 2048),
        },
        {
          maxNodes: integer(0, 64),
          maxComponents: integer(0, 128),
          maxLinks: integer(0, 32),
          maxMechanismJoints: integer(0, 64),
          maxLogicComponents: integer(0, 256),
          maxLogicWires: integer(0, 512),
        },
      ),
      entry: closed(
        { scene: ref("path"), experiment: ref("path") },
        {
          lesson: ref("path"),
          circuit: ref("path"),
          mechanism: ref("path"),
          logic: ref("path"),
          design: ref("path"),
        },
      ),
      contents: listOf(
        closed(
          {
            path: ref("path"),
            role: choice(...fileRoles),
            sha256: { type: "string", pattern: "^[0-9a-f]{64}$" },
            size: integer(0, 10485760),
          },
          { license: spdx, attribution: text(300) },
        ),
        3,
        499,
      ),
    },
    {
      tags: setOf({ type: "string", pattern: "^[a-z][a-z0-9-]{0,31}$" }, 0, 16),
      homepage: text(200),
    },
  ),
  {
    localeKey: shared.localeKey,
    path: shared.path,
    semver,
    versionRange: closed({ min: ref("semver"), maxExclusive: ref("semver") }),
    localeTag: { type: "string", pattern: localeTagPattern },
    engineId: text(80, engineIdPattern),
  },
);
