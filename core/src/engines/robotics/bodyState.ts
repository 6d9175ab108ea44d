import type { BodyState } from "../../protocol/messages.ts";

/** The robot as a body in space, where the field's y runs into the screen; angles in radians. */
export function robotBodyState(
  x: number,
  y: number,
  heading: number,
  speed = 0,
  turnRate = 0,
): BodyState {
  return {
    id: "robot",
    position: [x, 0, -y],
    rotation: [0, Math.sin(heading / 2), 0, Math.cos(heading / 2)],
    linearVelocity: [speed * Math.cos(heading), 0, -speed * Math.sin(heading)],
    angularVelocity: [0, turnRate, 0],
  };
}
