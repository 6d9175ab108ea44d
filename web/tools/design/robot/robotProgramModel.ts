import type { ProgramDesign } from "../../../../core/src/engines/automation/document.ts";
import type { ProgramEditorOptions } from "../../../../core/src/engines/automation/editing.ts";
import type { Refusal } from "../../../../core/src/protocol/refusal.ts";
import type { EditListener } from "../../editing/editableDesign.ts";
import type { DesignEdits } from "../designModel.ts";
import type { RobotEdits } from "./robotEditModel.ts";

/**
 * A robot's program, edited like a program of its own. Every edit is one of the robot: it is checked
 * with the whole robot, undone in turn with its other edits and heard by all who listen to it.
 */
export class RobotProgramModel implements DesignEdits<ProgramDesign, ProgramEditorOptions> {
  constructor(private readonly robot: RobotEdits) {}

  get options(): ProgramEditorOptions {
    return this.robot.options.program ?? { operations: [] };
  }

  get design(): Readonly<ProgramDesign> {
    return this.robot.design.program;
  }

  get start(): ProgramDesign {
    return this.robot.start.program;
  }

  get author(): boolean {
    return this.robot.author;
  }

  get frozen(): boolean {
    return this.robot.frozen;
  }

  get taken(): RobotEdits["taken"] {
    return this.robot.taken;
  }

  get refusal(): Refusal | null {
    return this.robot.refusal;
  }

  set refusal(why: Refusal | null) {
    this.robot.refusal = why;
  }

  get dragging(): boolean {
    return this.robot.dragging;
  }

  clearRefusal(): void {
    this.robot.clearRefusal();
  }

  allowed(operation: string): boolean {
    return (
      this.robot.allowed("program") && this.options.operations.some(name => name === operation)
    );
  }

  commit(edit: (copy: ProgramDesign) => void): boolean {
    return this.robot.commit(({ program }) => edit(program));
  }

  emit(designChanged?: boolean): void {
    this.robot.emit(designChanged);
  }

  onChange(listener: EditListener): () => void {
    return this.robot.onChange(listener);
  }

  beginDrag(): boolean {
    return this.robot.beginDrag();
  }

  dragTo(edit: (copy: ProgramDesign) => void): void {
    this.robot.dragTo(({ program }) => edit(program));
  }

  dragBack(): void {
    this.robot.dragBack();
  }

  endDrag(): boolean {
    return this.robot.endDrag();
  }
}
