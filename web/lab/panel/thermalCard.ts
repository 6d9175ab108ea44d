import type { ControlDesign } from "../../../core/src/engines/control-systems/document.ts";
import type { ControlReport } from "../../../core/src/engines/control-systems/loop.ts";
import type { FluidReport } from "../../../core/src/engines/fluid-networks/solution.ts";
import type { ThermalDesign } from "../../../core/src/engines/thermal/document.ts";
import type { ThermalReport } from "../../../core/src/engines/thermal/readings.ts";
import type { LessonPack } from "../../../core/src/lesson/pack.ts";
import { labText } from "../../i18n/labTexts.ts";
import { byId, setHidden, setText } from "../../page/dom.ts";
import { controlColours } from "../../tools/design/control/scene.ts";
import { pressureScaleFormat } from "../../tools/design/fluid/texts.ts";
import { renderScaleLegend } from "../../tools/design/scaleLegend.ts";
import {
  experimentStopTime,
  thermalChart,
  thermalChartBodies,
} from "../../tools/design/thermal/chart.ts";
import { thermalBodyColours } from "../../tools/design/thermal/scene.ts";
import { thermalObjectNamer } from "../../tools/design/thermal/texts.ts";
import type { LabApp } from "../app.ts";
import { shownDesign } from "./shownDesign.ts";

/** The kinds whose editor fills the chart card and the legend itself. */
const chartKinds: ReadonlySet<string | undefined> = new Set(["thermal", "control"]);

/** Colours the 3D view by what the run reports, with the legend, and draws temperatures over time. */
export function showThermal(app: LabApp): void {
  const { pack, view, building } = app;
  const { design, report } = shownDesign(app) ?? {};
  if (building && chartKinds.has(design?.kind)) return;
  if (pack && design?.kind === "thermal" && report) {
    showTemperatures(app, pack, design as ThermalDesign, report as ThermalReport);
    return;
  }
  setHidden(byId("chartCard"), true);
  app.thermalTrace.clear();
  app.shown.delete("thermal");
  const pressures = design?.kind === "fluid" ? (report as FluidReport | null) : null;
  renderScaleLegend(byId("scaleLegend"), view && pressures?.scale, app.lang, pressureScaleFormat);
  if (design?.kind === "control" && report) {
    view?.setColors(controlColours(design as ControlDesign, report as ControlReport));
  }
}

function showTemperatures(
  app: LabApp,
  pack: LessonPack,
  design: ThermalDesign,
  report: ThermalReport,
): void {
  const { view, lang, thermalTrace } = app;
  const { time, temperatures, scale } = report;
  const shown = JSON.stringify([time, scale, lang, app.params]);
  if (app.shown.get("thermal") === shown) return;
  app.shown.set("thermal", shown);

  const name = thermalObjectNamer(
    pack,
    () => design,
    () => lang,
  );
  const bodies = thermalChartBodies(design, name);
  thermalTrace.add(
    report,
    bodies.map(({ id }) => id),
  );
  view?.setColors(thermalBodyColours(design, temperatures, scale));
  renderScaleLegend(byId("scaleLegend"), view && scale, lang);
  setText(byId("hChart"), labText(lang, "th_chart"));
  const end = experimentStopTime(pack);
  const drawn = thermalChart(byId("chart"), thermalTrace, bodies, scale, lang, end);
  setHidden(byId("chartCard"), !drawn);
}
