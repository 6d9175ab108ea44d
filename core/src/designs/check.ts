import { refusalFrom } from "../protocol/engine.ts";
import type { Refusal } from "../protocol/refusal.ts";
import { validateAgainstSchema } from "../protocol/schema.ts";
import { designKinds } from "./installed.ts";
import type { DesignDocument } from "./kinds.ts";

/** Returns why a design is invalid, or null. `location` names the design in the message. */
export function designFault(design: DesignDocument, location = "design"): Refusal | null {
  try {
    validateAgainstSchema(design, "design", location);
    designKinds.get(design.kind)?.validate(design);
    return null;
  } catch (thrown) {
    // a document may be too broken for the checks themselves
    const refusal = refusalFrom(thrown);
    return { ...refusal, why: refusal.why ?? { reason: "value" } };
  }
}

/**
 * Returns why a design can't be used in an editor that began with `start`: its own first fault, or
 * every change that the editor's options don't allow. An author may change anything.
 */
export function designProblems(
  start: DesignDocument,
  design: DesignDocument,
  options: object,
  author = false,
): Refusal[] {
  const fault = designFault(design);
  if (fault !== null) return [fault];
  const rules = designKinds.get(design.kind);
  if (!rules)
    return [{ message: `unknown design kind '${design.kind}'`, why: { reason: "value" } }];
  return author ? [] : rules.editProblems(start, design, options);
}
