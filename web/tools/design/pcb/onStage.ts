import { PcbEngine } from "../../../../core/src/engines/pcb-design/engine.ts";
import { pcbRules } from "../../../../core/src/engines/pcb-design/rules.ts";
import type { DesignKindOnStage } from "../onStage.ts";
import { pcbScene } from "./scene.ts";

const onStage: DesignKindOnStage = { scene: pcbScene, panel: () => import("./panel.ts") };

export const pcbKind = { onStage, rules: pcbRules, Engine: PcbEngine };
