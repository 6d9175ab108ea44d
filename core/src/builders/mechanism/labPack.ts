import type { Measurement } from "../../documents/experiment.ts";
import type { MechanismBuilderTask, MechanismDesign } from "../../lesson/builderTasks.ts";
import type { LessonPack } from "../../lesson/pack.ts";
import { VornError } from "../../protocol/error.ts";
import { withoutParameters } from "../common.ts";
import type { MechanismCompileResult } from "./compile.ts";
import { slidesAndSwings } from "./joints.ts";
import { mechanismLimits } from "./offer.ts";

/** A measurement that the builder words itself; the lesson has no text for it. */
export type MechanismMeasurement = Omit<Measurement, "labelKey">;

/** Returns the measurements for a run of the learner's mechanism. */
export function mechanismMeasurements(design: MechanismDesign): MechanismMeasurement[] {
  const { slides, swings } = slidesAndSwings(design);
  const measure = (
    id: string,
    quantity: Measurement["quantity"],
    joint: string,
    unit: Measurement["unit"],
  ): MechanismMeasurement => ({ id, quantity, joint, unit });
  return [
    ...(design.driver
      ? [measure("motor_angle", "joint_position", design.driver.joint, "deg")]
      : []),
    ...slides.flatMap(id => [
      measure(`${id}_pos`, "joint_position", id, "m"),
      measure(`${id}_vel`, "joint_velocity", id, "m/s"),
      measure(`${id}_acc`, "joint_acceleration", id, "m/s^2"),
      measure(`${id}_travel`, "joint_travel", id, "m"),
    ]),
    ...swings.flatMap(id => [
      measure(`${id}_angle`, "joint_position", id, "deg"),
      measure(`${id}_rate`, "joint_velocity", id, "deg/s"),
      measure(`${id}_travel`, "joint_travel", id, "deg"),
    ]),
    { id: "elapsed", quantity: "elapsed_time", unit: "s" },
  ];
}

/** The lesson with the learner's mechanism in place of its own. */
export function mechanismLabPack(
  pack: LessonPack,
  design: MechanismDesign,
  { ok, mechanism }: Pick<MechanismCompileResult, "ok" | "mechanism">,
  task: MechanismBuilderTask,
): LessonPack {
  if (!ok || !mechanism) throw new VornError("DESIGN_INVALID", "the mechanism does not compile");
  const plain = withoutParameters(pack);
  return {
    ...plain,
    mechanism,
    experiment: {
      ...plain.experiment,
      measurements: mechanismMeasurements(design) as Measurement[],
      stop: [{ type: "time", seconds: runSeconds(design, task) }],
    },
  };
}

/**
 * The time for the task's number of turns, at most ten minutes; two seconds without a turning
 * motor.
 */
function runSeconds({ driver }: MechanismDesign, { run }: MechanismBuilderTask): number {
  const speed = Math.abs(driver?.speedDegPerSecond ?? 0);
  const turns = Math.min(run?.turns ?? 3, mechanismLimits.turns);
  return speed === 0 ? 2 : Math.min(600, (turns * 360) / speed);
}
