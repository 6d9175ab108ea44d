import type { TemplateResult } from "lit-html";
import type { DesignDocument } from "../../../core/src/designs/kinds.ts";
import type { LessonPack } from "../../../core/src/lesson/pack.ts";
import type { DesignReport, DesignValueMap } from "../../../core/src/protocol/messages.ts";
import type { RunRefusal } from "../../../core/src/run/designRuns.ts";
import type { BodyPose } from "../../../core/src/run/session.ts";
import type { BoardTarget } from "../boards/boardTarget.ts";
import type { BoardView } from "../boards/boardView.ts";
import type { Tool } from "../editing/toolbar.ts";
import type { View3D } from "../stage/view3d.ts";
import type { DesignModel, EditorOptions } from "./designModel.ts";
import type { Selection } from "./kindEditModel.ts";
import type { DesignScene } from "./scenes.ts";

export type TextVars = Record<string, string | number>;

/** What a kind's panel asks of the editor that holds it, in the Lab or in the Studio. */
export interface DesignPanelHost<
  Design extends DesignDocument = DesignDocument,
  Options extends EditorOptions = EditorOptions,
> {
  readonly model: DesignModel<Design, Options>;
  /** For the lesson's names of things; its texts may change while an author writes them. */
  readonly pack: LessonPack;
  readonly lang: string;
  /** Tells the learner the Lab text of that key; what is `bad` goes with the next edit. */
  say(key: string, vars?: TextVars, bad?: boolean): void;
  /** Draws the toolbar and the cards anew; changes of the model do so by themselves. */
  translate(): void;
  /** The 3D view while the design is shown in it; an editor without one has no such member. */
  readonly hostApi?: { view(): View3D | undefined };
  refresh3d?(): void;
}

/** What an engine has said of a design. */
export interface ShownReport<Report = DesignReport> {
  state: Report | null;
  values: DesignValueMap | null;
  /** It is the outcome that the learner asked for, of exactly this design. */
  checked: boolean;
  /** It comes from a run that is being played. */
  running: boolean;
  /** Why the engine refused the design, once the learner has tried it. */
  error?: RunRefusal;
}

export const noReport: ShownReport<never> = {
  state: null,
  values: null,
  checked: false,
  running: false,
};

export interface PanelResults {
  /** Short sentences that sum up the report. */
  lines: string[];
  issues: { text: string; error: boolean }[];
}

export interface DesignBoard extends BoardView {
  /** Shows everything when that is more than what `fit` shows. */
  overview?(): void;
  /** Where a thing, or a place of the design, is in the window. */
  pointOf(target: BoardTarget): { x: number; y: number } | null;
}

/**
 * Everything that editing a design of one kind needs besides the model. `KindPanel` has what is the
 * same for all kinds.
 */
export interface DesignKindPanel {
  /** The kind's edit model. */
  readonly ed: {
    readonly selected: Selection | null;
    select(selection: Selection | null): void;
    /** Grows whenever the learner picks a thing, the same one too. */
    readonly picks: number;
    /** False for a kind whose designs keep all that they have. */
    readonly removes: boolean;
    /** Whether the selected thing may be removed. */
    readonly canRemove: boolean;
  };
  /** The drawing while it is mounted. */
  readonly editor: DesignBoard | null;
  /**
   * The kind's own words for the editor's general texts begin with this instead of `de_`; a general
   * text serves where there is none.
   */
  readonly textPrefix?: string;
  /** The 3D scene shows the checked report too. */
  readonly sceneUsesReport?: boolean;
  /** `results` tells of the present design before its run has ended, even in the middle of a drag. */
  readonly resultsAtOnce?: boolean;
  /** `idPrefix` keeps the ids of several editors on one page apart. */
  mount(element: HTMLElement, idPrefix?: string): void;
  unmount(): void;
  /** The kind's own tools; undoing, deleting and zooming are added to them. */
  tools(): Tool[];
  removeSelected(): void;
  /** The card of what is selected; null when nothing is. */
  selected(): TemplateResult | null;
  /** Lays a report over the drawing, and keeps it for the cards and the next drawing. */
  showReport(report: ShownReport): void;
  /** Draws the run over time; false when there is nothing to draw. */
  chart?(element: HTMLElement): boolean;
  /** Words the report that is shown. */
  results(): PanelResults;
  /** The name of a value that the engine reports. */
  valueLabel(key: string, lang: string): string;
  /** What a reported value means that is no quantity; null for one that is. */
  valueMeaning?(key: string, value: number): string | null;
  /** An engine's refusal in the learner's words; null when the kind has none for it. */
  engineError?(code: string, message: string, lang: string): string | null;
  /** A refused edit in the learner's words. */
  refusalText(message: string, lang: string): string;
  scene(design: DesignDocument, low: boolean): DesignScene;
  /** Where the scene's bodies stand while no run says so. */
  poses?(design: DesignDocument): BodyPose[];
  keydown(event: KeyboardEvent): boolean;
  /** What automation reads of the panel. */
  info(): object;
}
