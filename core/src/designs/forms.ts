import type { Members } from "../documents/common.ts";
import { programDefinitions } from "../engines/automation/document.ts";
import { programEditing } from "../engines/automation/editing.ts";
import { controlDefinitions } from "../engines/control-systems/document.ts";
import { controlEditing } from "../engines/control-systems/editing.ts";
import type { DesignEditing } from "../engines/designKind.ts";
import { fluidDefinitions } from "../engines/fluid-networks/document.ts";
import { fluidEditing } from "../engines/fluid-networks/editing.ts";
import { opticsDefinitions } from "../engines/optics/document.ts";
import { opticsEditing } from "../engines/optics/editing.ts";
import { pcbDefinitions } from "../engines/pcb-design/document.ts";
import { pcbEditing } from "../engines/pcb-design/editing.ts";
import { robotDefinitions } from "../engines/robotics/document.ts";
import { robotEditing } from "../engines/robotics/editing.ts";
import { structureDefinitions } from "../engines/structures/document.ts";
import { structureEditing } from "../engines/structures/editing.ts";
import { thermalDefinitions } from "../engines/thermal/document.ts";
import { thermalEditing } from "../engines/thermal/editing.ts";
import type { DesignKind } from "./kinds.ts";

/** The part of each kind that the schemas of designs and lessons are made of. */
export const designForms: Readonly<
  Record<DesignKind, { schema: Members; editing: Pick<DesignEditing, "patch" | "schema"> }>
> = {
  pcb: { schema: pcbDefinitions, editing: pcbEditing },
  structure: { schema: structureDefinitions, editing: structureEditing },
  program: { schema: programDefinitions, editing: programEditing },
  robot: { schema: robotDefinitions, editing: robotEditing },
  thermal: { schema: thermalDefinitions, editing: thermalEditing },
  optics: { schema: opticsDefinitions, editing: opticsEditing },
  fluid: { schema: fluidDefinitions, editing: fluidEditing },
  control: { schema: controlDefinitions, editing: controlEditing },
};
