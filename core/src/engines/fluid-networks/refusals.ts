import type { GeneralReason, Refusal } from "../../protocol/refusal.ts";
import { type Refuse, refuseDesign } from "../designEngine.ts";

/** Why a pipe network or a learner's edit of it is refused, besides the reasons of all kinds. */
export type FluidReason =
  /** The pipe is shorter than the straight line between its ends. */
  | { readonly reason: "tooShort" }
  /** None of the offered lengths is long enough. */
  | { readonly reason: "outOfReach" }
  | { readonly reason: "selfJoin" | "openTwice" | "noReference" }
  | { readonly reason: "newHeight" | "noTank" | "maxPipes" | "maxTanks" };

/** Why a pipe network cannot be computed, or where it leaves the laminar model. */
export type FluidStop =
  /** A pump moves water in a part without a tank or an outlet. */
  | { readonly reason: "pumpAdrift" }
  | { readonly reason: "unevenPipes" }
  | {
      readonly reason: "turbulent" | "turbulentValve";
      readonly pipe: string;
      readonly reynolds: number;
    }
  | { readonly reason: "takesIn"; readonly outlet: string }
  /** In kPa; the liquid would boil. */
  | { readonly reason: "vacuum"; readonly node: string; readonly pressure: number }
  | { readonly reason: "floating"; readonly nodes: number };

export type FluidRefusal = Refusal<FluidReason | GeneralReason>;

export const refuseFluid: Refuse<FluidReason> = refuseDesign;
