import type { GeneralReason, Refusal } from "../../protocol/refusal.ts";
import { type Refuse, refuseDesign } from "../designEngine.ts";

/** Why an optical bench or a learner's edit of it is refused, besides the reasons of all kinds. */
export type OpticsReason =
  | { readonly reason: "offBench" | "outsideArea" | "twoMaterials" }
  | { readonly reason: "fixed" | "maxMirrors" | "maxLenses" };

export type OpticsRefusal = Refusal<OpticsReason | GeneralReason>;

export const refuseOptics: Refuse<OpticsReason> = refuseDesign;
