import {
  between,
  choice,
  closed,
  constant,
  integer,
  listOf,
  type Members,
  ref,
  tupleOf,
} from "../../documents/common.ts";
import { type DesignLists, type ListName, listMembers, listNames } from "../designLists.ts";

/**
 * An optical bench seen from above, in centimetres with x to the right and y up, angles in degrees
 * counter-clockwise from +x. This is the form the engine gets, with a number in the place of every
 * parameter reference.
 */
export interface OpticsDesign {
  schemaVersion: "0.1";
  kind: "optics";
  /** The bench spans (0, 0) to (width, height); `n` is its own refractive index, 1 when absent. */
  bench: { width: number; height: number; n?: number };
  materials?: OpticsMaterial[];
  sources: OpticsSource[];
  /** Flat, reflecting on both sides. */
  mirrors?: OpticsSegment[];
  lenses?: OpticsLens[];
  blocks?: OpticsBlock[];
  screens?: OpticsSegment[];
  media?: OpticsMedium[];
}

export interface OpticsMaterial {
  id: string;
  nameKey?: string;
  /** Refractive index. */
  n: number;
  color?: [number, number, number];
}

export interface OpticsSource {
  id: string;
  nameKey?: string;
  type: "ray" | "beam" | "point";
  x: number;
  y: number;
  /** For a point source the middle of its fan. */
  angle: number;
  /** The rays of a beam or a point source. */
  rays?: number;
  /** A beam's width. */
  width?: number;
  /** A point source's fan in degrees. */
  spread?: number;
  color?: [number, number, number];
}

/** A straight element by its centre, the direction of its line and its length. */
export interface OpticsSegment {
  id: string;
  nameKey?: string;
  x: number;
  y: number;
  angle: number;
  length: number;
}

/** An ideal thin lens. */
export interface OpticsLens extends OpticsSegment {
  /** Negative for a diverging lens. */
  focal: number;
}

export interface OpticsBlock extends OpticsSegment {
  /** The length of an opening in the middle. */
  gap?: number;
}

/** A region of a transparent material. */
export type OpticsMedium = OpticsRectangle | OpticsPolygon;

export interface OpticsRectangle {
  id: string;
  nameKey?: string;
  material: string;
  shape: "rect";
  /** The lower-left corner before turning. */
  x: number;
  y: number;
  w: number;
  h: number;
  /** Turned about the centre. */
  angle?: number;
}

export interface OpticsPolygon {
  id: string;
  nameKey?: string;
  material: string;
  shape: "polygon";
  points: [number, number][];
}

export const opticsLimits = {
  /** The rays of one source. */
  rays: 16,
  /** The rays of all sources together. */
  totalRays: 64,
  /** The corners of one medium. */
  corners: 16,
  /** The surfaces that one ray may meet. */
  events: 64,
  /** Centimetres along each side. */
  bench: 1000,
} as const;

/** The lists of what stands on the bench. Their things share one set of ids. */
export type OpticsElementList = Exclude<ListName<OpticsDesign>, "materials">;

/** `kind` is what a page calls a thing of the list. */
export const opticsLists = {
  materials: { item: ref("opMaterial"), most: 8, optional: true, frozen: true },
  sources: { kind: "source", item: ref("opSource"), least: 1, most: 8 },
  mirrors: { kind: "mirror", item: ref("opSegment"), most: 16, optional: true },
  lenses: { kind: "lens", item: ref("opLens"), most: 8, optional: true },
  blocks: { kind: "block", item: ref("opBlock"), most: 16, optional: true },
  screens: { kind: "screen", item: ref("opSegment"), most: 8, optional: true },
  media: { kind: "medium", item: ref("opMedium"), most: 8, optional: true },
} as const satisfies DesignLists<OpticsDesign> &
  Readonly<Record<OpticsElementList, { kind: string }>>;

type Lists = typeof opticsLists;

/** In the order of the table. */
export const opticsElementLists = listNames(opticsLists).filter(
  (name): name is OpticsElementList => name !== "materials",
);

export type OpticsKind = Lists[OpticsElementList]["kind"];
export const opticsKinds: readonly OpticsKind[] = opticsElementLists.map(
  list => opticsLists[list].kind,
);

/** The list that holds the things of a kind. */
export const opticsListOf = Object.fromEntries(
  opticsElementLists.map(list => [opticsLists[list].kind, list]),
  // the compiler can't follow which list belongs to which kind
) as { readonly [List in OpticsElementList as Lists[List]["kind"]]: List };

const segment: Members = {
  id: ref("id"),
  x: ref("num"),
  y: ref("num"),
  angle: ref("num"),
  length: ref("num"),
};

const lists = listMembers(opticsLists);

/** The `optics` definition of the design schema and those that only it uses. */
export const opticsDefinitions: Members = {
  optics: closed(
    {
      schemaVersion: constant("0.1"),
      kind: constant("optics"),
      bench: closed({ width: ref("num"), height: ref("num") }, { n: ref("num") }),
      ...lists.required,
    },
    lists.optional,
  ),
  opMaterial: closed(
    { id: ref("id"), n: ref("num") },
    { nameKey: ref("localeKey"), color: tupleOf(between(0, 1), 3) },
  ),
  opSource: closed(
    {
      id: ref("id"),
      type: choice("ray", "beam", "point"),
      x: ref("num"),
      y: ref("num"),
      angle: ref("num"),
    },
    {
      nameKey: ref("localeKey"),
      rays: integer(1, opticsLimits.rays),
      width: ref("num"),
      spread: ref("num"),
      color: tupleOf(between(0, 1), 3),
    },
  ),
  opSegment: closed(segment, { nameKey: ref("localeKey") }),
  opLens: closed({ ...segment, focal: ref("num") }, { nameKey: ref("localeKey") }),
  opBlock: closed(segment, { nameKey: ref("localeKey"), gap: ref("num") }),
  opMedium: closed(
    { id: ref("id"), material: ref("id"), shape: choice("rect", "polygon") },
    {
      nameKey: ref("localeKey"),
      x: ref("num"),
      y: ref("num"),
      w: ref("num"),
      h: ref("num"),
      angle: ref("num"),
      points: listOf(tupleOf(ref("num"), 2), 3, opticsLimits.corners),
    },
  ),
};
