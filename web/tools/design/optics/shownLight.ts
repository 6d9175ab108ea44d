import type { OpticsReport } from "../../../../core/src/engines/optics/readings.ts";
import type { TracedRay } from "../../../../core/src/engines/optics/tracer.ts";

/**
 * Returns the light that may be seen: while answers are hidden, each ray only up to the first thing
 * that it meets.
 */
export function shownLight(report: OpticsReport, answersHidden: boolean): OpticsReport {
  if (!answersHidden) return report;
  const rays = report.rays.map(({ source, points }): TracedRay => {
    return { source, points: points.slice(0, 2), end: "lost" };
  });
  return { ...report, rays, marks: {} };
}
