import type { GeneralReason, Refusal } from "../../protocol/refusal.ts";
import { type Refuse, refuseDesign, requireRunWithin } from "../designEngine.ts";
import { programLimits } from "./document.ts";

/** Why a program or a learner's edit of it is refused, besides the reasons of all kinds. */
export type ProgramReason =
  /** The program starts in a state that it doesn't have. */
  | { readonly reason: "initialState" }
  | { readonly reason: "blockNotOffered" | "fixedPart" | "keptPart" | "taskFull" }
  /** The learner may not change the output or variable. */
  | { readonly reason: "fixedSignal"; readonly signal: string }
  /** What is set to a signal. Variables take only whole numbers. */
  | {
      readonly reason: "signalRange" | "wholeRange";
      readonly lowest: number;
      readonly highest: number;
    }
  /** A transition's condition needs the input to be of another type. */
  | { readonly reason: "inputType"; readonly transition: string }
  | { readonly reason: "testValue"; readonly input: string };

/** Why a running program is stopped. */
export type ProgramStop =
  /** An action of the running program would take a signal out of its range. */
  | {
      readonly reason: "leavesRange";
      readonly signal: string;
      readonly value: number;
      readonly lowest: number;
      readonly highest: number;
    }
  | { readonly reason: "operationLimit" }
  | { readonly reason: "runTooLong"; readonly seconds: number };

export type ProgramRefusal = Refusal<ProgramReason | GeneralReason>;

export const refuseProgram: Refuse<ProgramReason> = refuseDesign;

/** Refuses to run a program, or the robot that it drives, beyond the longest run. */
export function requireRunLength(ticks: number, dt: number, runner: "program" | "robot"): void {
  requireRunWithin(programLimits.duration, ticks, dt, `a ${runner} runs`);
}
