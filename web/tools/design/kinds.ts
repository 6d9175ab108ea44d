import type { DesignKind } from "../../../core/src/designs/kinds.ts";
import { controlOnStage } from "./control/onStage.ts";
import { fluidOnStage } from "./fluid/onStage.ts";
import type { DesignKindOnStage } from "./onStage.ts";
import { opticsOnStage } from "./optics/onStage.ts";
import { pcbOnStage } from "./pcb/onStage.ts";
import { programOnStage } from "./program/onStage.ts";
import { robotOnStage } from "./robot/onStage.ts";
import { structureOnStage } from "./structure/onStage.ts";
import { thermalOnStage } from "./thermal/onStage.ts";

/** How the stage shows each kind of design. */
export const designKindScenes: ReadonlyMap<string, DesignKindOnStage> = new Map(
  Object.entries({
    pcb: pcbOnStage,
    structure: structureOnStage,
    program: programOnStage,
    robot: robotOnStage,
    thermal: thermalOnStage,
    optics: opticsOnStage,
    fluid: fluidOnStage,
    control: controlOnStage,
  } satisfies Record<DesignKind, DesignKindOnStage>),
);
