import { type DesignDocument, designKindRules } from "../../../../core/src/designs/kinds.ts";
import { differsOutsideEditor } from "./editor.ts";
import type { DesignLesson } from "./lesson.ts";

/**
 * Gives the learners' start and the solutions what no editor can change, as the lesson's design has
 * it: its materials, surroundings and the like. Called after every change of the design.
 */
export function shareFixedParts({ kind, design, editor }: DesignLesson): void {
  const changeable = Object.keys(designKindRules(kind).editing.patch);
  const updated = (one: DesignDocument): DesignDocument => {
    if (!differsOutsideEditor(design, one)) return one;
    const fixed = Object.entries(design).filter(([name]) => !changeable.includes(name));
    const own = Object.entries(one).filter(([name]) => changeable.includes(name));
    return structuredClone(Object.fromEntries([...fixed, ...own])) as unknown as DesignDocument;
  };
  if (editor.start) editor.start = updated(editor.start);
  for (const challenge of editor.challenges) challenge.solution = updated(challenge.solution);
}
