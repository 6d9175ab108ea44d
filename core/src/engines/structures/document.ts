import {
  above,
  between,
  boolean,
  choice,
  closed,
  constant,
  type Members,
  oneOf,
  ref,
  tupleOf,
} from "../../documents/common.ts";
import { type DesignLists, type ListName, listMembers } from "../designLists.ts";

/**
 * A plane truss of pin-jointed straight bars, in metres with x to the right and y up. This is the
 * form the engine gets, with a number in the place of every parameter reference.
 */
export interface StructureDesign {
  schemaVersion: "0.1";
  kind: "structure";
  /** Each bar's weight loads its two nodes; off when absent. */
  selfWeight?: boolean;
  /** m/s², 9.80665 when absent. */
  gravity?: number;
  materials: StructureMaterial[];
  nodes: StructureNode[];
  members: StructureMember[];
  supports: StructureSupport[];
  loads: StructureLoad[];
}

export interface StructureMaterial {
  id: string;
  nameKey?: string;
  /** Young's modulus in GPa. */
  E: number;
  /** kg/m³ */
  density: number;
  /** Yield stress in MPa. */
  yield: number;
  /** Red, green and blue within [0, 1]. */
  color?: [number, number, number];
}

export interface StructureNode {
  id: string;
  x: number;
  y: number;
  nameKey?: string;
}

/** A solid round bar between the nodes `a` and `b`. */
export interface StructureMember {
  id: string;
  a: string;
  b: string;
  material: string;
  /** Cross-section in mm². */
  area: number;
}

/** A pin holds its node, a roller lets it move along x and a guide along y. */
export type SupportType = "pin" | "roller" | "guide";

export interface StructureSupport {
  node: string;
  type: SupportType;
}

/** A force on a node in newton; a negative `fy` pulls down. */
export interface StructureLoad {
  node: string;
  fx: number;
  fy: number;
}

export const structureLists = {
  materials: { item: ref("stMaterial"), least: 1, most: 8, frozen: true },
  nodes: { item: ref("stNode"), least: 2, most: 64 },
  members: { item: ref("stMember"), most: 128 },
  supports: { item: ref("stSupport"), most: 16 },
  loads: { item: ref("stLoad"), most: 64 },
} as const satisfies DesignLists<StructureDesign>;

/** The lists of what a truss consists of; the materials are the lesson's. */
export type TrussList = Exclude<ListName<StructureDesign>, "materials">;

const lists = listMembers(structureLists);

/** The `structure` definition of the design schema and those that only it uses. */
export const structureDefinitions: Members = {
  structure: closed(
    {
      schemaVersion: constant("0.1"),
      kind: constant("structure"),
      ...lists.required,
    },
    {
      ...lists.optional,
      selfWeight: boolean,
      gravity: oneOf(between(0, 30), ref("paramRef")),
    },
  ),
  stMaterial: closed(
    { id: ref("id"), E: ref("posRef"), density: ref("posRef"), yield: ref("posRef") },
    { nameKey: ref("localeKey"), color: tupleOf(between(0, 1), 3) },
  ),
  stNode: closed({ id: ref("id"), x: ref("mRef"), y: ref("mRef") }, { nameKey: ref("localeKey") }),
  stMember: closed({
    id: ref("id"),
    a: ref("id"),
    b: ref("id"),
    material: ref("id"),
    area: ref("posRef"),
  }),
  stSupport: closed({ node: ref("id"), type: choice("pin", "roller", "guide") }),
  stLoad: closed({ node: ref("id"), fx: ref("num"), fy: ref("num") }),
  mRef: oneOf(between(-1000, 1000), ref("paramRef")),
  posRef: oneOf(above(0), ref("paramRef")),
};
