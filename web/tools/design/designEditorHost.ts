import { html, nothing, render } from "lit-html";
import type { DesignDocument } from "../../../core/src/designs/kinds.ts";
import type { DesignEditorTask } from "../../../core/src/lesson/designEditor.ts";
import { type LessonPack, packText } from "../../../core/src/lesson/pack.ts";
import { initialDesign, withDesign } from "../../../core/src/run/designRuns.ts";
import { RunSession } from "../../../core/src/run/session.ts";
import { labText, labTexts } from "../../i18n/labTexts.ts";
import { tableText } from "../../i18n/localeTables.ts";
import { byId, setHidden, setText } from "../../page/dom.ts";
import type { BuilderState } from "../../platform/index.ts";
import type { BoardTarget } from "../boards/boardTarget.ts";
import { AtRest } from "../editing/atRest.ts";
import { challengeCards, clearCards, renderExamples } from "../editing/challengeCards.ts";
import { designText } from "../editing/editableDesign.ts";
import { doEditKey } from "../editing/editKeys.ts";
import type {
  EditorAutomation,
  EditorContext,
  EditorFactory,
  EditorHost,
  LessonEditor,
  RunHandle,
} from "../editing/lessonEditor.ts";
import type { ReferenceView } from "../editing/referenceView.ts";
import { StatusLine } from "../editing/statusLine.ts";
import { editTools, renderTools, toolButton, toolGroup, viewTools } from "../editing/toolbar.ts";
import { RunDriver } from "../stage/runDriver.ts";
import { errorText } from "../texts/refusals.ts";
import { type CheckWords, DesignChallenges } from "./challenges.ts";
import { DesignAnalysis } from "./designAnalysis.ts";
import { engineErrorBox, resultCards } from "./designCards.ts";
import { DesignModel, editorOptions } from "./designModel.ts";
import { DesignReference, type DesignReferenceContext } from "./designReference.ts";
import { type DesignPanelModule, designKindScenes } from "./kinds.ts";
import {
  type DesignKindPanel,
  type DesignPanelHost,
  noReport,
  type ShownReport,
  type TextVars,
} from "./panel.ts";

/** The example that stands for the lesson's own start. */
const startOver = "__start";
const analysisDelay = 120; // ms after an edit
const sceneDelay = 150; // ms after an edit
/** What a long analysis takes of a frame, in ms; between its pieces the page draws. */
const slice = 8;

/** Makes the editor of a lesson whose learners change its design; nothing for a kind without one. */
export async function designEditor(pack: LessonPack): Promise<EditorFactory | undefined> {
  const panel = await findPanel(pack.lesson?.designEditor?.kind);
  return panel && (context => new DesignEditorHost(context, panel));
}

/** Makes the drawing of a lesson's own design, which the learner only looks at. */
export async function designReference(
  pack: LessonPack,
): Promise<((context: DesignReferenceContext) => ReferenceView) | undefined> {
  const panel = await findPanel(pack.design?.kind);
  return panel && (context => new DesignReference(context, panel));
}

async function findPanel(kind = ""): Promise<DesignPanelModule | undefined> {
  return designKindScenes.get(kind)?.panel?.();
}

/** The editor of a lesson's design, whatever its kind: the kind's panel knows the rest. */
export class DesignEditorHost implements LessonEditor, DesignPanelHost {
  readonly kind = "design";
  readonly guidedKey = "modeGuidedDesign";
  readonly resultsKey = "m_results";
  readonly model: DesignModel;
  readonly pack: LessonPack;
  readonly spec: DesignEditorTask;
  readonly hostApi: EditorHost;
  private chosenView: "2d" | "3d";
  /** The design has changed since it was drawn in 3D, where nobody saw it. */
  private sceneStale = false;

  private readonly registry: EditorContext["registry"];
  private readonly panel: DesignKindPanel;
  private readonly tasks: DesignChallenges;
  private readonly line: StatusLine;
  /** The latest headless run; of another design than the present one until the learner rests. */
  private analysis: DesignAnalysis | undefined;
  private pieces: ReturnType<typeof setTimeout> | undefined;
  /** The design whose outcome the learner has asked for, by a check or a run. */
  private checkedText: string | null = null;
  /** The design that is being run. */
  private runText: string | null = null;
  private runSession: RunSession | undefined;
  /** The moment of the run that is drawn. */
  private drawnMoment = "";
  /** The picks of the panel's edit model when the card was drawn last. */
  private shownPicks = 0;
  /** What the panel shows. */
  private reported: ShownReport = noReport;
  private finished: RunSession | undefined;
  private outcomes = 0;
  private analyses = 0;
  private mounted = false;
  private sceneLoads = 0;
  private sceneStands = false;
  /** The design whose report is part of the 3D scene. */
  private sceneReport: string | null = null;
  private redraw = 0;
  private readonly analyseSoon = new AtRest(() => this.analyse(), analysisDelay);
  private readonly sceneSoon = new AtRest(() => this.refreshScene(), sceneDelay);

  constructor({ pack, registry, host, saved }: EditorContext, { makePanel }: DesignPanelModule) {
    const spec = pack.lesson?.designEditor;
    if (!spec) throw new Error("the lesson has no design to edit");
    this.pack = pack;
    this.registry = registry;
    this.hostApi = host;
    this.spec = spec;
    this.chosenView = saved?.view ?? "2d";
    this.model = new DesignModel(
      editorOptions(pack),
      initialDesign(pack),
      saved?.design as DesignDocument | undefined,
    );
    this.tasks = new DesignChallenges(spec.challenges, saved?.challenges);
    this.panel = makePanel(this);
    this.line = new StatusLine((text, error) => host.status(text, error));
    this.model.onChange(designChanged => {
      if (this.model.refusal === null) this.line.settle("refusal");
      if (designChanged) this.changed();
      else this.adjusted();
    });
  }

  // What the page asks

  get lang(): string {
    return this.hostApi.lang();
  }

  get editor() {
    return this.panel.editor;
  }

  get challenges() {
    return this.tasks.solved;
  }

  get restoreRejected(): string | undefined {
    return this.model.restoreRejected ? this.words("invalidRestore") : undefined;
  }

  /** Whether the report that is shown is the outcome of exactly this design. */
  get hasResults(): boolean {
    return this.checkedText !== null && this.checkedText === designText(this.model.design);
  }

  get openReason(): string | null {
    if (!this.hasResults) return null;
    const error = this.analysisNow?.result?.error;
    if (error) return this.engineText(error.code, error.message);
    return this.tasks.openReason(this.checkWords);
  }

  state(): Omit<BuilderState, "mode"> {
    return {
      design: this.model.settled,
      challenges: { ...this.tasks.solved },
      view: this.view,
    };
  }

  designState() {
    const { state } = this.shownReport();
    return { design: this.model.design, report: state };
  }

  // Texts

  /** A general text of the design editors, in the kind's own words if it has them. */
  private words(name: string): string {
    const own = `${this.panel.textPrefix ?? "de_"}${name}`;
    const key = tableText(labTexts.source, own) === undefined ? `de_${name}` : own;
    return labText(this.lang, key);
  }

  say(key: string, vars?: TextVars, bad = false): void {
    this.line.say(labText(this.lang, key, vars), bad ? "refusal" : "note");
  }

  private get checkWords(): CheckWords {
    const { lang, panel } = this;
    return {
      lang,
      valueLabel: key => panel.valueLabel(key, lang),
      valueMeaning: (key, value) => panel.valueMeaning?.(key, value) ?? null,
      engineText: (code, message) => this.engineText(code, message),
    };
  }

  private engineText(code: string, message: string): string {
    const { lang } = this;
    return (
      this.panel.engineError?.(code, message, lang) ??
      labText(lang, "de_engine", { detail: errorText(lang, code) })
    );
  }

  // On the page

  mount(): void {
    this.mounted = true;
    const area = byId("editor");
    area.replaceChildren();
    this.panel.mount(area);
    this.showReport();
    this.draw();
    this.analyseSoon.soon();
  }

  unmount(): void {
    this.model.endDrag();
    this.mounted = false;
    this.analyseSoon.cancel();
    this.sceneSoon.cancel();
    clearTimeout(this.pieces);
    cancelAnimationFrame(this.redraw);
    this.redraw = 0;
    this.sceneLoads++;
    this.sceneStands = false;
    this.panel.unmount();
    const cards = ["editorBar", "bChallenges", "bExamples", "bSelected", "bResults"];
    clearCards(cards.map(byId), byId("bSelectedCard"));
    setHidden(byId("chartCard"), true);
  }

  translate(): void {
    if (!this.mounted) return;
    // parts and states have their names on the board
    this.panel.editor?.render();
    this.draw();
  }

  /** Draws the tools and cards anew with the next picture, once for all that changes before it. */
  private drawSoon(): void {
    if (!this.mounted || this.redraw !== 0) return;
    this.redraw = requestAnimationFrame(() => this.draw());
  }

  private draw(): void {
    cancelAnimationFrame(this.redraw);
    this.redraw = 0;
    if (!this.mounted) return;
    this.drawTools();
    const { lang, panel, tasks } = this;
    render(
      challengeCards({
        list: tasks.list,
        records: tasks.solved,
        lang,
        ofPack: key => packText(this.pack, key, lang),
        checks: {
          ids: ["dc_", "dcr_"],
          check: id => this.check(id),
          reason: id => (this.hasResults ? tasks.reason(id, this.checkWords) : null),
        },
      }),
      byId("bChallenges"),
    );
    renderExamples(byId("bExamples"), this.words("examples"), [
      { id: startOver, title: this.words("reset") },
    ]);
    this.drawCard();
    render(this.results(), byId("bResults"));
    const charted = panel.chart?.(byId("chart")) ?? false;
    setHidden(byId("chartCard"), !charted);
    if (charted) setText(byId("hChart"), this.words("chart"));
  }

  private drawCard(): void {
    const { picks } = this.panel.ed;
    const card = this.panel.selected();
    render(card ?? nothing, byId("bSelected"));
    // the page turns to a card that appears
    if (picks !== this.shownPicks) setHidden(byId("bSelectedCard"), true);
    this.shownPicks = picks;
    setHidden(byId("bSelectedCard"), card === null);
  }

  private drawTools(): void {
    const { panel, model, lang } = this;
    if (!panel.editor) return;
    const { ed } = panel;
    const tools = panel.tools();
    const display = tools.filter(tool => tool.display);
    renderTools(
      byId("editorBar"),
      panel.editor.root,
      html`${toolGroup("kind", tools.filter(tool => !tool.display).map(toolButton))}
        ${display.length > 0 ? toolGroup("display", display.map(toolButton)) : nothing}
        ${editTools({
          ...{ model, lang, undo: () => this.undo(), redo: () => this.redo() },
          remove: ed.removes
            ? { enabled: ed.canRemove, run: () => panel.removeSelected() }
            : undefined,
        })}
        ${viewTools(panel.editor, lang)}`,
    );
  }

  private results() {
    const error = this.analysisNow?.result?.error;
    if (error) return engineErrorBox(this.engineText(error.code, error.message));
    if (!this.panel.resultsAtOnce && !this.shownReport().state) return nothing;
    const stale = this.checkedText === null && this.outcomes > 0;
    const head = this.hasResults ? "checked" : stale ? "stale" : "preview";
    return resultCards(this.words(head), this.panel.results());
  }

  // Edits

  private undo(): void {
    this.model.clearRefusal();
    this.model.undo();
  }

  private redo(): void {
    this.model.clearRefusal();
    this.model.redo();
  }

  loadExample(id: string): void {
    if (id === startOver) this.model.reset();
  }

  keydown(event: KeyboardEvent): boolean {
    if (doEditKey(event, { undo: () => this.undo(), redo: () => this.redo() })) return true;
    if (event.ctrlKey || event.metaKey || event.altKey || !this.panel.keydown(event)) return false;
    event.preventDefault();
    return true;
  }

  /** Something about the editing has changed, or a drag has moved a part of the design. */
  private adjusted(): void {
    if (this.model.dragging) this.showReport();
    this.drawSoon();
  }

  private changed(): void {
    this.checkedText = null;
    if (this.runText !== null && this.runText !== designText(this.model.design)) {
      this.forgetRun();
      this.hostApi.edited();
    }
    clearTimeout(this.pieces);
    this.showReport();
    this.drawSoon();
    this.hostApi.saveSoon();
    if (!this.mounted) return;
    this.analyseSoon.soon();
    this.sceneChanged();
  }

  get view(): "2d" | "3d" {
    return this.chosenView;
  }

  /** Under the drawing the 3D view stays as it was; when it is seen, it has to be right. */
  set view(view: "2d" | "3d") {
    this.chosenView = view;
    if (view === "3d" && this.sceneStale) this.refreshScene();
  }

  private sceneChanged(): void {
    if (this.chosenView === "3d") this.sceneSoon.soon();
    else this.sceneStale = true;
  }

  // What the engine says

  /** The run of the present design, if it was begun. */
  private get analysisNow(): DesignAnalysis | undefined {
    return this.analysis?.design === this.model.design ? this.analysis : undefined;
  }

  private newAnalysis(): DesignAnalysis {
    clearTimeout(this.pieces);
    this.analyses++;
    this.analysis = new DesignAnalysis(this.pack, this.registry, this.model.design);
    return this.analysis;
  }

  /** Runs the design a little at a time, until it is done or another one. */
  private analyse(): void {
    const analysis = this.analysisNow ?? this.newAnalysis();
    const go = () => {
      if (!analysis.work(slice)) {
        this.pieces = setTimeout(go);
        return;
      }
      this.showReport();
      this.drawSoon();
    };
    go();
  }

  /** Judges the challenges by the present design; returns whether one was met for the first time. */
  private judge(): boolean {
    const analysis = this.analysisNow ?? this.newAnalysis();
    const result = analysis.finish();
    const met = this.tasks.judge(result);
    this.outcomes++;
    this.checkedText = designText(this.model.design);
    this.showReport();
    if (met.length > 0) {
      const titles = met.map(({ titleKey }) => packText(this.pack, titleKey, this.lang));
      this.say("lb_solved", { title: titles.join(", ") });
      this.hostApi.saveSoon();
    }
    this.drawSoon();
    return met.length > 0;
  }

  private check(id: string): void {
    this.model.endDrag();
    this.tasks.ask(id);
    // what the line said of an earlier check no longer holds
    if (!this.judge()) this.line.clear();
    this.hostApi.refresh?.();
  }

  private shownReport(): ShownReport {
    const checked = this.hasResults;
    const session = this.hostApi.session?.();
    if (session && session === this.runSession) {
      const run = session.designState();
      if (run) return { state: run.design, values: run.values, checked, running: true };
    }
    const result = this.analysisNow?.result;
    if (result?.error && checked) return { ...noReport, checked, error: result.error };
    if (!result?.state) return noReport;
    return { state: result.state, values: result.values, checked, running: false };
  }

  private showReport(): void {
    const report = this.shownReport();
    const { state, checked, running, error } = this.reported;
    const same = report.state === state && report.checked === checked && report.error === error;
    if (same && report.running === running) return;
    this.reported = report;
    this.panel.showReport(report);
    if (!this.panel.sceneUsesReport) return;
    const shown = report.checked ? this.checkedText : null;
    if (shown === this.sceneReport) return;
    this.sceneReport = shown;
    if (this.mounted) this.sceneChanged();
  }

  // Runs

  prepare(): RunHandle {
    this.model.endDrag();
    const design = structuredClone(this.model.design) as DesignDocument;
    const session = new RunSession(withDesign(this.pack, design), this.registry);
    session.annotations = { design };
    this.runText = designText(this.model.design);
    this.runSession = session;
    this.drawnMoment = "";
    this.line.say(this.words("running"));
    return { session, driver: new RunDriver(session) };
  }

  refused(code: string, message: string): void {
    this.forgetRun();
    this.outcomes++;
    (this.analysisNow ?? this.newAnalysis()).finish();
    this.checkedText = designText(this.model.design);
    this.showReport();
    this.line.say(this.engineText(code, message), "refusal");
    this.drawSoon();
  }

  private forgetRun(): void {
    this.runText = null;
    this.runSession = undefined;
  }

  clearRun(): void {
    this.forgetRun();
    this.showReport();
    this.drawSoon();
  }

  afterFrame(session: RunSession): void {
    if (session !== this.runSession) return;
    const { tick, state } = session;
    if (state === "stopped" && this.finished !== session) {
      this.finished = session;
      if (!this.judge()) this.line.say(this.words("done"));
    }
    const moment = `${tick}/${state}`;
    if (moment === this.drawnMoment) return;
    this.drawnMoment = moment;
    this.showReport();
    this.drawSoon();
  }

  // The 3D view

  private refreshScene(): void {
    this.refresh3d().catch((error: unknown) => {
      console.error("the design could not be drawn:", error);
    });
  }

  async refresh3d(): Promise<void> {
    this.sceneSoon.cancel();
    const view = this.hostApi.view();
    if (!view) return;
    this.sceneStale = false;
    const { panel, model } = this;
    const load = ++this.sceneLoads;
    const scene = panel.scene(model.design as DesignDocument, this.hostApi.low?.() ?? false);
    const running = this.runSession?.bodies() ?? [];
    const poses =
      running.length > 0 ? running : (panel.poses?.(model.design as DesignDocument) ?? []);
    await view.load({ scene, files: new Map() }, poses, [], { keepCamera: this.sceneStands });
    if (load === this.sceneLoads) this.sceneStands = true;
  }

  // Automation

  snapshot(): object {
    const { model, outcomes, analyses, analysisNow } = this;
    const { state, values } = this.shownReport();
    return {
      kind: model.kind,
      design: model.design,
      canUndo: model.canUndo,
      canRedo: model.canRedo,
      refusal: model.refusal,
      challenges: { ...this.tasks.solved },
      checked: this.hasResults,
      view: this.view,
      state,
      values,
      error: analysisNow?.result?.error ?? null,
      ...{ outcomes, analyses, loaded3d: this.sceneStands },
      ...this.panel.info(),
    };
  }

  readonly automation: EditorAutomation = {
    pointOf: (target: BoardTarget) => this.panel.editor?.pointOf(target) ?? null,
    load: design => this.model.load(design as DesignDocument),
    analyse: () => {
      const { error } = (this.analysisNow ?? this.newAnalysis()).finish();
      this.showReport();
      this.drawSoon();
      return error;
    },
  };
}
