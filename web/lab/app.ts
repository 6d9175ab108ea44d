import type { LessonPack, PackProblem } from "../../core/src/lesson/pack.ts";
import type { LessonCatalogEntry } from "../../core/src/packs/catalog.ts";
import type { PackCheckReport } from "../../core/src/packs/check.ts";
import type { VornError } from "../../core/src/protocol/error.ts";
import type { EngineRegistry } from "../../core/src/protocol/registry.ts";
import type { RunSession } from "../../core/src/run/session.ts";
import type { LessonTranslation } from "../i18n/lessonTranslation.ts";
import {
  IndexedDbProjectStore,
  type NativeProjectBridge,
  type ProjectRecord,
  type ProjectStore,
  SaveTracker,
  TranslationLibrary,
} from "../platform/index.ts";
import { TemperatureTrace } from "../tools/design/thermal/chart.ts";
import type { EditorHost, LessonEditor, LessonMode } from "../tools/editing/lessonEditor.ts";
import type { ViewMode } from "../tools/stage/cameras.ts";
import type { RunDriver } from "../tools/stage/runDriver.ts";
import type { View3D } from "../tools/stage/view3d.ts";
import type { MeasurementRow, ParameterControl, SceneTool } from "../tools/texts/lessonTexts.ts";
import type { ToastKind } from "../tools/widgets/toast.ts";
import * as address from "./address.ts";
import * as adoption from "./adoption.ts";
import * as benchmark from "./benchmark.ts";
import * as catalog from "./catalog.ts";
import type { ClassroomBar } from "./classroom.ts";
import * as controls from "./controls.ts";
import * as diagnostics from "./diagnostics.ts";
import * as drags from "./drags.ts";
import { FrameStats, SlowFrameGovernor } from "./frameStats.ts";
import * as graphics from "./graphics.ts";
import type { HomeScreen } from "./home.ts";
import { testHook } from "./hook.ts";
import * as layout from "./layout.ts";
import type { LibraryScreen } from "./library.ts";
import * as loop from "./loop.ts";
import * as modes from "./modes.ts";
import * as offline from "./offline.ts";
import * as opening from "./opening.ts";
import * as explanations from "./panel/explanations.ts";
import * as flow from "./panel/flow.ts";
import * as logicCard from "./panel/logicCard.ts";
import * as parameters from "./panel/parameters.ts";
import * as programCard from "./panel/programCard.ts";
import * as readouts from "./panel/readouts.ts";
import { refreshUi } from "./panel/refresh.ts";
import { renderReport } from "./panel/report.ts";
import { renderSceneText } from "./panel/sceneText.ts";
import type { LessonSheet } from "./panel/sheet.ts";
import { showThermal } from "./panel/thermalCard.ts";
import * as preview from "./preview.ts";
import * as project from "./project.ts";
import type { ReferenceView } from "./reference/contract.ts";
import { exportResults } from "./resultsTable.ts";
import * as running from "./running.ts";
import { start } from "./start.ts";
import * as status from "./status.ts";
import * as teacher from "./teacher.ts";
import * as translate from "./translate.ts";
import * as translations from "./translations.ts";

export type HistoryManner = "push" | "replace" | "none";
export type GraphicsSetting = "auto" | "low" | "normal";

/**
 * The Lab page: everything it knows, and every operation that one part of the page asks of another.
 * The operations are written in the modules beside this file, by concern; here is the map of them.
 */
export class LabApp {
  /** The engines; there once the first pack is checked. */
  registry!: EngineRegistry;
  store: ProjectStore;
  storeName = "IndexedDB";
  /** The caller brought its own store, which then stays in use. */
  readonly customStore: boolean;

  // where the page runs, fixed by its start
  native = false;
  preview = false;
  bench: string | undefined;
  view: View3D | undefined;
  /** Settles when it is known whether there is a 3D view. */
  viewOpened = Promise.resolve();

  // the open lesson
  pack: LessonPack | undefined;
  /** The pack with the learner's start positions: the one that runs. */
  editedPack: LessonPack | undefined;
  bytes: Uint8Array | undefined;
  ownLocales: string[] = [];
  translations: LessonTranslation[] = [];
  tools: SceneTool[] = [];
  movable: { id: string; parent: string; min: number; max: number } | undefined;
  mode: LessonMode = "guided";
  editor: LessonEditor | undefined;
  refView: ReferenceView | undefined;
  /** Whether the reference view covers the stage in guided mode. */
  refShown = true;
  /** A drawing covers the stage. */
  editorShown = false;

  // its run
  session: RunSession | undefined;
  driver: RunDriver | undefined;
  /** The guided run, kept while the learner builds. */
  guided: { session: RunSession; driver: RunDriver } | undefined;
  params: Record<string, number> = {};
  /** Start positions that the learner moved, by body. */
  edits: Record<string, number> = {};
  /** The worked example whose values are set. */
  fromCase: string | undefined;
  selected: string | undefined;
  speed = 1;
  speedFromLesson = false;
  /** Real seconds that the next frame plays for a classroom step. */
  burst = 0;
  drag: drags.Drag | undefined;
  editorPointers = new Set<number>();

  // the page
  lang = "en";
  viewMode: ViewMode = "persp";
  catalog: LessonCatalogEntry[] = [];
  libUi!: LibraryScreen;
  homeUi!: HomeScreen;
  sheet!: LessonSheet;
  classroom!: ClassroomBar;
  controls: ParameterControl[] = [];
  measured: MeasurementRow[] = [];
  keptFiles: Set<string> | undefined;

  // importing and saving
  busy = false;
  /** Counts what was opened, so that a lesson still on its way doesn't replace a later one. */
  openTurn = 0;
  report: PackCheckReport | undefined;
  lastError: PackProblem | undefined;
  library = new TranslationLibrary();
  saves = new SaveTracker();
  saveTimer: ReturnType<typeof setTimeout> | undefined;
  /** Tells the Lab's other pages in this browser that the stored project has changed. */
  otherPages: BroadcastChannel | undefined;
  /** The saved project's lesson, checked once for each save. */
  savedLesson: { savedAt: string; pack: LessonPack | null } | undefined;
  migration: { status: string; detail?: string } | undefined;
  /** The page is being downloaded, or a new version looked for. */
  offlineBusy = false;
  /** What was done last with the files kept on the device, and the line that tells it. */
  offlineSaid: { at: string; key: string } | undefined;

  // graphics and frames
  low = false;
  gfxSetting: GraphicsSetting = "auto";
  gfxReason = "";
  gfxWhy: { why: string; value?: string | number } = { why: "capable" };
  governor = new SlowFrameGovernor();
  perf = new FrameStats();
  minFrameMs = 0;
  lastFrame = 0;
  lastRender = 0;
  fps = 0;
  frameMs = 0;

  // counters for diagnostics and automation
  tickCount = 0;
  importsOk = 0;
  importsRejected = 0;
  runRefusals = 0;
  autosaves = 0;
  lastImportMs = 0;
  readyMs = 0;

  /** What each part of the panel shows, as a text; a part that would show the same again is left alone. */
  readonly shown = new Map<string, string>();
  thermalTrace = new TemperatureTrace();

  constructor(store?: ProjectStore) {
    this.store = store ?? new IndexedDbProjectStore();
    this.customStore = store !== undefined;
  }

  /** The learner is building, in a lesson that has an editor. */
  get building(): boolean {
    return this.mode === "build" && this.editor !== undefined;
  }

  start = () => start(this);
  testHook = () => testHook(this);

  // status line
  setStatus = (text: string, error?: boolean) => status.setStatus(text, error);
  setStatusFile = (label: string, fileName: string) => status.setStatusFile(label, fileName);
  say = (text: string, kind?: ToastKind, details?: boolean) =>
    status.say(this, text, kind, details);
  tell = (text: string, kind?: ToastKind) => status.tell(this, text, kind);
  fail = (error: PackProblem, text?: string) => status.fail(this, error, text);

  // layout and graphics
  resize = () => layout.resize(this);
  fitHeader = () => layout.fitHeader();
  decideGraphics = (gpu?: string) => graphics.decideGraphics(this, gpu);
  setGraphics = (setting: GraphicsSetting) => graphics.setGraphics(this, setting);
  applyGraphics = (low: boolean) => graphics.applyGraphics(this, low);
  /** Draws a guided design lesson's scene again; other scenes don't depend on the graphics. */
  redrawDesign = () => modes.redrawDesign(this);
  refreshGfxNote = () => graphics.refreshGfxNote(this);

  // controls, language
  wire = () => controls.wire(this);
  openFiles = (section?: string) => controls.openFiles(this, section);
  setViewMode = (mode: ViewMode) => controls.setViewMode(this, mode);
  onVisibility = () => controls.onVisibility(this);
  ensureLanguage = (tag: string) => translate.ensureLanguage(tag);
  translate = () => translate.translate(this);
  chooseLanguage = (choice: string) => translate.chooseLanguage(this, choice);

  // the library, addresses and framing pages
  loadCatalog = () => catalog.loadCatalog(this);
  fillSamples = () => catalog.fillSamples(this);
  entryNow = () => catalog.entryNow(this);
  route = (to: address.LabAddress, manner: "replace" | "none") => address.route(this, to, manner);
  address = (manner: "push" | "replace") => address.writeAddress(this, manner);
  studentLinkNow = () => address.studentLinkNow(this);
  showLibrary = (focusSearch: boolean) => address.showLibrary(this, focusSearch);
  hideLibrary = () => address.hideLibrary(this);
  libraryShown = (on: boolean) => address.libraryShown(this, on);
  onPreviewMessage = (event: MessageEvent) => preview.onPreviewMessage(this, event);

  // opening a lesson
  openSample = (file: string, options?: opening.OpenOptions) =>
    opening.openSample(this, file, options);
  importFile = (file: File, done: () => void) => opening.importFile(this, file, done);
  importBytes = (bytes: Uint8Array, name?: string, options?: opening.ImportOptions) =>
    opening.importBytes(this, bytes, name, options);
  checkPack = (bytes: Uint8Array) => opening.checkPack(this, bytes);
  importTranslation = (bytes: Uint8Array, name: string) =>
    translations.importTranslation(this, bytes, name);
  removeLessonTranslation = (tag: string) => translations.removeLessonTranslation(this, tag);
  loadTranslations = (pack: LessonPack, record?: ProjectRecord) =>
    translations.loadTranslations(this, pack, record);
  translationState = (translation: LessonTranslation) =>
    translations.translationState(this, translation);
  adopt = (pack: LessonPack, options: adoption.AdoptOptions) => adoption.adopt(this, pack, options);

  // modes and what the stage shows
  editorHost = (): EditorHost => modes.editorHost(this);
  setMode = (mode: LessonMode) => modes.setMode(this, mode);
  showEditor = (show: boolean) => modes.showEditor(this, show);
  drawnPack = () => modes.drawnPack(this);
  syncReference = () => modes.syncReference(this);

  // running
  buildSession = (values?: Record<string, number>) => running.buildSession(this, values);
  onStart = () => running.onStart(this);
  onPause = () => running.onPause(this);
  onReset = () => running.onReset(this);
  onStep = () => running.onStep(this);
  setParam = (id: string, value: number, quiet?: boolean) =>
    running.setParam(this, id, value, quiet);
  setEdit = (body: string, value: number) => running.setEdit(this, body, value);
  /** The run state as the learner sees it. */
  runState = () => running.runState(this);
  timed = () => running.timed(this);
  refusalText = (error: VornError) => running.refusalText(this, error);
  loop = (now: number) => loop.loop(this, now);
  selectBody = (id: string | undefined) => drags.selectBody(this, id);

  // the learner's saved work
  markChanged = () => project.markChanged(this);
  autosaveSoon = () => project.autosaveSoon(this);
  /** Saves at once what an automatic save is still waiting for. */
  flushSave = () => project.flushSave(this);
  saveProject = (automatic?: boolean) => project.saveProject(this, automatic);
  loadProject = () => project.loadProject(this);
  savedWork = () => project.savedWork(this);
  exportProject = () => project.exportProject(this);
  importProjectFile = (bytes: Uint8Array, name: string) =>
    project.importProjectFile(this, bytes, name);
  exportResults = () => exportResults(this);
  useNativeStore = (bridge: NativeProjectBridge) => project.useNativeStore(this, bridge);
  renderSaveState = () => project.renderSaveState(this);

  // the lesson panel
  refreshUi = () => refreshUi(this);
  flowNow = () => flow.flowNow(this);
  renderFlow = () => flow.renderFlow(this);
  renderSceneText = () => renderSceneText(this);
  renderReport = () => renderReport(this);
  buildParamUi = () => parameters.buildParamUi(this);
  syncParamInputs = () => parameters.syncParamInputs(this);
  applyExample = (id: string) => parameters.applyExample(this, id);
  buildReadoutRows = () => readouts.buildReadoutRows(this);
  updateReadouts = () => readouts.updateReadouts(this);
  renderExplanations = () => explanations.renderExplanations(this);
  logicInput = (id: string, value: 0 | 1) => logicCard.logicInput(this, id, value);
  showLogic = () => logicCard.showLogic(this);
  programSource = () => programCard.programSource(this);
  showProgram = () => programCard.showProgram(this);
  showThermal = () => showThermal(this);
  renderTeacher = () => teacher.renderTeacher(this);

  // measuring the page itself
  renderOffline = () => offline.renderOffline(this);
  translateOffline = () => offline.translateOffline(this);
  updateDiag = () => diagnostics.updateDiag(this);
  runBench = (query: URLSearchParams) => benchmark.runBench(this, query);
}
