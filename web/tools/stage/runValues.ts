import type { RunSession } from "../../../core/src/run/session.ts";
import type { View3D } from "./view3d.ts";

/** Lights the visuals that stand for a value of the run's design. */
export function showValues(view: View3D, session: RunSession): void {
  if (!session.pack.design) return;
  // most designs have no such visuals, and their values take a while to find
  let values: ReadonlyMap<string, number> | undefined;
  view.applySignals(signal => {
    values ??= new Map(Object.entries(session.designState()?.values ?? {}));
    return (values.get(signal) ?? 0) > 0 ? 1 : 0;
  });
}
