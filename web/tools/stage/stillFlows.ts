/** Whether currents are to be drawn as still arrows, in the 3D view and on the boards alike. */
export function stillFlowsPreferred(): boolean {
  return matchMedia("(prefers-reduced-motion: reduce)").matches;
}
