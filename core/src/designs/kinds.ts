import { programRules } from "../engines/automation/rules.ts";
import { controlRules } from "../engines/control-systems/rules.ts";
import type { DesignKindRules } from "../engines/designKind.ts";
import { fluidRules } from "../engines/fluid-networks/rules.ts";
import { opticsRules } from "../engines/optics/rules.ts";
import { pcbRules } from "../engines/pcb-design/rules.ts";
import { robotRules } from "../engines/robotics/rules.ts";
import { structureRules } from "../engines/structures/rules.ts";
import { thermalRules } from "../engines/thermal/rules.ts";
import { VornError } from "../protocol/error.ts";

/** The kinds of design, each read by an engine of its own. */
const kinds = {
  pcb: pcbRules,
  structure: structureRules,
  program: programRules,
  robot: robotRules,
  thermal: thermalRules,
  optics: opticsRules,
  fluid: fluidRules,
  control: controlRules,
};

export type DesignKind = keyof typeof kinds;
type RulesOf = typeof kinds;

/** The design type of each kind. */
export type DesignOf = {
  [Kind in DesignKind]: RulesOf[Kind] extends DesignKindRules<infer Design, infer _>
    ? Design
    : never;
};
/** The editor options of each kind. */
export type EditorOptionsOf = {
  [Kind in DesignKind]: RulesOf[Kind] extends DesignKindRules<infer _, infer Options>
    ? Options
    : never;
};

/** An engineering design of any kind; `kind` tells them apart. */
export type DesignDocument = DesignOf[DesignKind];

export const designKindNames = Object.keys(kinds) as readonly DesignKind[];

/** The rules by kind. A kind that comes from a file may be unknown. */
export const designKinds: ReadonlyMap<string, DesignKindRules<DesignDocument>> = new Map(
  Object.entries(kinds) as [string, DesignKindRules<DesignDocument>][],
);

/** Returns a kind's rules. Throws when the kind is unknown. */
export function designKindRules(kind: string): DesignKindRules<DesignDocument> {
  const rules = designKinds.get(kind);
  if (!rules) throw new VornError("DESIGN_KIND", `unknown design kind '${kind}'`);
  return rules;
}
