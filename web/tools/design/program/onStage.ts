import type { DesignKindOnStage } from "../onStage.ts";
import { plainProgram } from "./run.ts";
import { programPanelScene } from "./scene.ts";
import { programRefusal } from "./texts.ts";

export const programOnStage: DesignKindOnStage = {
  scene: programPanelScene,
  drawingFirst: () => true,
  program: plainProgram,
  refusal: programRefusal,
  panel: () => import("./panel.ts"),
};
