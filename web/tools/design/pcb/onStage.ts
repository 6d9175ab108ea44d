import type { DesignKindOnStage } from "../onStage.ts";
import { pcbScene } from "./scene.ts";

export const pcbOnStage: DesignKindOnStage = { scene: pcbScene, panel: () => import("./panel.ts") };
