import { FluidNetworksEngine } from "../../../../core/src/engines/fluid-networks/engine.ts";
import { fluidRules } from "../../../../core/src/engines/fluid-networks/rules.ts";
import type { DesignKindOnStage } from "../onStage.ts";
import { fluidScene } from "./scene.ts";
import { fluidRefusal, pressureScaleFormat } from "./texts.ts";

const onStage: DesignKindOnStage = {
  scene: fluidScene,
  // the pressures and flows of a network are known at once, and would give the answer away
  shows: "outcome",
  scale: pressureScaleFormat,
  refusal: fluidRefusal,
  panel: () => import("./panel.ts"),
};

export const fluidKind = { onStage, rules: fluidRules, Engine: FluidNetworksEngine };
