import { designProblems } from "../../../core/src/designs/check.ts";
import type { DesignDocument } from "../../../core/src/designs/kinds.ts";
import type { LessonPack } from "../../../core/src/lesson/pack.ts";
import { EditableDesign } from "../editing/editableDesign.ts";

/** What every kind's editor options have; the rest is the kind's own. */
export interface EditorOptions {
  operations: readonly string[];
}

/** What the lesson lets its learners do; without options they only look at the design. */
export function editorOptions({ lesson }: LessonPack): EditorOptions {
  const task = lesson?.designEditor;
  return task?.[task.kind] ?? { operations: [] };
}

export interface DesignModelMode {
  /** The lesson's author edits: whatever the kind accepts is allowed. */
  author?: boolean;
  /** Only shows a ready design. */
  frozen?: boolean;
}

/**
 * A design of any kind under edit. The lesson's options bound what may be changed; the kind's edit
 * model offers its operations on top.
 */
export class DesignModel<
  Design extends DesignDocument = DesignDocument,
  Options extends EditorOptions = EditorOptions,
> extends EditableDesign<Design> {
  readonly options: Options;
  /** What the learner began with. */
  readonly start: Design;
  readonly author: boolean;
  readonly frozen: boolean;
  /** The saved design doesn't fit the lesson; the start is shown. */
  readonly restoreRejected: boolean;

  constructor(options: Options, start: Design, saved?: Design, mode: DesignModelMode = {}) {
    const { frozen = false } = mode;
    const author = frozen || (mode.author ?? false);
    const rejected = saved !== undefined && !fits(start, saved, options, author);
    super(saved === undefined || rejected ? start : saved, false);
    this.options = frozen ? { ...options, operations: [] } : options;
    this.start = structuredClone(start);
    this.author = author;
    this.frozen = frozen;
    this.restoreRejected = rejected;
  }

  get kind(): Design["kind"] {
    return this.start.kind;
  }

  protected override problem(design: Design): string | null {
    return designProblems(this.start, design, this.options, this.author)[0] ?? null;
  }

  allowed(operation: string): boolean {
    return this.options.operations.includes(operation);
  }

  /** A refused edit redraws what the learner had tried to change. */
  override commit(edit: (copy: Design) => void): boolean {
    if (this.frozen) return false;
    const kept = super.commit(edit);
    if (!kept) this.emit();
    return kept;
  }

  override undo(): boolean {
    return !this.frozen && super.undo();
  }

  override redo(): boolean {
    return !this.frozen && super.redo();
  }

  override load(design: Design): boolean {
    return !this.frozen && super.load(design);
  }

  /** Back to the start, which can be undone. */
  reset(): boolean {
    return this.load(this.start);
  }

  override beginDrag(): boolean {
    return !this.frozen && super.beginDrag();
  }

  dragTo(edit: (copy: Design) => void): void {
    this.dragStep(edit);
  }

  /** Puts everything back to where the drag began; the drag goes on. */
  dragBack(): void {
    if (!this.dragging || this.design === this.settled) return;
    this.replaceDesign(this.settled as Design);
    this.emit();
  }

  /** Shows another ready design; only a frozen model does. */
  replace(design: Design): void {
    if (!this.frozen) return;
    this.replaceDesign(structuredClone(design));
    this.emit();
  }
}

/**
 * What a kind's edit model and panel need of a design under edit: a part of a larger design that is
 * edited like one of its own offers the same.
 */
export type DesignEdits<Design extends DesignDocument, Options extends EditorOptions> = Pick<
  DesignModel<Design, Options>,
  | "design"
  | "options"
  | "start"
  | "author"
  | "frozen"
  | "refusal"
  | "clearRefusal"
  | "allowed"
  | "commit"
  | "emit"
  | "onChange"
  | "dragging"
  | "beginDrag"
  | "dragTo"
  | "dragBack"
  | "endDrag"
>;

function fits(start: DesignDocument, design: DesignDocument, options: object, author: boolean) {
  return design?.kind === start.kind && designProblems(start, design, options, author).length === 0;
}
