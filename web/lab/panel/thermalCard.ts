import type { ControlDesign } from "../../../core/src/engines/control-systems/document.ts";
import type { ControlReport } from "../../../core/src/engines/control-systems/loop.ts";
import type { FluidReport } from "../../../core/src/engines/fluid-networks/solution.ts";
import type { ThermalDesign } from "../../../core/src/engines/thermal/document.ts";
import type { ThermalReport } from "../../../core/src/engines/thermal/readings.ts";
import type { LessonPack } from "../../../core/src/packs/pack.ts";
import { VornError } from "../../../core/src/protocol/error.ts";
import { resolveDesignParams } from "../../../core/src/run/resolve.ts";
import { labText } from "../../i18n/labTexts.ts";
import {
  controlColours,
  experimentStopTime,
  pressureScaleFormat,
  renderScaleLegend,
  thermalBodyColours,
  thermalChart,
  thermalChartBodies,
  thermalObjectNamer,
} from "../../tools/index.ts";
import type { LabApp } from "../app.ts";
import { byId, setHidden, setText } from "../dom.ts";

/** The kinds whose editor fills the chart card and the legend itself. */
const chartKinds: ReadonlySet<string | undefined> = new Set(["thermal", "control"]);

/** Colours what the 3D view shows by its state, and shows the temperatures of a run over time. */
export function showThermal(app: LabApp): void {
  const { pack, lang } = app;
  const { design, report } = shownState(app);
  if (app.building && chartKinds.has(design?.kind)) return;
  if (!app.building && pack && design?.kind === "thermal" && report) {
    if (showTemperatures(app, pack, design as ThermalDesign, report as ThermalReport)) return;
  }
  setHidden(byId("chartCard"), true);
  app.thermalTrace.clear();
  app.shown.delete("thermal");
  const pressures = design?.kind === "fluid" ? (report as FluidReport | null) : null;
  renderScaleLegend(
    byId("scaleLegend"),
    app.view && pressures?.scale,
    lang,
    pressureScaleFormat,
  );
  if (!app.building && design?.kind === "control" && report) {
    app.view?.setColors(controlColours(design as ControlDesign, report as ControlReport));
  }
}
