import type { DesignKindOnStage } from "../onStage.ts";
import { fluidScene } from "./scene.ts";
import { fluidRefusal, pressureScaleFormat } from "./texts.ts";

export const fluidOnStage: DesignKindOnStage = {
  scene: fluidScene,
  shows: "state",
  scale: pressureScaleFormat,
  refusal: fluidRefusal,
  panel: () => import("./panel.ts"),
};
