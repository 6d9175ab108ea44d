import type { OpticsDesign } from "../../../../core/src/engines/optics/document.ts";
import { OpticsEngine } from "../../../../core/src/engines/optics/engine.ts";
import type { OpticsReport } from "../../../../core/src/engines/optics/readings.ts";
import { opticsRules } from "../../../../core/src/engines/optics/rules.ts";
import type { DesignKindOnStage } from "../onStage.ts";
import { opticsScene } from "./scene.ts";
import { shownLight } from "./shownLight.ts";

const onStage: DesignKindOnStage = {
  scene: (design: OpticsDesign, low, state: OpticsReport | null = null, answersHidden = false) =>
    opticsScene(design, low, state && shownLight(state, answersHidden)),
  shows: "state",
  panel: () => import("./panel.ts"),
};

export const opticsKind = { onStage, rules: opticsRules, Engine: OpticsEngine };
