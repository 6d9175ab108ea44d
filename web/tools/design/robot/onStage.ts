import type { DesignKindOnStage } from "../onStage.ts";
import { robotProgram } from "../program/run.ts";
import { robotRefusal } from "../program/texts.ts";
import { robotScene } from "./scene.ts";

export const robotOnStage: DesignKindOnStage = {
  scene: robotScene,
  program: robotProgram,
  refusal: robotRefusal,
  panel: () => import("./panel.ts"),
};
