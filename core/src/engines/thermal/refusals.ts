import type { GeneralReason, Refusal } from "../../protocol/refusal.ts";
import { type Refuse, refuseDesign } from "../designEngine.ts";

/** Why a thermal network or a learner's edit of it is refused, besides the reasons of all kinds. */
export type ThermalReason =
  | { readonly reason: "selfLink" | "noLayer" | "onFixedBody" }
  | { readonly reason: "maxLinks" | "maxLayers" }
  | { readonly reason: "fixedLink" | "fixedThings" };

/** A body would leave the temperatures for which the model holds; in whole degC. */
export type ThermalStop = {
  readonly reason: "overheating";
  readonly body: string;
  readonly temperature: number;
};

export type ThermalRefusal = Refusal<ThermalReason | GeneralReason>;

export const refuseThermal: Refuse<ThermalReason> = refuseDesign;
