import { programRules } from "../engines/automation/rules.ts";
import { controlRules } from "../engines/control-systems/rules.ts";
import { fluidRules } from "../engines/fluid-networks/rules.ts";
import { opticsRules } from "../engines/optics/rules.ts";
import { pcbRules } from "../engines/pcb-design/rules.ts";
import { robotRules } from "../engines/robotics/rules.ts";
import { structureRules } from "../engines/structures/rules.ts";
import { thermalRules } from "../engines/thermal/rules.ts";
import { VornError } from "../protocol/error.ts";
import type { DesignValueMap } from "../protocol/messages.ts";
import type { DesignDocument } from "./design.ts";

/**
 * How everything outside the engines handles a design without knowing its kind. A kind writes its
 * rules for its own design and editor options.
 */
export interface DesignKindRules<
  Design extends DesignDocument = DesignDocument,
  Task extends object = object,
> {
  /** The engine that reads designs of this kind. */
  readonly engine: string;
  /**
   * The unit of a value that the engine reports for this design, or null when it reports no such
   * value. A key is a name or "name:object"; `target` says what the object part names.
   */
  value(design: Design, key: string): DesignValueInfo | null;
  /** The top-level members that an editor's `start` and a challenge's `solution` may replace. */
  readonly patch: readonly string[];
  /** One sentence per difference between the designs that the editor's options don't allow. */
  editProblems(lessonDesign: Design, editedDesign: Design, task: Task): string[];
  /** Throws the `EngineError` with which the engine would refuse this design. */
  validate(design: Design): void;
  /** `validate`, and a refusal of a valid design that has no solution. */
  solvable(design: Design): void;
  /**
   * The unit that a parameter must have to be bound to this field, or null when the kind doesn't
   * know the field. `path` is the field's JSON pointer in the design.
   */
  fieldUnit(key: string, design: Design, path: string): string | null;
  /** Sentences on where a solved design leaves the engine's model. */
  regime?(values: DesignValueMap): string[];
}

export interface DesignValueInfo {
  unit: string;
  target?: string;
}

/** The rules by kind. */
export const designKinds: ReadonlyMap<string, DesignKindRules> = new Map<string, DesignKindRules>([
  ["pcb", pcbRules],
  ["structure", structureRules],
  ["program", programRules],
  ["robot", robotRules],
  ["thermal", thermalRules],
  ["optics", opticsRules],
  ["fluid", fluidRules],
  ["control", controlRules],
]);

/** The rules of a kind that must exist; an unknown one is refused. */
export function designKindRules(kind: string): DesignKindRules {
  const rules = designKinds.get(kind);
  if (!rules) throw new VornError("DESIGN_KIND", `unknown design kind '${kind}'`);
  return rules;
}
