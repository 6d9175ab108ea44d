import type { DesignKindOnStage } from "../onStage.ts";
import { opticsScene } from "./scene.ts";

export const opticsOnStage: DesignKindOnStage = {
  scene: opticsScene,
  shows: "state",
  panel: () => import("./panel.ts"),
};
