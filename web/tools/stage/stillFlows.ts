/** Whether the 3D view and the boards should draw currents as still arrows. */
export function stillFlowsPreferred(): boolean {
  return matchMedia("(prefers-reduced-motion: reduce)").matches;
}
