import type { ThermalDesign } from "../../../../core/src/engines/thermal/document.ts";
import type { DesignReport } from "../../../../core/src/protocol/messages.ts";
import { byId } from "../../../page/dom.ts";
import type { RunChart } from "../../charts/runChart.ts";
import type { View3D } from "../../stage/view3d.ts";

/**
 * The temperatures of a design as the run reports them and as the page draws them, for automation.
 */
export function thermalSnapshot(
  design: ThermalDesign,
  state: DesignReport | null,
  view: View3D | undefined,
  chart: RunChart | undefined,
): object {
  const texts = (selector: string) =>
    [...document.querySelectorAll(selector)].map(element => element.textContent);
  const legend = byId("scaleLegend");
  return {
    state,
    colours3d: Object.fromEntries(
      design.bodies.map(({ id }) => [id, view?.visualColor(`v_body_${id}`) ?? null]),
    ),
    legend: legend.hidden
      ? null
      : { label: legend.ariaLabel, ticks: texts("#scaleLegend .scale-tick") },
    chart: byId("chartCard").hidden
      ? null
      : {
          title: byId("hChart").textContent,
          lines: document.querySelectorAll("#chart .chart-line").length,
          legend: texts("#chart .chart-legend li"),
          summary: document.querySelector("#chart svg")?.ariaLabel ?? "",
        },
    trace: chart?.samples() ?? null,
  };
}
