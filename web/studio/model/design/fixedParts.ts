import { type DesignDocument, designKindRules } from "../../../../core/src/designs/kinds.ts";
import type { DesignLesson } from "./lesson.ts";

/**
 * Gives the learners' start and the solutions what no editor can change, as the lesson's design has
 * it: its materials, surroundings and the like. Called after every change of the design.
 */
export function shareFixedParts({ kind, design, editor }: DesignLesson): void {
  const changeable = Object.keys(designKindRules(kind).editing.patch);
  const fixedOf = (one: DesignDocument) =>
    Object.entries(one).filter(([name]) => !changeable.includes(name));
  const updated = <Design extends DesignDocument>(one: Design): Design => {
    const own = Object.entries(one).filter(([name]) => changeable.includes(name));
    const next = Object.fromEntries([...fixedOf(design), ...own]);
    return JSON.stringify(fixedOf(one)) === JSON.stringify(fixedOf(design))
      ? one
      : (structuredClone(next) as unknown as Design);
  };
  if (editor.start) editor.start = updated(editor.start);
  for (const challenge of editor.challenges) challenge.solution = updated(challenge.solution);
}
