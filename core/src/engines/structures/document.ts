import {
  above,
  between,
  boolean,
  choice,
  closed,
  constant,
  listOf,
  type Members,
  oneOf,
  ref,
  tupleOf,
} from "../../documents/common.ts";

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

export const structureLimits = {
  materials: 8,
  leastNodes: 2,
  nodes: 64,
  members: 128,
  supports: 16,
  loads: 64,
} as const;

/** The `structure` definition of the design schema and those that only it uses. */
export const structureDefinitions: Members = {
  structure: closed(
    {
      schemaVersion: constant("0.1"),
      kind: constant("structure"),
      materials: listOf(ref("stMaterial"), 1, structureLimits.materials),
      nodes: listOf(ref("stNode"), structureLimits.leastNodes, structureLimits.nodes),
      members: listOf(ref("stMember"), 0, structureLimits.members),
      supports: listOf(ref("stSupport"), 0, structureLimits.supports),
      loads: listOf(ref("stLoad"), 0, structureLimits.loads),
    },
    { selfWeight: boolean, gravity: oneOf(between(0, 30), ref("paramRef")) },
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
