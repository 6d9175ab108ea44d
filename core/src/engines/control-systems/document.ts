import { boolean, choice, closed, constant, type Members, ref } from "../../documents/common.ts";
import { type DesignLists, listMembers } from "../designLists.ts";

/**
 * One sampled feedback loop: a plant, its sensor, controller and actuator, the set value over time
 * and what disturbs it. Q below is the unit of the plant's quantity. This is the form the engine
 * gets, with a number in the place of every parameter reference.
 */
export interface ControlDesign {
  schemaVersion: "0.1";
  kind: "control";
  plant: ControlPlant;
  /** The time between two samples in seconds, a whole number of time steps. */
  sensor: { sample: number };
  controller: ControlController;
  actuator: ControlActuator;
  /** From time `t` on the set value is `value`, in Q. */
  setpoint: { t: number; value: number }[];
  disturbances?: ControlDisturbance[];
}

/** A motor is a first-order lag of the rate, integrated. */
export type PlantType = "first" | "second" | "integrator" | "motor";
export type PlantQuantity = "temperature" | "level" | "position" | "angle";

/** The unit of each quantity, Q above. */
export const plantQuantityUnits: Readonly<Record<PlantQuantity, string>> = {
  temperature: "degC",
  level: "cm",
  position: "mm",
  angle: "deg",
};

export interface ControlPlant {
  type: PlantType;
  quantity: PlantQuantity;
  nameKey?: string;
  /** Steady Q per % of the actuator's signal; of an integrator or a motor, Q per second. */
  gain: number;
  /** The time constant in seconds of a first-order plant or a motor. */
  tau?: number;
  /** The natural frequency in rad/s of a second-order plant. */
  wn?: number;
  /** The damping ratio of a second-order plant. */
  zeta?: number;
  /** The output with the actuator at 0 %; 0 when absent. */
  rest?: number;
  /** The output at the start; `rest` when absent. */
  start?: number;
  /** Limits that the output never passes, such as an empty and a full tank. */
  min?: number;
  max?: number;
}

export type ControllerType = "open" | "p" | "pi" | "pid";

export interface ControlController {
  type: ControllerType;
  kp?: number;
  /** 1/s */
  ki?: number;
  /** Seconds. */
  kd?: number;
  /** The time constant of the derivative's filter in seconds; 0 for none. */
  tf?: number;
  /** Added to the output in %; all that an open loop puts out. */
  bias?: number;
  /** Stops integrating while the output is saturated. */
  antiWindup?: boolean;
}

export interface ControlActuator {
  /** Limits of the signal in %. */
  min: number;
  max: number;
  /** The largest change in % per second. */
  rate?: number;
}

/** A constant that is added from time `t` on: % at the plant's input, Q at its output. */
export interface ControlDisturbance {
  t: number;
  value: number;
  at: "input" | "output";
  nameKey?: string;
}

export const controlLimits = {
  /** Seconds of a run. */
  duration: 1200,
} as const;

export const controlLists = {
  setpoint: { item: closed({ t: ref("num"), value: ref("num") }), least: 1, most: 8 },
  disturbances: {
    item: closed(
      { t: ref("num"), value: ref("num"), at: choice("input", "output") },
      { nameKey: ref("localeKey") },
    ),
    most: 8,
    optional: true,
  },
} as const satisfies DesignLists<ControlDesign>;

const lists = listMembers(controlLists);

/** The `control` definition of the design schema. */
export const controlDefinitions: Members = {
  control: closed(
    {
      schemaVersion: constant("0.1"),
      kind: constant("control"),
      plant: closed(
        {
          type: choice("first", "second", "integrator", "motor"),
          quantity: choice("temperature", "level", "position", "angle"),
          gain: ref("num"),
        },
        {
          nameKey: ref("localeKey"),
          tau: ref("num"),
          wn: ref("num"),
          zeta: ref("num"),
          rest: ref("num"),
          start: ref("num"),
          min: ref("num"),
          max: ref("num"),
        },
      ),
      sensor: closed({ sample: ref("num") }),
      controller: closed(
        { type: choice("open", "p", "pi", "pid") },
        {
          kp: ref("num"),
          ki: ref("num"),
          kd: ref("num"),
          tf: ref("num"),
          bias: ref("num"),
          antiWindup: boolean,
        },
      ),
      actuator: closed({ min: ref("num"), max: ref("num") }, { rate: ref("num") }),
      ...lists.required,
    },
    lists.optional,
  ),
};
