import { type ProgramRefusal, readProgramRefusal } from "../automation/refusals.ts";

// Editors recognise and translate these refusals, like those of programs.

export const startBlocked = "the robot starts touching a wall or an obstacle";
export const startOutside = "the robot starts inside the field";
export const lineNeedsBool = "a line sensor needs a bool input";
export const distanceNeedsNumber = (centimetres: number) =>
  `a distance sensor needs a number input from 0 to at least ${centimetres} (cm)`;
export const linkedTwice = (input: string) => `input '${input}' does not exist or is linked twice`;
export const partNotOffered = (part: string) => `this ${part} is not offered in this task`;
export const sensorNotOffered = (id: string) => `sensor '${id}' is not offered in this task`;

/** The refusals of a robot or an edit that editors translate. */
export type RobotRefusal =
  { reason: "distance" | "line" | "linked" | "start" | "offer" } | ProgramRefusal;

/** Everything that the task doesn't offer, in the robot or its program, has the reason `offer`. */
export function readRobotRefusal(message: string): RobotRefusal | null {
  if (message.includes("distance sensor needs a number input")) return { reason: "distance" };
  if (message.includes("line sensor needs a bool input")) return { reason: "line" };
  if (message.includes("does not exist or is linked twice")) return { reason: "linked" };
  if (message.includes("starts touching") || message.includes(startOutside)) {
    return { reason: "start" };
  }
  if (message.includes("is not offered")) return { reason: "offer" };
  return readProgramRefusal(message);
}
