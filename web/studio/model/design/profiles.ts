import { type DesignKind, designKindRules } from "../../../../core/src/designs/kinds.ts";
import type { ExperimentDeterminism } from "../../../../core/src/documents/experiment.ts";
import { controlProfile } from "./control.ts";
import { fluidProfile } from "./fluid.ts";
import { opticsProfile } from "./optics.ts";
import { pcbProfile } from "./pcb.ts";
import type { DesignProfile } from "./profile.ts";
import { programProfile } from "./program.ts";
import { robotProfile } from "./robot.ts";
import { structureProfile } from "./structure.ts";
import { thermalProfile } from "./thermal.ts";

/** The kinds in the order in which authors choose among them. */
const profiles = {
  structure: structureProfile,
  program: programProfile,
  robot: robotProfile,
  pcb: pcbProfile,
  thermal: thermalProfile,
  optics: opticsProfile,
  fluid: fluidProfile,
  control: controlProfile,
} as const satisfies Record<DesignKind, unknown>;

export const designLessonKinds = Object.keys(profiles) as readonly DesignKind[];

// each profile is only ever given designs of its own kind
export const designProfile = (kind: DesignKind): DesignProfile =>
  profiles[kind] as unknown as DesignProfile;

/** How finely lessons of the kind compute. */
export const designDeterminism = (kind: DesignKind): ExperimentDeterminism => ({
  engine: designKindRules(kind).engine,
  ...designProfile(kind).determinism,
  solverIterations: 1,
  seed: 0,
  precision: "float64",
});
