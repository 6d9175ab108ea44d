/*
 * Combines the definitions that the engines supply for their design kinds into one schema for
 * design documents, and declares the type that all these designs have in common.
 */
import { documentSchema, type Members, ref, shared } from "../documents/common.ts";
import { programDefinitions } from "../engines/automation/document.ts";
import { controlDefinitions } from "../engines/control-systems/document.ts";
import { fluidDefinitions } from "../engines/fluid-networks/document.ts";
import { opticsDefinitions } from "../engines/optics/document.ts";
import { pcbDefinitions } from "../engines/pcb-design/document.ts";
import { robotDefinitions } from "../engines/robotics/document.ts";
import { structureDefinitions } from "../engines/structures/document.ts";
import { thermalDefinitions } from "../engines/thermal/document.ts";
import type { DesignKind } from "./designKindNames.ts";

/**
 * An engineering design of any kind. `kind` says which engine reads it; the kind's own type, in the
 * engine's folder, has its members.
 */
export interface DesignDocument {
  schemaVersion: "0.1";
  kind: DesignKind;
}

/**
 * The type demands an entry for every `DesignKind`, so a newly named kind doesn't compile until
 * its definitions are added here.
 */
const kindDefinitions: { [kind in DesignKind]: Members } = {
  pcb: pcbDefinitions,
  structure: structureDefinitions,
  program: programDefinitions,
  robot: robotDefinitions,
  thermal: thermalDefinitions,
  optics: opticsDefinitions,
  fluid: fluidDefinitions,
  control: controlDefinitions,
};

/**
 * The keys above become the alternatives of `oneOf`, of which a design must match exactly one. All
 * definitions share one set of names: where two kinds use the same name the later one wins, and a
 * kind's definition also replaces a shared one such as `num`.
 */
export const designSchema = documentSchema(
  "design",
  "VORNALIS engineering design (format 0.6)",
  { oneOf: Object.keys(kindDefinitions).map(ref) },
  {
    id: shared.id,
    localeKey: shared.localeKey,
    paramRef: shared.paramRef,
    num: shared.num,
    ...Object.assign({}, ...Object.values(kindDefinitions)),
  },
);
