import type { DesignKindOnStage } from "../onStage.ts";
import { fluidScene } from "./scene.ts";
import { fluidEngineError, pressureScaleFormat } from "./texts.ts";

export const fluidOnStage: DesignKindOnStage = {
  scene: fluidScene,
  shows: "state",
  scale: pressureScaleFormat,
  refusal: (_pack, _design, code, message, lang) => fluidEngineError(code, message, lang),
  panel: () => import("./panel.ts"),
};
