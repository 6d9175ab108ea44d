import type { DesignDocument } from "../../../core/src/designs/kinds.ts";
import type { ProgramDesign } from "../../../core/src/engines/automation/document.ts";
import type { RobotDesign } from "../../../core/src/engines/robotics/document.ts";
import type { StructureReport } from "../../../core/src/engines/structures/analysis.ts";
import type { StructureDesign } from "../../../core/src/engines/structures/document.ts";
import type { ThermalDesign } from "../../../core/src/engines/thermal/document.ts";
import type { ThermalReport } from "../../../core/src/engines/thermal/readings.ts";
import { type LessonPack, packText } from "../../../core/src/lesson/pack.ts";
import { plainMessage, type VornError } from "../../../core/src/protocol/error.ts";
import type { DesignReport } from "../../../core/src/protocol/messages.ts";
import type { Rgb } from "../stage/materials.ts";
import type { StageScene } from "../stage/stageScene.ts";
import { controlColours, controlScene } from "./control/scene.ts";
import { fluidScene } from "./fluid/scene.ts";
import { pressureScaleFormat } from "./fluid/texts.ts";
import { opticsScene } from "./optics/scene.ts";
import { pcbScene } from "./pcb/scene.ts";
import { type ProgramRun, plainProgram, robotProgram } from "./program/run.ts";
import { programPanelScene } from "./program/scene.ts";
import { programEngineError, programWords } from "./program/texts.ts";
import { robotScene } from "./robot/scene.ts";
import { type ScaleFormat, temperatureScaleFormat } from "./scaleLegend.ts";
import { trussScene } from "./structure/scene.ts";
import { structureEngineError } from "./structure/texts.ts";
import { type RunChart, temperatureChart } from "./thermal/chart.ts";
import { thermalBodyColours, thermalScene } from "./thermal/scene.ts";
import { thermalEngineError, thermalObjectNamer } from "./thermal/texts.ts";

/** How the stage shows the lesson's own design of one kind. */
export interface DesignKindScenes {
  /** Draws the design, with the state of its run where `shows` asks for one. */
  scene(design: DesignDocument, low: boolean, state?: DesignReport | null): StageScene;
  /** Whether the picture has the run's state: always, or only what has come of it in the end. */
  shows?: "state" | "outcome";
  /** The colours by visual that the state of a run gives to the picture. */
  colours?(design: DesignDocument, state: DesignReport): Readonly<Record<string, Rgb>>;
  /** What the colours of a run stand for; its state then has a `scale`. */
  scale?: ScaleFormat;
  /** How a run went over time. */
  chart?: RunChart;
  /** The kind's editor fills the chart card and the scale itself. */
  editorCharts?: true;
  /** The program that the design runs. */
  program?(design: DesignDocument, state: DesignReport | null): ProgramRun;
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
  ["program", { scene: programPanelScene, program: plainProgram }],
  ["robot", { scene: robotScene, program: robotProgram }],
  [
    "thermal",
    {
      scene: thermalScene,
      shows: "state",
      colours: (design: ThermalDesign, { temperatures, scale }: ThermalReport) =>
        thermalBodyColours(design, temperatures, scale),
      scale: temperatureScaleFormat,
      chart: temperatureChart,
      editorCharts: true,
    },
  ],
  ["optics", { scene: opticsScene, shows: "state" }],
  ["fluid", { scene: fluidScene, shows: "state", scale: pressureScaleFormat }],
  ["control", { scene: controlScene, shows: "state", colours: controlColours, editorCharts: true }],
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
