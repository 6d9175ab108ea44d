import type { OpticsDesign } from "../../../../core/src/engines/optics/document.ts";
import {
  type OpticsReport,
  opticsReport,
  opticsValues,
} from "../../../../core/src/engines/optics/readings.ts";
import { traceBench } from "../../../../core/src/engines/optics/tracer.ts";
import type { DesignValueMap } from "../../../../core/src/protocol/messages.ts";

export interface Light {
  report: OpticsReport;
  values: DesignValueMap;
}

const known = new WeakMap<OpticsDesign, Light>();

/**
 * Traces the light of a bench. This takes less time than drawing it, so the rays follow every step of
 * a drag without an engine run.
 */
export function lightOn(design: OpticsDesign): Light {
  let light = known.get(design);
  if (!light) {
    const trace = traceBench(design);
    light = { report: opticsReport(trace), values: opticsValues(design, trace) };
    known.set(design, light);
  }
  return light;
}
