import type { GeneralReason, Refusal } from "../../protocol/refusal.ts";
import type { ProgramReason } from "../automation/refusals.ts";
import { type Refuse, refuseDesign } from "../designEngine.ts";

/** Why a robot or a learner's edit of it is refused, besides the reasons of its program and of all kinds. */
export type RobotReason =
  | { readonly reason: "blockedStart" }
  /** A sensor is linked to an input of the wrong type. */
  | { readonly reason: "distanceInput" | "lineInput" }
  /** The input is missing, or has a sensor already. */
  | { readonly reason: "linkedTwice" }
  /** The program's test sets an input that a sensor feeds. */
  | { readonly reason: "fedInput"; readonly input: string };

export type RobotRefusal = Refusal<RobotReason | ProgramReason | GeneralReason>;

export const refuseRobot: Refuse<RobotReason> = refuseDesign;
