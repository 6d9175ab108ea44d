import type {
  MechanismBuilderTask,
  MechanismJointType,
  MechanismOperation,
  MechanismPaletteItem,
  MechanismPartType,
} from "../../lesson/builderTasks.ts";

/** The engine features that each part needs. */
export const mechanismPartFeatures: Readonly<Record<MechanismPartType, readonly string[]>> = {
  support: ["kinematics", "planar"],
  link: ["kinematics", "planar"],
  slider: ["kinematics", "planar", "prismatic"],
};

export const mechanismOperations: readonly MechanismOperation[] = [
  "add",
  "move",
  "resize",
  "delete",
  "connect",
  "disconnect",
  "drive",
  "plane",
];

/** The most that a design may have, whatever the lesson offers. */
export const mechanismLimits = {
  parts: 16,
  joints: 24,
  traces: 4,
  /** Degrees per second. */
  speed: 720,
  /** Metres from the plane's origin. */
  coordinate: 10,
  /** Degrees. */
  angle: 3600,
  turns: 20,
} as const;

/** The parts that a learner may use: the task's palette as far as the engine can simulate it. */
export interface MechanismOffer {
  parts: MechanismPaletteItem[];
  joints: MechanismJointType[];
  /** Whether there are motors. */
  driver: boolean;
  operations: ReadonlySet<MechanismOperation>;
}

export function mechanismOffer(
  task: MechanismBuilderTask,
  engineFeatures: readonly string[],
): MechanismOffer {
  const offered = (feature: string) => engineFeatures.includes(feature);
  return {
    parts: task.palette.filter(({ type }) => mechanismPartFeatures[type].every(offered)),
    joints: task.joints.filter(offered),
    driver: offered("rotation-driver"),
    operations: new Set(task.operations ?? mechanismOperations),
  };
}

/** How many parts a design may have. */
export function maxMechanismParts(offer: MechanismOffer): number {
  return Math.min(
    mechanismLimits.parts,
    offer.parts.reduce((sum, { max }) => sum + max, 0),
  );
}

/** How many joints a design may have. */
export function maxMechanismJoints({ maxJoints }: MechanismBuilderTask): number {
  return Math.min(maxJoints ?? mechanismLimits.joints, mechanismLimits.joints);
}
