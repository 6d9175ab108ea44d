/*
 * Connects the optics modules to the shared engine for static designs: a design is validated, its
 * rays are traced, and the trace becomes both the named values and the report.
 */
import { describeEngine } from "../../protocol/engine.ts";
import { StaticDesignEngine } from "../designEngine.ts";
import { type OpticsDesign, opticsLimits, opticsLists } from "./document.ts";
import { opticsReport, opticsValues } from "./readings.ts";
import { traceBench } from "./tracer.ts";
import { validateOpticsDesign } from "./validate.ts";

/** Traces the rays of an optical bench once, at `init`. */
export class OpticsEngine extends StaticDesignEngine<OpticsDesign> {
  /**
   * The limits for sensors and events come from the design tables, so what is announced can't
   * drift from them.
   */
  readonly descriptor = describeEngine({
    engineId: "vornalis.optics",
    dimensions: [2],
    domains: ["optics"],
    features: [
      "ray-tracing",
      "flat-mirrors",
      "refraction",
      "total-internal-reflection",
      "thin-lens-paraxial",
      "apertures",
      "screens",
    ],
    limits: {
      maxBodies: 0,
      maxSensors: opticsLists.screens.most,
      maxEvents: opticsLimits.events,
    },
  });
  protected readonly noun = "bench";
  protected readonly integratorRefusal = "a ray trace is static: integrator 'static'";

  protected override solve(design: OpticsDesign) {
    // The return value isn't used, so a refusal has to arrive as an exception, which keeps the
    // tracer from running.
    validateOpticsDesign(design);
    const trace = traceBench(design);
    return { values: opticsValues(design, trace), design: opticsReport(trace) };
  }
}
