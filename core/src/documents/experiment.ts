import {
  above,
  atLeast,
  type Bindable,
  between,
  choice,
  closed,
  constant,
  documentSchema,
  engineIdPattern,
  integer,
  listOf,
  mapOf,
  number,
  oneOf,
  ref,
  shared,
  signalPattern,
  text,
  valueKeyPattern,
} from "./common.ts";

/** Describes a lesson's run: its parameters, its engine, when it ends and its measurements. */
export interface ExperimentDocument {
  schemaVersion: "0.1";
  id: string;
  titleKey: string;
  objectiveKey: string;
  referenceKey?: string;
  parameters: ExperimentParameter[];
  determinism: ExperimentDeterminism;
  launch: { initialState: "from_scene"; trigger: "immediate" | "user_start" };
  /** Tested in this order after each tick; the first that holds ends the run. */
  stop: StopCondition[];
  measurements: Measurement[];
  expected: ExpectedCase[];
}

/** The units of parameters, by the format version that brought them. */
export const parameterUnits = {
  "0.1": ["kg", "deg", "m", "s", "m/s", "m/s^2", "1"],
  "0.3": ["V", "A", "ohm", "W"],
  "0.4": ["deg/s"],
  "0.6": [
    "mm",
    "N",
    "mm^2",
    "GPa",
    "MPa",
    "kg/m^3",
    "degC",
    "m^2",
    "W/(m*K)",
    "J/(kg*K)",
    "W/(m^2*K)",
    "cm",
    "mPa*s",
    "kPa",
    "%",
  ],
} as const;
export type ParameterUnit = (typeof parameterUnits)[keyof typeof parameterUnits][number];

export interface ExperimentParameter {
  id: string;
  labelKey: string;
  descriptionKey?: string;
  unit: ParameterUnit;
  default: number;
  min: number;
  max: number;
  step?: number;
}

const shortStepIntegrators = [
  "semi-implicit-euler",
  "velocity-verlet",
  "static",
  "kinematic",
  "discrete",
] as const;

export interface ExperimentDeterminism {
  engine: string;
  /** Seconds per tick. */
  fixedTimestep: number;
  integrator: (typeof shortStepIntegrators)[number] | "implicit-euler";
  solverIterations: number;
  seed: number;
  precision: "float32" | "float64";
}

export type StopCondition =
  | { type: "time"; seconds: Bindable }
  | { type: "distance_traveled"; body: string; distance: Bindable }
  | { type: "speed_below"; body: string; speed: number }
  | { type: "signal"; signal: string; value: 0 | 1 };

/**
 * The quantities that can be measured, grouped by the part of the model that they are read from.
 */
export const quantities = {
  run: ["elapsed_time"],
  body: ["final_speed", "distance_traveled", "mean_acceleration"],
  node: ["node_voltage"],
  component: ["component_voltage", "component_current", "component_power"],
  joint: ["joint_position", "joint_velocity", "joint_acceleration", "joint_travel"],
  signal: ["logic_value", "logic_high_time", "logic_rising_edges", "logic_first_high"],
  key: ["design_value"],
} as const;
export type Quantity = (typeof quantities)[keyof typeof quantities][number];

/** The units of measurements, by the format version that brought them. */
export const measurementUnits = {
  "0.1": ["s", "m", "m/s", "m/s^2", "V", "A", "W"],
  "0.4": ["deg", "deg/s", "deg/s^2"],
  "0.5": ["1"],
  "0.6": [
    "mm",
    "N",
    "MPa",
    "kg",
    "cm",
    "degC",
    "J",
    "J/K",
    "K/W",
    "W/K",
    "kPa",
    "mL/s",
    "mL",
    "kPa*s/mL",
    "%",
  ],
} as const;
export type MeasurementUnit = (typeof measurementUnits)[keyof typeof measurementUnits][number];

export interface Measurement {
  id: string;
  labelKey: string;
  quantity: Quantity;
  unit: MeasurementUnit;
  body?: string;
  node?: string;
  component?: string;
  joint?: string;
  signal?: string;
  /** A value that the design's engine reports. */
  key?: string;
}

/** The results that given parameter values lead to; parameters not named keep their defaults. */
export interface ExpectedCase {
  id: string;
  titleKey: string;
  parameters: Record<string, number>;
  outcomes: ExpectedOutcome[];
}

export interface ExpectedOutcome {
  measurement: string;
  value: number;
  /** The larger of `abs` and `rel` × |value| is allowed. */
  tolerance: { abs?: number; rel?: number };
}

const { id, localeKey, paramRef } = shared;
const positiveRef = oneOf(above(0), ref("paramRef"));
const signal = text(129, signalPattern);

export const experimentSchema = documentSchema(
  "vornpack/0.1/experiment",
  "VORNALIS experiment definition v0.1",
  closed(
    {
      schemaVersion: constant("0.1"),
      id: ref("id"),
      titleKey: ref("localeKey"),
      objectiveKey: ref("localeKey"),
      parameters: listOf(ref("parameter"), 1, 32),
      determinism: ref("determinism"),
      launch: closed({
        initialState: constant("from_scene"),
        trigger: choice("immediate", "user_start"),
      }),
      stop: listOf(
        oneOf(
          closed({
            type: constant("time"),
            seconds: oneOf(above(0, 3600), ref("paramRef")),
          }),
          closed({
            type: constant("distance_traveled"),
            body: ref("id"),
            distance: positiveRef,
          }),
          closed({ type: constant("speed_below"), body: ref("id"), speed: above(0, 1) }),
          closed({ type: constant("signal"), signal, value: choice(0, 1) }),
        ),
        1,
        8,
      ),
      measurements: listOf(ref("measurement"), 1, 32),
      expected: listOf(ref("case"), 1, 64),
    },
    { referenceKey: ref("localeKey") },
  ),
  {
    id,
    localeKey,
    paramRef,
    parameter: closed(
      {
        id: ref("id"),
        labelKey: ref("localeKey"),
        unit: choice(...Object.values(parameterUnits).flat()),
        default: number,
        min: number,
        max: number,
      },
      { descriptionKey: ref("localeKey"), step: above(0) },
    ),
    determinism: {
      ...(closed({
        engine: text(80, engineIdPattern),
        fixedTimestep: between(0.0001, 10),
        integrator: choice(...shortStepIntegrators, "implicit-euler"),
        solverIterations: integer(1, 100),
        seed: integer(0, 4294967295),
        precision: choice("float32", "float64"),
      }) as object),
      // the implicit method is stable for any step, so only it may take long ones
      oneOf: [
        {
          properties: {
            integrator: choice(...shortStepIntegrators),
            fixedTimestep: { maximum: 0.02 },
          },
        },
        { properties: { integrator: constant("implicit-euler") } },
      ],
    },
    measurement: closed(
      {
        id: ref("id"),
        labelKey: ref("localeKey"),
        quantity: choice(...Object.values(quantities).flat()),
        unit: choice(...Object.values(measurementUnits).flat()),
      },
      {
        body: ref("id"),
        node: ref("id"),
        component: ref("id"),
        joint: ref("id"),
        signal,
        key: text(140, valueKeyPattern),
      },
    ),
    case: closed({
      id: ref("id"),
      titleKey: ref("localeKey"),
      parameters: mapOf(number),
      outcomes: listOf(
        closed({
          measurement: ref("id"),
          value: number,
          tolerance: {
            ...(closed({}, { abs: atLeast(0), rel: between(0, 1) }) as object),
            minProperties: 1,
          },
        }),
        1,
        32,
      ),
    }),
  },
);
