import type { TemplateResult } from "lit-html";
import type { DesignDocument } from "../../../core/src/designs/kinds.ts";
import type { BodyPose } from "../../../core/src/run/session.ts";
import { labText } from "../../i18n/labTexts.ts";
import type { BoardTarget } from "../boards/boardTarget.ts";
import type { DesignEdits, EditorOptions } from "./designModel.ts";
import type { BoardVoice, KindBoard } from "./kindBoard.ts";
import type { KindEditModel } from "./kindEditModel.ts";
import {
  type DesignKindPanel,
  type DesignPanelHost,
  noReport,
  type PanelResults,
  type ShownReport,
  type TextVars,
} from "./panel.ts";
import type { DesignScene } from "./scenes.ts";
import type { Tool } from "./toolbar.ts";
import { type RefusalWords, wordRefusal } from "./words.ts";

/** The part of its editor that a kind's panel uses; one that edits a part of a design has no more. */
export type KindPanelHost<Design extends DesignDocument, Options extends EditorOptions> = Omit<
  DesignPanelHost<Design, Options>,
  "model"
> & { readonly model: DesignEdits<Design, Options> };

/**
 * What the panels of all kinds do alike. A kind adds its board, its tools, its card and its words;
 * `Report` is what its engine says of a design.
 */
export abstract class KindPanel<
  Design extends DesignDocument,
  Options extends EditorOptions,
  Ed extends KindEditModel<Design, Options>,
  Board extends KindBoard<Ed, Report>,
  Report,
> implements DesignKindPanel, BoardVoice
{
  readonly ui: KindPanelHost<Design, Options>;
  readonly ed: Ed;
  editor: Board | null = null;
  /** The report that is shown. */
  protected report: ShownReport<Report> = noReport;
  abstract readonly textPrefix: string;
  /** The kind's refusals in the learner's words, the first match first. */
  protected readonly refusals: readonly RefusalWords[] = [];

  constructor(ui: KindPanelHost<Design, Options>, ed: Ed) {
    this.ui = ui;
    this.ed = ed;
  }

  abstract tools(): Tool[];
  abstract selected(): TemplateResult | null;
  abstract results(): PanelResults;
  abstract valueLabel(key: string, lang: string): string;
  abstract scene(design: DesignDocument, low: boolean): DesignScene;
  poses?(design: DesignDocument): BodyPose[];

  /** `idPrefix` comes before the id that the board's drawing has on the page. */
  protected abstract makeBoard(element: HTMLElement, idPrefix: string): Board;

  /** What the learner calls a thing of the design, by its kind and id on the board. */
  protected abstract nameOf(kind: string, id: string): string;

  get lang(): string {
    return this.ui.lang;
  }

  protected text(key: string, vars?: TextVars): string {
    return labText(this.lang, key, vars);
  }

  say(key: string, vars?: TextVars): void {
    this.ui.say(key, vars);
  }

  attempt<Result>(edit: () => Result): Result {
    const { model } = this.ui;
    model.clearRefusal();
    const result = edit();
    if (model.refusal !== null) {
      this.ui.say("de_refused", { why: this.refusalText(model.refusal, this.lang) }, true);
    }
    return result;
  }

  refusalText(message: string, lang: string): string {
    return wordRefusal(message, lang, this.refusals, (kind, id) => this.nameOf(kind, id));
  }

  mount(element: HTMLElement, idPrefix = ""): void {
    const board = this.makeBoard(element, idPrefix);
    board.describe = ({ kind = "", id = "" }: BoardTarget) => this.nameOf(kind, id);
    this.editor = board;
    board.showReport(this.report);
  }

  unmount(): void {
    this.editor?.destroy();
    this.editor = null;
  }

  showReport(report: ShownReport): void {
    // the engine of the kind reports in the kind's form
    this.report = report as ShownReport<Report>;
    this.editor?.showReport(this.report);
  }

  removeSelected(): void {
    this.attempt(() => this.ed.removeSelected());
  }

  /** The keys that mean the same in every kind. */
  keydown(event: KeyboardEvent): boolean {
    if (event.key === "Escape") this.ed.cancel();
    else if (event.key === "Delete" || event.key === "Backspace") this.removeSelected();
    else return false;
    return true;
  }

  info(): object {
    const { tool, selected } = this.ed;
    return { tool, selected, zoom: this.editor?.zoomLevel ?? 0 };
  }
}
