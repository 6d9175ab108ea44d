import { AutomationEngine } from "../engines/automation/engine.ts";
import { programRules } from "../engines/automation/rules.ts";
import { ControlSystemsEngine } from "../engines/control-systems/engine.ts";
import { controlRules } from "../engines/control-systems/rules.ts";
import type { DesignKindRules } from "../engines/designKind.ts";
import { FluidNetworksEngine } from "../engines/fluid-networks/engine.ts";
import { fluidRules } from "../engines/fluid-networks/rules.ts";
import { OpticsEngine } from "../engines/optics/engine.ts";
import { opticsRules } from "../engines/optics/rules.ts";
import { PcbEngine } from "../engines/pcb-design/engine.ts";
import { pcbRules } from "../engines/pcb-design/rules.ts";
import { RoboticsEngine } from "../engines/robotics/engine.ts";
import { robotRules } from "../engines/robotics/rules.ts";
import { StructuresEngine } from "../engines/structures/engine.ts";
import { structureRules } from "../engines/structures/rules.ts";
import { ThermalEngine } from "../engines/thermal/engine.ts";
import { thermalRules } from "../engines/thermal/rules.ts";
import { VornError } from "../protocol/error.ts";
import type { MessageEngine } from "../protocol/messages.ts";
import { designKindNames, designKinds, installDesignKind } from "./installed.ts";

/**
 * All kinds of design, each read by an engine of its own. Importing this installs them. Circuits,
 * mechanisms and logic aren't among them: they have documents of their own, and editors called builders.
 */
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

export { designKindNames, designKinds };

const engines: Readonly<Record<DesignKind, new () => MessageEngine>> = {
  pcb: PcbEngine,
  structure: StructuresEngine,
  program: AutomationEngine,
  robot: RoboticsEngine,
  thermal: ThermalEngine,
  optics: OpticsEngine,
  fluid: FluidNetworksEngine,
  control: ControlSystemsEngine,
};
for (const kind of designKindNames) {
  installDesignKind(kind, { rules: kinds[kind], Engine: engines[kind] });
}

/** Returns a kind's rules. Throws when the kind is unknown. */
export function designKindRules(kind: string): DesignKindRules<DesignDocument> {
  const rules = designKinds.get(kind);
  if (!rules) throw new VornError("DESIGN_KIND", `unknown design kind '${kind}'`);
  return rules;
}
