import type { DesignDocument } from "../../../core/src/designs/kinds.ts";
import type { LessonPack } from "../../../core/src/lesson/pack.ts";
import type { DesignReport, DesignValueMap } from "../../../core/src/protocol/messages.ts";
import type { BodyPose } from "../../../core/src/run/session.ts";
import type { BoardView } from "../boards/boardView.ts";
import type { View3D } from "../stage/view3d.ts";
import type { DesignModel, EditorOptions } from "./designModel.ts";
import type { DesignScene } from "./scenes.ts";

/** What a kind's panel asks of the editor that holds it, in the Lab or in the Studio. */
export interface DesignPanelHost<
  Design extends DesignDocument = DesignDocument,
  Options extends EditorOptions = EditorOptions,
> {
  readonly model: DesignModel<Design, Options>;
  /** For the lesson's names of things; its texts may change while an author writes them. */
  readonly pack: LessonPack;
  readonly lang: string;
  /** Tells the learner the Lab text of that key. */
  say(key: string, vars?: Record<string, string | number>, bad?: boolean): void;
  /** Draws the toolbar and the cards anew. */
  translate(): void;
  /** The 3D view while the design is shown in it; an editor without one has no such member. */
  readonly hostApi?: { view(): View3D | undefined };
  refresh3d?(): void;
}

export interface PanelResults {
  /** Short sentences that sum up the report. */
  lines: string[];
  issues: { text: string; error: boolean }[];
}

/** Everything that editing a design of one kind needs besides the model. */
export interface DesignKindPanel {
  /** The kind's edit model. */
  readonly ed: {
    readonly selected: { kind: string; id: string } | null;
    select(selection: { kind: string; id: string } | null): void;
  };
  /** The drawing while it is mounted. */
  readonly editor: (BoardView & { overview?(): void }) | null;
  /** The kind's own words for the editor's general texts, by their keys. */
  readonly texts?: Readonly<Record<string, string>>;
  /** The 3D scene shows the checked report too. */
  readonly sceneUsesReport?: boolean;
  /** `idPrefix` keeps the ids of several editors on one page apart. */
  mount(element: HTMLElement, idPrefix?: string): void;
  unmount(): void;
  toolbar(element: HTMLElement, lang: string): void;
  /** Fills the card with what is selected; false when nothing is. */
  selected(element: HTMLElement, lang: string): boolean;
  /** Lays a report over the drawing; it is shown again at the next `mount`. */
  overlay(
    state: DesignReport | null,
    values: DesignValueMap | null,
    checked: boolean,
    running?: boolean,
  ): void;
  /** Draws the run over time; false when there is nothing to draw. */
  chart?(element: HTMLElement, lang: string): boolean;
  results(
    state: DesignReport | null,
    values: DesignValueMap | null,
    checked: boolean,
    lang: string,
  ): PanelResults;
  /** The name of a value that the engine reports. */
  valueLabel(key: string, lang: string): string;
  /** An engine's refusal in the learner's words; null when the kind has none for it. */
  engineError?(code: string, message: string, lang: string): string | null;
  /** A refused edit in the learner's words. */
  refusalText?(message: string, lang: string): string;
  scene(design: DesignDocument, low: boolean): DesignScene;
  /** Where the scene's bodies stand while no run says so. */
  poses?(design: DesignDocument): BodyPose[];
  keydown(event: KeyboardEvent): boolean;
  /** What automation reads of the panel. */
  info(): object;
}
