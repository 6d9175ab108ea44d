import type { GeneralReason, Refusal } from "../../protocol/refusal.ts";
import { type Refuse, refuseDesign } from "../designEngine.ts";

/** Why a structure or a learner's edit of it is refused, besides the reasons of all kinds. */
export type StructureReason =
  /** Outside the building area, or too far away for any. */
  | { readonly reason: "outsideArea"; readonly node: string }
  | { readonly reason: "takenPlace" }
  | { readonly reason: "joinedTwice"; readonly a: string; readonly b: string }
  | { readonly reason: "noLength" }
  | { readonly reason: "fixedNode"; readonly node: string }
  | { readonly reason: "fixedMember" | "fixedSupports" | "fixedLoads" }
  | { readonly reason: "noNewNodes" | "maxNodes" | "maxMembers" };

/** Why a truss cannot stand. */
export type StructureStop =
  /** A node can move along an axis without stretching a bar. */
  | { readonly reason: "canMove"; readonly node: string; readonly dir: "x" | "y" }
  /** No bar holds the node. */
  | { readonly reason: "loose"; readonly node: string };

export type StructureRefusal = Refusal<StructureReason | GeneralReason>;

export const refuseStructure: Refuse<StructureReason> = refuseDesign;
