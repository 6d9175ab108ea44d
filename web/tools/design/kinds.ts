import {
  type DesignKindCode,
  fetchDesignKindsBy,
  installDesignKind,
} from "../../../core/src/designs/installed.ts";
import type { DesignKind } from "../../../core/src/designs/kinds.ts";
import type { DesignKindOnStage } from "./onStage.ts";

interface KindOnPage extends DesignKindCode {
  readonly onStage: DesignKindOnStage;
}

const sources: Readonly<Record<DesignKind, () => Promise<KindOnPage>>> = {
  pcb: async () => (await import("./pcb/onStage.ts")).pcbKind,
  structure: async () => (await import("./structure/onStage.ts")).structureKind,
  program: async () => (await import("./program/onStage.ts")).programKind,
  robot: async () => (await import("./robot/onStage.ts")).robotKind,
  thermal: async () => (await import("./thermal/onStage.ts")).thermalKind,
  optics: async () => (await import("./optics/onStage.ts")).opticsKind,
  fluid: async () => (await import("./fluid/onStage.ts")).fluidKind,
  control: async () => (await import("./control/onStage.ts")).controlKind,
};

const scenes = new Map<string, DesignKindOnStage>();

/** How the stage shows each kind of design that was fetched. */
export const designKindScenes: ReadonlyMap<string, DesignKindOnStage> = scenes;

/** Fetches all that a lesson with a design of this kind needs, except for its panel. */
export async function fetchDesignKind(kind: DesignKind): Promise<void> {
  const fetched = await sources[kind]();
  installDesignKind(kind, fetched);
  scenes.set(kind, fetched.onStage);
}

fetchDesignKindsBy(fetchDesignKind);
