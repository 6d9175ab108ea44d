import type { DesignDocument } from "../../../core/src/designs/kinds.ts";
import type { ProgramDesign } from "../../../core/src/engines/automation/document.ts";
import type { RobotDesign } from "../../../core/src/engines/robotics/document.ts";
import type { StructureReport } from "../../../core/src/engines/structures/analysis.ts";
import type { StructureDesign } from "../../../core/src/engines/structures/document.ts";
import type { ThermalDesign } from "../../../core/src/engines/thermal/document.ts";
import { type LessonPack, packText } from "../../../core/src/lesson/pack.ts";
import { plainMessage, type VornError } from "../../../core/src/protocol/error.ts";
import type { DesignReport } from "../../../core/src/protocol/messages.ts";
import type { StageScene } from "../stage/stageScene.ts";
import { controlScene } from "./control/scene.ts";
import { fluidScene } from "./fluid/scene.ts";
import { opticsScene } from "./optics/scene.ts";
import { pcbScene } from "./pcb/scene.ts";
import { programPanelScene } from "./program/scene.ts";
import { programEngineError, programWords } from "./program/texts.ts";
import { robotScene } from "./robot/scene.ts";
import { trussScene } from "./structure/scene.ts";
import { structureEngineError } from "./structure/texts.ts";
import { thermalScene } from "./thermal/scene.ts";
import { thermalEngineError, thermalObjectNamer } from "./thermal/texts.ts";

/** How the stage shows the lesson's own design of one kind. */
export interface DesignKindScenes {
  /** Draws the design, with the state of its run where `shows` asks for one. */
  scene(design: DesignDocument, low: boolean, state?: DesignReport | null): StageScene;
  /** Whether the picture has the run's state: always, or only what has come of it in the end. */
  shows?: "state" | "outcome";
}

export const designKindScenes: ReadonlyMap<string, DesignKindScenes> = new Map<
  string,
  DesignKindScenes
>([
  ["pcb", { scene: pcbScene }],
  [
    "structure",
    {
      scene: (design: StructureDesign, low: boolean, state?: StructureReport | null) =>
        trussScene(design, low, state ? { state } : null),
      shows: "outcome",
    },
  ],
  ["program", { scene: programPanelScene }],
  ["robot", { scene: robotScene }],
  ["thermal", { scene: thermalScene, shows: "state" }],
  ["optics", { scene: opticsScene, shows: "state" }],
  ["fluid", { scene: fluidScene, shows: "state" }],
  ["control", { scene: controlScene, shows: "state" }],
]);

/** What an engine's refusal means for the lesson's own design, if its kind has words for it. */
export function designRefusal(pack: LessonPack, error: VornError, lang: string): string | null {
  const { design } = pack;
  const { code } = error;
  const message = plainMessage(error);
  // the kind says which engine's document it is
  switch (design?.kind) {
    case "structure": {
      const { nodes } = design as StructureDesign;
      const nodeName = (id: string) => {
        const nameKey = nodes.find(node => node.id === id)?.nameKey;
        return nameKey === undefined ? id.toUpperCase() : packText(pack, nameKey, lang);
      };
      return structureEngineError(code, message, lang, nodeName);
    }
    case "thermal": {
      const name = thermalObjectNamer(
        pack,
        () => design as ThermalDesign,
        () => lang,
      );
      return thermalEngineError(code, message, lang, id => name("body", id));
    }
    case "program": {
      const { name } = programWords(pack, design as ProgramDesign, lang);
      return programEngineError(code, message, lang, name);
    }
    case "robot": {
      const { name } = programWords(pack, (design as RobotDesign).program, lang);
      return programEngineError(code, message.replace(/^program: /, ""), lang, name);
    }
    default:
      return null;
  }
}
