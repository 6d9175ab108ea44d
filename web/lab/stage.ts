import type { DesignDocument } from "../../core/src/designs/kinds.ts";
import type { CircuitSolution } from "../../core/src/engines/electrical-dc/solve.ts";
import type { LessonPack } from "../../core/src/lesson/pack.ts";
import { VornError } from "../../core/src/protocol/error.ts";
import { logicSignalValue } from "../../core/src/run/logicSignals.ts";
import { resolveDesignParams } from "../../core/src/run/resolve.ts";
import type { RunSession } from "../../core/src/run/session.ts";
import type { DesignKindScenes } from "../tools/design/kinds.ts";
import type { View3D } from "../tools/stage/view3d.ts";

/**
 * Shows the state of a lesson's own run in its 3D scene: places, lamps, signals and colours. A scene
 * that was loaded knows none of them. With `grow` the picture widens when a body leaves it.
 */
export function showRun(
  view: View3D,
  pack: LessonPack,
  session: RunSession,
  kind: DesignKindScenes | undefined,
  grow = false,
): void {
  view.applyPoses(session.bodies(), grow);
  if (pack.circuit) {
    const solution = session.lastState?.circuit as CircuitSolution | undefined;
    const readings = new Map(Object.entries(solution?.components ?? {}));
    view.applyLamps(component => readings.get(component)?.power);
  }
  const { logic } = pack;
  if (logic) {
    const state = session.logicState();
    view.applySignals(signal => logicSignalValue(logic, state, signal));
  }
  showValues(view, session);
  const colours = kind?.colours;
  const state = session.designState()?.design;
  const design = colours && state && designNow(pack, session);
  if (design) view.setColors(colours(design, state));
}

/** Lights what stands for a value of the run's design, whoever has made it. */
export function showValues(view: View3D, session: RunSession): void {
  const values = session.designState()?.values;
  if (!values) return;
  const lit = new Map(Object.entries(values));
  view.applySignals(signal => ((lit.get(signal) ?? 0) > 0 ? 1 : 0));
}

/** Returns the lesson's own design with the run's parameters, unless they don't fit it. */
export function designNow(
  { design }: LessonPack,
  { parameters }: RunSession,
): DesignDocument | undefined {
  try {
    return design ? resolveDesignParams(design, parameters) : undefined;
  } catch (refusal) {
    // the learner is told at Start
    if (refusal instanceof VornError) return undefined;
    throw refusal;
  }
}
