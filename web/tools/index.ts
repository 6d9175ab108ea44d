// Everything that the pages take from this folder. What isn't named here is the tools' own.

export {
  IndexedDbProjectStore,
  openDatabase,
  TranslationLibrary,
  validateProject,
} from "../platform/index.ts";
export type { BoardEvent, BoardTarget, KeyboardStop } from "./boards/boardTarget.ts";
export { type BoardOptions, BoardView, type DragKind, type Release } from "./boards/boardView.ts";
export {
  type LogicBoardHooks,
  type LogicBoardPlace,
  LogicBoardView,
  type SignalReader,
} from "./builders/logic/logicBoardView.ts";
export { LogicEditModel } from "./builders/logic/logicEditModel.ts";
export { type ChartSeries, type ChartSpec, lineChart } from "./charts/lineChart.ts";
export { controlColours, controlScene } from "./design/control/scene.ts";
export { fluidScene } from "./design/fluid/scene.ts";
export { pressureScaleFormat } from "./design/fluid/texts.ts";
export { opticsScene } from "./design/optics/scene.ts";
export { pcbScene } from "./design/pcb/scene.ts";
export { programPanelScene } from "./design/program/scene.ts";
export { programEngineError, programStateName, programWords } from "./design/program/texts.ts";
export { robotScene, robotStartPoses } from "./design/robot/scene.ts";
export { renderScaleLegend } from "./design/scaleLegend.ts";
export { trussScene } from "./design/structure/scene.ts";
export { structureEngineError } from "./design/structure/texts.ts";
export {
  experimentStopTime,
  TemperatureTrace,
  thermalChart,
  thermalChartBodies,
} from "./design/thermal/chart.ts";
export { thermalBodyColours, thermalScene } from "./design/thermal/scene.ts";
export { thermalEngineError, thermalObjectNamer } from "./design/thermal/texts.ts";
export type { ViewMode } from "./stage/cameras.ts";
export type { FlowSegment } from "./stage/flows.ts";
export type { ViewOverlay } from "./stage/overlay.ts";
export { RunDriver } from "./stage/runDriver.ts";
export type { StagePack, StageScene } from "./stage/stageScene.ts";
// Only the type: the 3D renderer is half of all code, so a page fetches that module when it needs it.
export type { View3D } from "./stage/view3d.ts";
export { setBoardNames, setKeyboardTexts } from "./texts/boardTexts.ts";
export {
  type ExampleCase,
  expectedCases,
  type LessonOutline,
  lessonSummary,
  type MeasurementRow,
  measurementRows,
  type ParameterControl,
  parameterControls,
  type SceneTool,
  sceneTools,
  snapToControl,
} from "./texts/lessonTexts.ts";
export { errorText } from "./texts/refusals.ts";
export {
  type FillWord,
  fillWords,
  type MeasurementKind,
  measurementKind,
  type SpecialValueWords,
  specialValueText,
  stripMinusOneSuffix,
  stripYesNoSuffix,
} from "./texts/specialValues.ts";
export { type Box, chooseLabelBox, svgEl } from "./texts/svg.ts";
export { watchTextLanguage } from "./texts/textLanguage.ts";
export { unitSymbol } from "./texts/units.ts";
export {
  type ButtonOptions,
  decorateToolButtons,
  makeButton,
  setButtonLabel,
  withIcon,
} from "./widgets/buttons.ts";
export { type IconName, makeIcon } from "./widgets/icons.ts";
export { bindMenuButton, type MenuHandle } from "./widgets/menu.ts";
export { type StyleValues, styles } from "./widgets/styles.ts";
export { subjectArt } from "./widgets/subjectArt.ts";
export { bindTabList, type TabListHandle } from "./widgets/tabs.ts";
export { showToast, type ToastKind, type ToastOptions } from "./widgets/toast.ts";
