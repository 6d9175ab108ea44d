import type { ControlDesign } from "../../../../core/src/engines/control-systems/document.ts";
import { ControlSystemsEngine } from "../../../../core/src/engines/control-systems/engine.ts";
import type { ControlReport } from "../../../../core/src/engines/control-systems/loop.ts";
import { controlRules } from "../../../../core/src/engines/control-systems/rules.ts";
import type { DesignKindOnStage } from "../onStage.ts";
import { controlColours, controlScale, controlScene } from "./scene.ts";
import { controlStops, heatScaleFormat } from "./texts.ts";

const onStage: DesignKindOnStage = {
  scene: controlScene,
  // of all plants only the tank shows in 3D what is controlled
  drawingFirst: ({ plant }: ControlDesign) => plant.quantity !== "level",
  shows: "state",
  colours: (design: ControlDesign, state: ControlReport) => controlColours(design, state),
  scale: heatScaleFormat,
  scaleOf: controlScale,
  editorCharts: true,
  refusal: (_pack, _design, refusal, lang) =>
    controlStops(refusal, { lang, name: (_kind, id) => id }),
  panel: () => import("./panel.ts"),
};

export const controlKind = { onStage, rules: controlRules, Engine: ControlSystemsEngine };
