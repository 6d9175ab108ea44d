import type { DesignDocument } from "../../../core/src/designs/kinds.ts";
import type { DesignEdits, EditorOptions } from "./designModel.ts";

export interface Selection {
  kind: string;
  id: string;
}

/**
 * What a learner does to designs of one kind, on top of the design's model: the tool in hand, the
 * selection, and the kind's own operations. An operation tells whether it was kept; the reason of a
 * refusal stands in the model.
 */
export abstract class KindEditModel<
  Design extends DesignDocument = DesignDocument,
  Options extends EditorOptions = EditorOptions,
  ToolName extends string = string,
> {
  readonly model: DesignEdits<Design, Options>;
  private toolInHand: ToolName | "select" = "select";
  private chosen: Selection | null = null;
  /** How often the learner has picked a thing: each time the page turns to what it says of it. */
  picks = 0;

  constructor(model: DesignEdits<Design, Options>) {
    this.model = model;
  }

  get design(): Readonly<Design> {
    return this.model.design;
  }

  get options(): Options {
    return this.model.options;
  }

  allowed(operation: string): boolean {
    return this.model.allowed(operation);
  }

  /** Whether the design has the thing. */
  protected abstract has(thing: Selection): boolean;

  /** What is selected; a thing that an edit or an undo has taken away no longer is. */
  get selected(): Selection | null {
    return this.chosen && this.has(this.chosen) ? this.chosen : null;
  }

  select(selection: Selection | null): void {
    if (selection) this.picks++;
    this.hold(selection);
  }

  /** Selects what is being moved, about which the learner hasn't asked. */
  protected hold(selection: Selection | null): void {
    this.chosen = selection;
    this.model.emit();
  }

  isSelected(kind: string, id: string): boolean {
    const { chosen } = this;
    return chosen?.kind === kind && chosen.id === id && this.has(chosen);
  }

  get tool(): ToolName | "select" {
    return this.toolInHand;
  }

  /** Takes up a tool, even the same one anew: what was half done or selected is let go. */
  setTool(tool: ToolName | "select"): void {
    this.toolInHand = tool;
    this.chosen = null;
    this.dropPending();
    this.model.emit();
  }

  /** Forgets what the tool has begun, such as a line with one end; tells whether there was anything. */
  protected dropPending(): boolean {
    return false;
  }

  /** One step back from whatever is under way: the half-done thing, then the tool, then the selection. */
  cancel(): void {
    if (this.dropPending()) this.model.emit();
    else if (this.toolInHand !== "select") this.setTool("select");
    else this.select(null);
  }

  /** Refuses an operation that never comes to an edit, with a sentence like those of the kind's rules. */
  protected refuse(why: string): false {
    this.model.refusal = why;
    return false;
  }

  /** False for a kind whose designs keep all that they have. */
  readonly removes: boolean = true;

  /** Whether the selected thing may be removed. */
  get canRemove(): boolean {
    return this.selected !== null && this.allowed("delete");
  }

  /** Removes what is selected, with all that can't be without it. */
  removeSelected(): boolean {
    const { selected } = this;
    if (!selected || !this.canRemove) return false;
    return this.model.commit(copy => this.remove(copy, selected));
  }

  protected remove(_copy: Design, _thing: Selection): void {}

  /** The first free id of the form "n1", also beside those of the lesson's own things that are gone. */
  protected nextId(prefix: string, ...taken: (readonly { id: string }[] | undefined)[]): string {
    const ids = new Set(taken.flatMap(list => (list ?? []).map(({ id }) => id)));
    let number = 1;
    while (ids.has(`${prefix}${number}`)) number++;
    return `${prefix}${number}`;
  }
}
