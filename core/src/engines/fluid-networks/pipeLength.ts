import type { FluidNode } from "./document.ts";

/** Metres in a straight line. */
export function fluidNodeDistance(a: FluidNode, b: FluidNode): number {
  return Math.hypot(a.x - b.x, a.y - b.y, a.z - b.z);
}

/** The length of a new pipe: the distance between its ends, rounded up to the next 0.1 m. */
export function pipeLengthBetween(a: FluidNode, b: FluidNode): number {
  // without the tolerance, rounding errors would turn 1.2 m into 1.3 m
  return Math.max(0.1, Math.ceil(10 * fluidNodeDistance(a, b) - 1e-9) / 10);
}
