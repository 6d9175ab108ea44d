import { EngineError } from "../../protocol/engine.ts";
import { requireRunWithin } from "../designEngine.ts";
import { programLimits } from "./document.ts";

// Editors translate some refusals. Their messages are written and parsed here, so that both sides
// agree. The parsers search the whole message, because it may end with a location.

export const missingInitialState = (id: string) => `the initial state '${id}' does not exist`;
export const notOffered = (what: "the block" | "output" | "variable", id: string) =>
  `${what} '${id}' is not offered in this task`;
export const lockedPart = (part: "condition" | "actions", of: "state" | "transition", id: string) =>
  `the ${part} of ${of} '${id}' cannot be changed`;
export const keptPart = (what: "state" | "transition", id: string) =>
  `${what} '${id}' cannot be removed`;
export const tooMany = (what: "states" | "transitions") => `more ${what} than the task allows`;
export const takesRange = (id: string, range: string) => `'${id}' takes ${range}`;

/** The refusals of a program or an edit that editors translate. */
export type ProgramRefusal =
  | { reason: "initial" | "block" | "locked" | "kept" | "many" }
  | { reason: "signal"; id: string }
  | { reason: "range"; range: string };

export function readProgramRefusal(message: string): ProgramRefusal | null {
  if (/the initial state '[a-z0-9_]*' does not exist/.test(message)) return { reason: "initial" };
  if (/the block '[a-z]+' is not offered/.test(message)) return { reason: "block" };
  const signal = /(?:output|variable) '([a-z0-9_]+)' is not offered/.exec(message);
  if (signal) return { reason: "signal", id: signal[1]! };
  if (
    /(?:condition|actions) of (?:state|transition) '[a-z0-9_]+' cannot be changed/.test(message)
  ) {
    return { reason: "locked" };
  }
  if (/(?:state|transition) '[a-z0-9_]+' cannot be removed/.test(message)) {
    return { reason: "kept" };
  }
  if (/more (?:states|transitions) than the task allows/.test(message)) return { reason: "many" };
  const range = /takes (?:integers )?(0 or 1|-?[\d.]+?\.\.-?[\d.]+)/.exec(message);
  return range && { reason: "range", range: range[1]! };
}

/** An action that would take a signal out of its range. */
export interface OutOfRange {
  what: "output" | "variable";
  id: string;
  value: string;
  range: string;
}

export function outOfRangeError({ what, id, value, range }: OutOfRange, path: string): EngineError {
  const message = `${what} '${id}' would become ${value}; it takes ${range}`;
  return new EngineError("value_out_of_range", message, path);
}

export function readOutOfRange(message: string): OutOfRange | null {
  const match = /(output|variable) '([a-z0-9_]+)' would become (\S+); it takes (.+?)(?: \[|$)/.exec(
    message,
  );
  if (!match) return null;
  const [, what, id, value, range] = match as unknown as [string, OutOfRange["what"], ...string[]];
  return { what, id: id!, value: value!, range: range! };
}

/** Refuses to run a program, or the robot that it drives, beyond the longest run. */
export function requireRunLength(ticks: number, dt: number, runner: "program" | "robot"): void {
  requireRunWithin(programLimits.duration, ticks, dt, `a ${runner} runs`);
}

/** Whether a `limit_exceeded` is about the length of a run. */
export function isRunTooLong(message: string): boolean {
  return message.includes(`${programLimits.duration} s`);
}
