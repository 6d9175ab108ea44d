import type { ThermalDesign } from "../../../../core/src/engines/thermal/document.ts";
import { ThermalEngine } from "../../../../core/src/engines/thermal/engine.ts";
import type { ThermalReport } from "../../../../core/src/engines/thermal/readings.ts";
import { thermalRules } from "../../../../core/src/engines/thermal/rules.ts";
import type { DesignKindOnStage } from "../onStage.ts";
import { TemperatureChart } from "./chart.ts";
import { thermalBodyColours, thermalScene } from "./scene.ts";
import { thermalSnapshot } from "./snapshot.ts";
import { temperatureScaleFormat, thermalRefusal } from "./texts.ts";

const onStage: DesignKindOnStage = {
  scene: thermalScene,
  shows: "state",
  refusal: thermalRefusal,
  colours: (design: ThermalDesign, { temperatures, scale }: ThermalReport) =>
    thermalBodyColours(design, temperatures, scale),
  scale: temperatureScaleFormat,
  snapshot: thermalSnapshot,
  chart: () => new TemperatureChart(),
  editorCharts: true,
  panel: () => import("./panel.ts"),
};

export const thermalKind = { onStage, rules: thermalRules, Engine: ThermalEngine };
