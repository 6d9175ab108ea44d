import type { DesignDocument } from "../../../core/src/designs/kinds.ts";
import type { ControlDesign } from "../../../core/src/engines/control-systems/document.ts";
import type { ControlReport } from "../../../core/src/engines/control-systems/loop.ts";
import type { StructureReport } from "../../../core/src/engines/structures/analysis.ts";
import type { StructureDesign } from "../../../core/src/engines/structures/document.ts";
import type { ThermalDesign } from "../../../core/src/engines/thermal/document.ts";
import type { ThermalReport } from "../../../core/src/engines/thermal/readings.ts";
import type { LessonPack } from "../../../core/src/lesson/pack.ts";
import type { DesignReport } from "../../../core/src/protocol/messages.ts";
import type { Rgb } from "../stage/materials.ts";
import type { StageScene } from "../stage/stageScene.ts";
import { controlColours, controlScene } from "./control/scene.ts";
import { controlEngineError } from "./control/texts.ts";
import { fluidScene } from "./fluid/scene.ts";
import { fluidEngineError, pressureScaleFormat } from "./fluid/texts.ts";
import { opticsScene } from "./optics/scene.ts";
import type { DesignKindPanel, DesignPanelHost } from "./panel.ts";
import { pcbScene } from "./pcb/scene.ts";
import { type ProgramRun, plainProgram, robotProgram } from "./program/run.ts";
import { programPanelScene } from "./program/scene.ts";
import { programRefusal, robotRefusal } from "./program/texts.ts";
import { robotScene } from "./robot/scene.ts";
import { type ScaleFormat, temperatureScaleFormat } from "./scaleLegend.ts";
import { trussScene } from "./structure/scene.ts";
import { structureRefusal } from "./structure/texts.ts";
import { type RunChart, temperatureChart } from "./thermal/chart.ts";
import { thermalBodyColours, thermalScene } from "./thermal/scene.ts";
import { thermalRefusal } from "./thermal/texts.ts";

/** A kind's `panel.ts`. */
export interface DesignPanelModule {
  makePanel(ui: DesignPanelHost): DesignKindPanel;
}

/** How the stage shows the lesson's own design of one kind. */
export interface DesignKindScenes {
  /** Fetches what the kind's editor is made of; without it, lessons of the kind are only guided. */
  panel?(): Promise<DesignPanelModule>;
  /** Draws the design, with the state of its run where `shows` asks for one. */
  scene(design: DesignDocument, low: boolean, state?: DesignReport | null): StageScene;
  /** Whether the picture has the run's state: always, or only what has come of it in the end. */
  shows?: "state" | "outcome";
  /** What an engine's refusal means in the learner's words; null when the kind has none for it. */
  refusal?(
    pack: LessonPack,
    design: DesignDocument,
    code: string,
    message: string,
    lang: string,
  ): string | null;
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
  ["pcb", { scene: pcbScene, panel: () => import("./pcb/panel.ts") }],
  [
    "structure",
    {
      scene: (design: StructureDesign, low: boolean, state?: StructureReport | null) =>
        trussScene(design, low, state ? { state } : null),
      shows: "outcome",
      refusal: structureRefusal,
      panel: () => import("./structure/panel.ts"),
    },
  ],
  [
    "program",
    {
      scene: programPanelScene,
      program: plainProgram,
      refusal: programRefusal,
      panel: () => import("./program/panel.ts"),
    },
  ],
  [
    "robot",
    {
      scene: robotScene,
      program: robotProgram,
      refusal: robotRefusal,
      panel: () => import("./robot/panel.ts"),
    },
  ],
  [
    "thermal",
    {
      scene: thermalScene,
      shows: "state",
      refusal: thermalRefusal,
      colours: (design: ThermalDesign, { temperatures, scale }: ThermalReport) =>
        thermalBodyColours(design, temperatures, scale),
      scale: temperatureScaleFormat,
      chart: temperatureChart,
      editorCharts: true,
      panel: () => import("./thermal/panel.ts"),
    },
  ],
  ["optics", { scene: opticsScene, shows: "state", panel: () => import("./optics/panel.ts") }],
  [
    "fluid",
    {
      scene: fluidScene,
      shows: "state",
      scale: pressureScaleFormat,
      refusal: (_pack, _design, code, message, lang) => fluidEngineError(code, message, lang),
      panel: () => import("./fluid/panel.ts"),
    },
  ],
  [
    "control",
    {
      scene: controlScene,
      shows: "state",
      colours: (design: ControlDesign, state: ControlReport) => controlColours(design, state),
      editorCharts: true,
      refusal: (
        _pack: LessonPack,
        _design: ControlDesign,
        code: string,
        message: string,
        lang: string,
      ) => controlEngineError(code, message, lang),
      panel: () => import("./control/panel.ts"),
    },
  ],
]);
