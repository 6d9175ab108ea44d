import { nothing, render } from "lit-html";
import type { DesignDocument } from "../../../core/src/designs/kinds.ts";
import type { LessonPack } from "../../../core/src/lesson/pack.ts";
import type { RunSession } from "../../../core/src/run/session.ts";
import { type LabKey, labText } from "../../i18n/labTexts.ts";
import { clearCards } from "../editing/challengeCards.ts";
import type { EditorContext, EditorHost } from "../editing/lessonEditor.ts";
import { EditorPlaces } from "../editing/places.ts";
import type { ReferenceView } from "../editing/referenceView.ts";
import { SelectedCard } from "../editing/selectedCard.ts";
import { viewTools } from "../editing/toolbar.ts";
import { DesignModel, editorOptions } from "./designModel.ts";
import type { DesignPanelModule } from "./onStage.ts";
import { type DesignKindPanel, type DesignPanelHost, noReport, type TextVars } from "./panel.ts";

/** The host's session is the guided run. */
export interface DesignReferenceContext extends Pick<EditorContext, "pack" | "host"> {
  /** The design with the present values of the parameters. */
  design(): DesignDocument;
}

const pace = 100; // ms between two drawings of a run

/**
 * The drawing of a lesson's own design beside its 3D scene: the editor's board, on which nothing
 * changes.
 */
export class DesignReference implements ReferenceView, DesignPanelHost {
  readonly reference = true;
  readonly clean = true;
  readonly model: DesignModel;
  readonly pack: LessonPack;
  private readonly host: EditorHost;
  private readonly design: () => DesignDocument;
  private readonly panel: DesignKindPanel;
  private readonly card: SelectedCard;
  private drawn = { moment: "", at: 0 };

  constructor(
    { pack, host, design }: DesignReferenceContext,
    { makePanel }: DesignPanelModule,
    private readonly places = new EditorPlaces(),
  ) {
    this.pack = pack;
    this.host = host;
    this.design = design;
    const options = editorOptions(pack);
    this.model = new DesignModel(options, design(), undefined, { frozen: true });
    this.panel = makePanel(this);
    this.card = new SelectedCard(places, () => host.picked?.());
    this.model.onChange(() => this.drawCard());
  }

  get lang(): string {
    return this.host.lang();
  }

  get answersHidden(): boolean {
    return this.host.answersHidden?.() ?? false;
  }

  get editor() {
    return this.panel.editor ?? undefined;
  }

  say(key: LabKey, vars?: TextVars, bad = false): void {
    this.host.status(labText(this.lang, key, vars), bad);
  }

  mount(): void {
    const area = this.places.element("editor");
    area.replaceChildren();
    this.panel.mount(area, this.places.prefix);
    this.drawn = { moment: "", at: 0 };
    this.translate();
  }

  unmount(): void {
    this.panel.unmount();
    render(nothing, this.places.element("editorBar"));
    clearCards(this.places, ["bSelected"]);
  }

  translate(): void {
    const { editor } = this.panel;
    if (!editor) return;
    render(viewTools(editor, this.lang, this.places.id), this.places.element("editorBar"));
    editor.render();
    this.drawCard();
  }

  private drawCard(): void {
    if (!this.panel.editor) return;
    const { selected, picks } = this.panel.ed;
    this.card.show(selected, picks, () => this.panel.selected() ?? undefined);
  }

  refresh(): void {
    this.model.replace(this.design());
  }

  afterFrame(session: RunSession): void {
    const { tick, state } = session;
    const moment = `${tick}/${state}`;
    const now = performance.now();
    if (moment === this.drawn.moment) return;
    if (state === "running" && tick > 0 && now - this.drawn.at < pace) return;
    this.drawn = { moment, at: now };
    const run = state === "idle" ? null : session.designState();
    this.panel.showReport(
      run ? { state: run.design, values: run.values, checked: true, running: true } : noReport,
    );
    this.drawCard();
  }
}
