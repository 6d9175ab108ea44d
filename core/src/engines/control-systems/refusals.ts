import type { GeneralReason, Refusal } from "../../protocol/refusal.ts";
import { type Refuse, refuseDesign } from "../designEngine.ts";

/** Why a control loop is refused, besides the reasons of all kinds. */
export type ControlReason = { readonly reason: "actuatorLimits" };

/** Why a control loop cannot run. */
export type ControlStop =
  /** The output has left every range. */
  | { readonly reason: "unstable" }
  /** The sample time isn't a whole number of time steps. */
  | { readonly reason: "sampleTime" };

export type ControlRefusal = Refusal<ControlReason | GeneralReason>;

export const refuseControl: Refuse<ControlReason | ControlStop> = refuseDesign;
