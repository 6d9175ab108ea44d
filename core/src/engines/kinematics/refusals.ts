import { EngineError } from "../../protocol/engine.ts";
import { roundTo } from "../../protocol/math.ts";

// The mechanism builder reads the driver's angle out of these sentences with `refusedAngle`.

/** The links don't meet, at the start or on the way. */
export const cannotAssemble = {
  atStart: () =>
    new EngineError(
      "cannot_assemble",
      "the links cannot be connected with these dimensions at the start position (check the lengths)",
    ),
  inFullTurn: (angle: number) =>
    new EngineError(
      "cannot_assemble",
      `the driven joint cannot turn a full revolution: the links cannot be connected near ${degrees(angle)} (check the lengths)`,
    ),
  atTime: (time: number, angle: number) =>
    new EngineError(
      "cannot_assemble",
      `at t = ${time.toFixed(4)} s (driver at ${degrees(angle)}) the links cannot be connected`,
    ),
};

/** The links meet, but the driver doesn't determine their motion. */
export const deadCentre = {
  atAngle: (angle: number) =>
    new EngineError(
      "singular_configuration",
      `at ${degrees(angle)} the driver cannot move the mechanism (a dead-centre position: two links are in line)`,
    ),
  atTime: (time: number) =>
    new EngineError(
      "singular_configuration",
      `at t = ${time.toFixed(4)} s the driver cannot move the mechanism (dead-centre position)`,
    ),
};

/** The driver's angle in degrees that a refusal names, if any. */
export function refusedAngle(message: string): number | undefined {
  const found = /(-?\d+(?:\.\d+)?)°/.exec(message);
  return found ? Number(found[1]) : undefined;
}

const degrees = (radians: number) => `${roundTo((radians * 180) / Math.PI, 1).toFixed(1)}°`;
