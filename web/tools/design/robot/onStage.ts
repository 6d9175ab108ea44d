import { RoboticsEngine } from "../../../../core/src/engines/robotics/engine.ts";
import { robotRules } from "../../../../core/src/engines/robotics/rules.ts";
import type { DesignKindOnStage } from "../onStage.ts";
import { robotProgram } from "../program/run.ts";
import { robotRefusal } from "../program/texts.ts";
import { robotScene } from "./scene.ts";

const onStage: DesignKindOnStage = {
  scene: robotScene,
  program: robotProgram,
  refusal: robotRefusal,
  panel: () => import("./panel.ts"),
};

export const robotKind = { onStage, rules: robotRules, Engine: RoboticsEngine };
