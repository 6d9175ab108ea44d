import type { ProgramDesign } from "../../../../core/src/engines/automation/document.ts";
import { AutomationEngine } from "../../../../core/src/engines/automation/engine.ts";
import { programRules } from "../../../../core/src/engines/automation/rules.ts";
import type { DesignKindOnStage } from "../onStage.ts";
import { plainProgram } from "./run.ts";
import { programPanelScene } from "./scene.ts";
import { programRefusal } from "./texts.ts";

const onStage: DesignKindOnStage = {
  scene: (design: ProgramDesign, low, _state, _answersHidden, textOf = key => key) =>
    programPanelScene(design, low, textOf),
  drawingFirst: () => true,
  program: plainProgram,
  refusal: programRefusal,
  panel: () => import("./panel.ts"),
};

export const programKind = { onStage, rules: programRules, Engine: AutomationEngine };
