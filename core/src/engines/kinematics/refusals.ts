import { EngineError } from "../../protocol/engine.ts";
import { roundTo } from "../../protocol/math.ts";

/** What the mechanism builder tells of a refusal: the driver's angle in degrees, where there is one. */
type MechanismReason = {
  readonly reason: "cannotAssemble" | "deadCentre";
  readonly angle: number;
};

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
      "",
      drivenTo("cannotAssemble", angle),
    ),
  atTime: (time: number, angle: number) =>
    new EngineError(
      "cannot_assemble",
      `at t = ${time.toFixed(4)} s (driver at ${degrees(angle)}) the links cannot be connected`,
      "",
      drivenTo("cannotAssemble", angle),
    ),
};

/** The links meet, but the driver doesn't determine their motion. */
export const deadCentre = {
  atAngle: (angle: number) =>
    new EngineError(
      "singular_configuration",
      `at ${degrees(angle)} the driver cannot move the mechanism (a dead-centre position: two links are in line)`,
      "",
      drivenTo("deadCentre", angle),
    ),
  atTime: (time: number) =>
    new EngineError(
      "singular_configuration",
      `at t = ${time.toFixed(4)} s the driver cannot move the mechanism (dead-centre position)`,
    ),
};

const drivenTo = (reason: MechanismReason["reason"], radians: number): MechanismReason => ({
  reason,
  angle: inDegrees(radians),
});

const inDegrees = (radians: number) => roundTo((radians * 180) / Math.PI, 1);

const degrees = (radians: number) => `${inDegrees(radians).toFixed(1)}°`;
