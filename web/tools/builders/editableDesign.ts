/** Called after every change; `designChanged` is false when only the selection or the tool did. */
export type EditListener = (designChanged: boolean) => void;

const historyLimit = 100;

/**
 * A learner's design while it is being edited. An edit is made on a copy and kept only when the copy
 * still fits the lesson, so that the current design always does; every kept edit can be undone.
 */
export abstract class EditableDesign<Design extends object> {
  design: Design;
  /** The lesson's example that the design still is, apart from how it is laid out. */
  fromExample: string | null = null;
  private history: Design[] = [];
  private future: Design[] = [];
  private readonly listeners: EditListener[] = [];
  /** The design when the drag under way began. */
  private dragBase: Design | undefined;

  constructor(design: Design) {
    this.design = structuredClone(design);
  }

  /** Whether the lesson allows the design. */
  protected abstract accepts(design: Design): boolean;

  /** Lets go of what the current design no longer has. */
  protected abstract repairSelection(): void;

  /** Ends whatever the learner had begun on the design before this one. */
  protected abstract clearSelection(): void;

  onChange(listener: EditListener): void {
    this.listeners.push(listener);
  }

  emit(designChanged = false): void {
    for (const listener of this.listeners) listener(designChanged);
  }

  /** Whether the edit was kept. One that only moves things keeps the example's name. */
  commit(edit: (copy: Design) => void, keepExample = false): boolean {
    const copy = structuredClone(this.design);
    edit(copy);
    if (!this.accepts(copy)) return false;
    this.remember(this.design);
    this.design = copy;
    if (!keepExample) this.fromExample = null;
    this.repairSelection();
    this.emit(true);
    return true;
  }

  private remember(design: Design): void {
    this.history.push(design);
    if (this.history.length > historyLimit) this.history.shift();
    this.future = [];
  }

  get canUndo(): boolean {
    return this.history.length > 0;
  }

  get canRedo(): boolean {
    return this.future.length > 0;
  }

  undo(): boolean {
    if (!this.travel(this.history, this.future)) return false;
    this.fromExample = null;
    this.emit(true);
    return true;
  }

  redo(): boolean {
    if (!this.travel(this.future, this.history)) return false;
    this.emit(true);
    return true;
  }

  private travel(from: Design[], to: Design[]): boolean {
    const design = from.pop();
    if (!design) return false;
    to.push(this.design);
    this.design = design;
    this.repairSelection();
    return true;
  }

  /** Replaces the design by another, which can be undone. */
  load(design: Design, example: string | null = null): boolean {
    if (!this.accepts(design)) return false;
    this.remember(this.design);
    this.design = structuredClone(design);
    this.clearSelection();
    this.fromExample = example;
    this.emit(true);
    return true;
  }

  /** From now on the design may be changed in place, until the drag ends. */
  beginDrag(): boolean {
    this.dragBase = structuredClone(this.design);
    return true;
  }

  get dragging(): boolean {
    return this.dragBase !== undefined;
  }

  /** Makes one step of the whole drag, and none of a drag that came back. */
  endDrag(): void {
    const base = this.dragBase;
    this.dragBase = undefined;
    if (!base || JSON.stringify(base) === JSON.stringify(this.design)) return;
    this.remember(base);
    this.emit(true);
  }
}
