import type { GeneralReason, Refusal } from "../../protocol/refusal.ts";
import { type Refuse, refuseDesign } from "../designEngine.ts";

/** Why a printed circuit board or a learner's edit of it is refused, besides the reasons of all kinds. */
export type PcbReason =
  | { readonly reason: "lockedPart"; readonly part: string }
  | { readonly reason: "unusedSide" | "lessonCopper" }
  /** The trace has as many corners as one can have. */
  | { readonly reason: "maxCorners" };

export type PcbRefusal = Refusal<PcbReason | GeneralReason>;

export const refusePcb: Refuse<PcbReason> = refuseDesign;
