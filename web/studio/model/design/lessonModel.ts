import type { DesignDocument } from "../../../../core/src/designs/kinds.ts";
import type { Refusal } from "../../../../core/src/protocol/refusal.ts";
import { DesignModel, type EditorOptions } from "../../../tools/design/designModel.ts";
import type { DesignLesson } from "./lesson.ts";
import { type LeftBehind, leftBehind } from "./solutions.ts";

/** The lesson's own design: what the learners' start and the solutions need of it can't go. */
export class LessonDesignModel extends DesignModel {
  /** Which of them the latest refusal is about. */
  left: LeftBehind | null = null;

  constructor(
    private readonly lesson: DesignLesson,
    design: DesignDocument,
    options: EditorOptions,
  ) {
    super(options, design, undefined, { author: true });
  }

  protected override problem(design: DesignDocument): Refusal | null {
    const fault = super.problem(design);
    this.left = fault === null ? leftBehind(this.lesson, design) : null;
    return fault ?? this.left?.fault ?? null;
  }
}
