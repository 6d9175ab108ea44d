import type { OpticsDesign } from "../../../../core/src/engines/optics/document.ts";
import type { OpticsReport } from "../../../../core/src/engines/optics/readings.ts";
import type { DesignKindOnStage } from "../onStage.ts";
import { opticsScene } from "./scene.ts";
import { shownLight } from "./shownLight.ts";

export const opticsOnStage: DesignKindOnStage = {
  scene: (design: OpticsDesign, low: boolean, state?: OpticsReport | null) =>
    opticsScene(design, low, state && shownLight(state)),
  shows: "state",
  panel: () => import("./panel.ts"),
};
