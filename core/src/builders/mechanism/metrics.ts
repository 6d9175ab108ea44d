import type { MechanismDesign } from "../../lesson/builderTasks.ts";
import type { JointState } from "../../protocol/messages.ts";
import type { MechanismAssembly } from "./assembly.ts";
import type { MechanismCompileResult } from "./compile.ts";
import { slidesAndSwings } from "./joints.ts";
import type { MechanismMotion } from "./motion.ts";

/** The metrics that the check of a mechanism challenge may use. */
export const mechanismMetricNames = [
  "assembled",
  "full_turn",
  "dof",
  "has_motor",
  "moving_links",
  "supports",
  "revolute_joints",
  "prismatic_joints",
  "fixed_joints",
  "stroke",
  "slider_speed_max",
  "slider_accel_max",
  "swing",
  "reach",
  "ground_length",
  "motor_speed",
] as const;
export type MechanismMetrics = Record<(typeof mechanismMetricNames)[number], number>;

/** Computes the mechanism's metrics from its parts and motion. A metric that isn't known is NaN. */
export function mechanismBuilderMetrics(
  design: MechanismDesign,
  { used, dof }: Pick<MechanismCompileResult, "used" | "dof">,
  assembly: MechanismAssembly | null,
  motion: MechanismMotion | null,
): MechanismMetrics {
  const { joints, driver } = design;
  const { slides, swings } = slidesAndSwings(design);
  const parts = design.parts.filter(({ id }) => used.includes(id));
  const supports = parts.filter(({ type }) => type === "support");
  const ofType = (type: string) => joints.filter(joint => joint.type === type).length;

  /** The largest `judge` result over the given joints. */
  const most = (ids: string[], judge: (states: JointState[]) => number) =>
    largest(
      ids.map(id => judge((motion?.samples ?? []).flatMap(({ joints }) => joints[id] ?? []))),
    );
  const mostInTurn = (rate: "velocity" | "acceleration") =>
    motion?.fullTurn
      ? most(slides, states => largest(states.map(state => Math.abs(state[rate]))))
      : Number.NaN;
  const distances = supports.flatMap((one, i) =>
    supports.slice(i + 1).map(other => Math.hypot(one.x - other.x, one.y - other.y)),
  );
  return {
    assembled: assembly?.ok ? 1 : 0,
    full_turn: motion?.fullTurn ? 1 : 0,
    dof: dof ?? Number.NaN,
    has_motor: driver ? 1 : 0,
    moving_links: parts.length - supports.length,
    supports: supports.length,
    revolute_joints: ofType("revolute"),
    prismatic_joints: ofType("prismatic"),
    fixed_joints: ofType("fixed"),
    stroke: most(slides, travel),
    slider_speed_max: mostInTurn("velocity"),
    slider_accel_max: mostInTurn("acceleration"),
    swing: (most(swings, travel) * 180) / Math.PI,
    reach: motion ? reach(motion) : Number.NaN,
    ground_length: largest(distances),
    motor_speed: driver?.speedDegPerSecond ?? Number.NaN,
  };
}

function largest(values: readonly number[]): number {
  return values.length > 0 ? Math.max(...values) : Number.NaN;
}

function travel(states: readonly JointState[]): number {
  const positions = states.map(({ position }) => position);
  return largest(positions) - Math.min(...positions);
}

/** How far the motor can turn, in degrees. */
function reach({ fullTurn, range }: MechanismMotion): number {
  if (fullTurn) return 360;
  return range ? range[1] - range[0] : Number.NaN;
}
