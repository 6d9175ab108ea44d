import { messageOf } from "../protocol/error.ts";
import { validateAgainstSchema } from "../protocol/schema.ts";
import { type DesignDocument, designKinds } from "./kinds.ts";

/** Why an object is no design of its kind; null for a valid one. `location` names it in the answer. */
export function designFault(design: DesignDocument, location = "design"): string | null {
  try {
    validateAgainstSchema(design, "design", location);
    designKinds.get(design.kind)?.validate(design);
    return null;
  } catch (refusal) {
    return messageOf(refusal);
  }
}

/**
 * What keeps a design from being used in an editor that began with `start`: a fault of its own, or
 * every difference that the editor's options don't allow. Its author may change anything.
 */
export function designProblems(
  start: DesignDocument,
  design: DesignDocument,
  options: object,
  author = false,
): string[] {
  const fault = designFault(design);
  if (fault !== null) return [fault];
  const rules = designKinds.get(design.kind);
  if (!rules) return [`unknown design kind '${design.kind}'`];
  return author ? [] : rules.editProblems(start, design, options);
}
