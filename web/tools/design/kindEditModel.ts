import type { DesignDocument } from "../../../core/src/designs/kinds.ts";
import { type Refusal, refusal } from "../../../core/src/protocol/refusal.ts";
import { freeId } from "../editing/freeId.ts";
import type { DesignEdits, EditorOptions } from "./designModel.ts";

export interface Selection {
  kind: string;
  id: string;
}

/**
 * The base of the kinds' edit models. It adds to the design's model the tool in hand and the
 * selection; each kind adds its own operations. An operation returns whether the edit was kept; the
 * model has the reason of a refusal.
 */
export abstract class KindEditModel<
  Design extends DesignDocument = DesignDocument,
  Options extends EditorOptions = EditorOptions,
  ToolName extends string = string,
> {
  readonly model: DesignEdits<Design, Options>;
  private toolInHand: ToolName | "select" = "select";
  private chosen: Selection | null = null;
  /**
   * Counts the learner's selections. The page shows the card again after each, even of the same
   * thing.
   */
  picks = 0;
  /** Counts how often a tool or what it had begun was given up: what was said of it no longer holds. */
  drops = 0;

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

  /** The selected thing, or null when there is none or an edit has removed it. */
  get selected(): Selection | null {
    return this.chosen && this.has(this.chosen) ? this.chosen : null;
  }

  select(selection: Selection | null): void {
    if (selection) this.picks++;
    // the learner has gone on: why something else was refused is no longer of interest
    this.model.clearRefusal();
    this.hold(selection);
  }

  /** Selects a thing without turning the page to its card, as for a thing that is only moved. */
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

  /** Chooses a tool. Clears the selection and whatever the tool before had begun. */
  setTool(tool: ToolName | "select"): void {
    this.toolInHand = tool;
    this.chosen = null;
    this.dropPending();
    this.drops++;
    this.model.clearRefusal();
    this.model.emit();
  }

  /** Drops what the tool has begun, such as a line with one end. Returns whether there was anything. */
  protected dropPending(): boolean {
    return false;
  }

  /** Escape: drops what was begun, or else the tool, or else the selection. */
  cancel(): void {
    if (this.dropPending()) {
      this.drops++;
      this.model.emit();
    } else if (this.toolInHand !== "select") {
      this.setTool("select");
    } else {
      this.select(null);
    }
  }

  /** Refuses an operation before any edit. */
  protected refuse(refusal: Refusal): false {
    this.model.refusal = refusal;
    return false;
  }

  /** Refuses an addition to a list that has as many things as the engine takes. */
  protected hasRoom(name: string, list: readonly unknown[], most: number): boolean {
    const refused = { message: `more than ${most} ${name}`, why: { reason: "tooMany", most } };
    return list.length < most || this.refuse(refused);
  }

  /** False for kinds in which nothing can be deleted. */
  readonly removes: boolean = true;

  /** Whether the selected thing may be removed. */
  get canRemove(): boolean {
    return this.selected !== null && this.allowed("delete");
  }

  /** Removes the selected thing and everything that depends on it. */
  removeSelected(): boolean {
    const { selected } = this;
    if (!selected) return false;
    // an author's page takes out by itself what can't be removed here
    if (!this.canRemove) return !this.model.author && this.refuse(this.whyKept(selected));
    return this.model.commit(copy => this.remove(copy, selected));
  }

  /** Why a thing can't be removed. */
  protected whyKept({ kind, id }: Selection): Refusal {
    return refusal(`${kind} '${id}' cannot be removed`, "kept");
  }

  protected remove(_copy: Design, _thing: Selection): void {}

  /**
   * The first free id such as "n1". Ids of the start design stay taken even after their things are
   * deleted.
   */
  protected nextId(prefix: string, ...taken: (readonly { id: string }[] | undefined)[]): string {
    const ids = new Set(taken.flatMap(list => (list ?? []).map(({ id }) => id)));
    return freeId(prefix, id => ids.has(id) || this.model.taken(id));
  }
}
