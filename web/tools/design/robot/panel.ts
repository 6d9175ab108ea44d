import type { TemplateResult } from "lit-html";
import type { RobotDesign } from "../../../../core/src/engines/robotics/document.ts";
import type { RobotEditorOptions } from "../../../../core/src/engines/robotics/editing.ts";
import type { RobotReport } from "../../../../core/src/engines/robotics/simulation.ts";
import type { BodyState } from "../../../../core/src/protocol/messages.ts";
import type { Refusal } from "../../../../core/src/protocol/refusal.ts";
import { labText } from "../../../i18n/labTexts.ts";
import type { Tool } from "../../editing/toolbar.ts";
import type { DesignScene } from "../../stage/scenes.ts";
import type { IconDrawing } from "../../widgets/icons.ts";
import {
  type DesignKindPanel,
  type DesignPanelHost,
  noReport,
  type PanelResults,
  type ShownReport,
} from "../panel.ts";
import { ProgramPanel } from "../program/programPanel.ts";
import type { FieldHooks } from "./fieldBoard.ts";
import { PartsPanel } from "./partsPanel.ts";
import { RobotProgramModel } from "./robotProgramModel.ts";

export type RobotMode = "robot" | "program";

const icons: Readonly<Record<RobotMode, IconDrawing>> = {
  robot: { d: "M7 8h10v8H7ZM8 5.5h3M13 5.5h3M8 18.5h3M13 18.5h3M13.5 10l2 2l-2 2" },
  program: { d: "M4 4h7v5H4ZM13 15h7v5h-7ZM7.5 9v8.5H13M11 15.5l2 2l-2 2" },
};

export const makePanel = (ui: DesignPanelHost<RobotDesign, RobotEditorOptions>) =>
  new RobotPanel(ui);

/** Editing robots: the learner turns from the robot on its field to its program and back. */
export class RobotPanel implements DesignKindPanel {
  readonly textPrefix = "rb_";
  readonly parts: PartsPanel;
  readonly program: ProgramPanel;
  mode: RobotMode = "robot";
  private place: { element: HTMLElement; idPrefix: string } | undefined;
  private readonly ui: DesignPanelHost<RobotDesign, RobotEditorOptions>;

  constructor(ui: DesignPanelHost<RobotDesign, RobotEditorOptions>) {
    this.ui = ui;
    this.parts = new PartsPanel(ui);
    this.program = new ProgramPanel({
      model: new RobotProgramModel(ui.model),
      get pack() {
        return ui.pack;
      },
      get lang() {
        return ui.lang;
      },
      get answersHidden() {
        return ui.answersHidden ?? false;
      },
      say: (key, vars, bad) => ui.say(key, vars, bad),
      translate: () => ui.translate(),
    });
  }

  private get current(): PartsPanel | ProgramPanel {
    return this.mode === "robot" ? this.parts : this.program;
  }

  get ed() {
    return this.current.ed;
  }

  get editor() {
    return this.current.editor;
  }

  /** The Studio's tools for the field. To be set before `mount`. */
  set authorHooks(hooks: FieldHooks | null) {
    this.parts.authorHooks = hooks;
  }

  mount(element: HTMLElement, idPrefix = ""): void {
    this.place = { element, idPrefix };
    this.current.mount(element, idPrefix);
  }

  unmount(): void {
    this.current.unmount();
    this.place = undefined;
  }

  setMode(mode: RobotMode): void {
    if (mode === this.mode) return;
    const { place } = this;
    this.ui.model.endDrag();
    this.unmount();
    this.mode = mode;
    if (place) this.mount(place.element, place.idPrefix);
    this.ui.translate();
  }

  tools(): Tool[] {
    const turn = (mode: RobotMode, run: () => void): Tool => ({
      id: (this.place?.idPrefix ?? "") + (mode === "robot" ? "rRobot" : "rProgram"),
      icon: icons[mode],
      label: labText(this.ui.lang, `rb_${mode}Mode`),
      pressed: this.mode === mode,
      run,
    });
    return [
      turn("robot", () => {
        this.setMode("robot");
        // opens the card of the robot's parts
        this.parts.ed.select({ kind: "robot", id: "robot" });
      }),
      turn("program", () => this.setMode("program")),
      ...this.current.tools(),
    ];
  }

  removeSelected(): void {
    this.current.removeSelected();
  }

  selected(): TemplateResult | null {
    return this.current.selected();
  }

  showReport(report: ShownReport): void {
    this.parts.showReport(report);
    const state = report.state as RobotReport | null;
    this.program.showReport(state ? { ...report, state: state.program } : { ...noReport });
  }

  results(): PanelResults {
    const { lines, issues } = this.parts.results();
    return {
      lines: [...lines, this.program.runLine()],
      issues: [...issues, ...this.program.firings()],
    };
  }

  valueLabel(key: string, lang: string): string {
    return this.parts.valueLabel(key, lang, own => this.program.valueLabel(own, lang));
  }

  valueMeaning(key: string, value: number): string | null {
    return this.program.valueMeaning(key, value);
  }

  engineError(refusal: Refusal): string | null {
    return this.program.engineError(refusal);
  }

  refusalText(refusal: Refusal): string {
    return this.parts.ownReason(refusal) ?? this.program.refusalText(refusal);
  }

  scene(design: RobotDesign, low: boolean): DesignScene {
    return this.parts.scene(design, low);
  }

  poses(design: RobotDesign): BodyState[] {
    return this.parts.poses(design);
  }

  keydown(event: KeyboardEvent): boolean {
    return this.current.keydown(event);
  }

  info(): object {
    return { ...this.current.info(), editMode: this.mode };
  }
}
