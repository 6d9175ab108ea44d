import type { MechanismMetrics } from "../../../../core/src/builders/mechanism/metrics.ts";
import type { MetricSpec, NamedMetric } from "../goals.ts";

const value = (unit: string, tol: number): MetricSpec => ({ unit, kind: "value", tol });
const count: MetricSpec = { unit: "1", kind: "count", tol: 0 };
const flag: MetricSpec = { unit: "1", kind: "flag", tol: 0 };

/** The figures of a learner's mechanism, in the order in which authors choose among them. */
export const mechanismMetricTable: ReadonlyMap<string, NamedMetric> = new Map(
  Object.entries({
    full_turn: { text: "km_full_turn", ...flag },
    assembled: { text: "km_assembled", ...flag },
    stroke: { text: "km_stroke", ...value("m", 0.005) },
    slider_speed_max: { text: "km_slider_speed_max", ...value("m/s", 0.01) },
    slider_accel_max: { text: "km_slider_accel_max", ...value("m/s^2", 0.05) },
    swing: { text: "km_swing", ...value("deg", 1) },
    reach: { text: "km_reach", ...value("deg", 1) },
    has_motor: { text: "km_has_motor", ...flag },
    dof: { text: "km_dof", ...count },
    moving_links: { text: "km_moving_links", ...count },
    supports: { text: "km_supports", ...count },
    revolute_joints: { text: "km_revolute_joints", ...count },
    prismatic_joints: { text: "km_prismatic_joints", ...count },
    fixed_joints: { text: "km_fixed_joints", ...count },
    ground_length: { text: "km_ground_length", ...value("m", 0.001) },
    motor_speed: { text: "km_motor_speed", ...value("deg/s", 1) },
  } satisfies Record<keyof MechanismMetrics, NamedMetric>),
);
