import type { RunSession } from "../../../core/src/run/session.ts";
import type { View3D } from "./view3d.ts";

/** Lights the visuals that stand for a value of the run's design. */
export function showValues(view: View3D, session: RunSession): void {
  const values = session.designState()?.values;
  if (!values) return;
  const lit = new Map(Object.entries(values));
  view.applySignals(signal => ((lit.get(signal) ?? 0) > 0 ? 1 : 0));
}
