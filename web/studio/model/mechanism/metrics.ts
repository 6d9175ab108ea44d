import type { MechanismMetrics } from "../../../../core/src/builders/mechanism/metrics.ts";
import type { MetricSpec } from "../goals.ts";

const value = (unit: string, tol: number): MetricSpec => ({ unit, kind: "value", tol });
const count: MetricSpec = { unit: "1", kind: "count", tol: 0 };
const flag: MetricSpec = { unit: "1", kind: "flag", tol: 0 };

/** The figures of a learner's mechanism, in the order in which authors choose among them. */
export const mechanismMetricTable: ReadonlyMap<string, MetricSpec> = new Map(
  Object.entries({
    full_turn: flag,
    assembled: flag,
    stroke: value("m", 0.005),
    slider_speed_max: value("m/s", 0.01),
    slider_accel_max: value("m/s^2", 0.05),
    swing: value("deg", 1),
    reach: value("deg", 1),
    has_motor: flag,
    dof: count,
    moving_links: count,
    supports: count,
    revolute_joints: count,
    prismatic_joints: count,
    fixed_joints: count,
    ground_length: value("m", 0.001),
    motor_speed: value("deg/s", 1),
  } satisfies Record<keyof MechanismMetrics, MetricSpec>),
);
