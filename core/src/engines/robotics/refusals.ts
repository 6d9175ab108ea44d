import { type ProgramRefusal, readProgramRefusal } from "../automation/refusals.ts";

// Editors say these refusals in the learner's language; see the program's.

export const startBlocked = "the robot starts touching a wall or an obstacle";
export const lineNeedsBool = "a line sensor needs a bool input";
export const distanceNeedsNumber = (centimetres: number) =>
  `a distance sensor needs a number input from 0 to at least ${centimetres} (cm)`;
export const linkedTwice = (input: string) => `input '${input}' does not exist or is linked twice`;
export const partNotOffered = (part: string) => `this ${part} is not offered in this task`;
export const sensorNotOffered = (id: string) => `sensor '${id}' is not offered in this task`;

/** Why a robot or an edit of it is refused, as far as editors have words of their own for it. */
export type RobotRefusal =
  { reason: "distance" | "line" | "linked" | "start" | "offer" } | ProgramRefusal;

/** Whatever the task doesn't offer, of the robot or of its program, is one reason. */
export function readRobotRefusal(message: string): RobotRefusal | null {
  if (message.includes("distance sensor needs a number input")) return { reason: "distance" };
  if (message.includes("line sensor needs a bool input")) return { reason: "line" };
  if (message.includes("does not exist or is linked twice")) return { reason: "linked" };
  if (message.includes("starts touching")) return { reason: "start" };
  if (message.includes("is not offered")) return { reason: "offer" };
  return readProgramRefusal(message);
}
