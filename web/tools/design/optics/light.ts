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
 * What the light does on a bench. Rays are traced faster than they are drawn, so that they follow
 * every step of a drag, for which no run of the design would be ready.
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
