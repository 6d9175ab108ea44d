import { inRange, requireRange, type ValueRange } from "../designChecks.ts";
import { refuseDesign } from "../designEngine.ts";
import {
  type ControlDesign,
  type ControlPlant,
  controlLimits,
  plantQuantityUnits,
} from "./document.ts";

const gainRange: ValueRange = [1e-6, 1e6];
const timeConstantRange: ValueRange = [0.01, 1e4];
const frequencyRange: ValueRange = [0.01, 1e3];
const dampingRange: ValueRange = [0, 10];
const outputRange: ValueRange = [-1e5, 1e5];
const signalRange: ValueRange = [-1e3, 1e3];
const rateRange: ValueRange = [0.001, 1e6];
const sampleRange: ValueRange = [0.001, 10];
const timeRange: ValueRange = [0, controlLimits.duration];
const controllerRanges = {
  kp: [0, 1e5],
  ki: [0, 1e5],
  kd: [0, 1e5],
  tf: [0, 100],
} satisfies Record<string, ValueRange>;

/** Throws an `EngineError` for the first fault in a design without parameter references. */
export function validateControlDesign(design: ControlDesign): void {
  if (typeof design !== "object" || design?.kind !== "control") {
    refuseDesign("the design is not a control loop", "kind");
  }
  const { plant, controller, actuator, sensor, setpoint, disturbances = [] } = design;
  checkPlant(plant);

  if (!["open", "p", "pi", "pid"].includes(controller?.type)) {
    refuseDesign("the controller is open loop, P, PI or PID", "controller/type");
  }
  for (const [name, range] of Object.entries(controllerRanges)) {
    const value = controller[name as keyof typeof controllerRanges];
    if (value !== undefined) {
      requireRange(value, range, `the controller's ${name} is`, `controller/${name}`);
    }
  }
  if (controller.bias !== undefined && !inRange(controller.bias, signalRange)) {
    refuseDesign("the controller's bias is within the actuator's range", "controller/bias");
  }
  if (controller.antiWindup !== undefined && typeof controller.antiWindup !== "boolean") {
    refuseDesign("anti-windup is on or off", "controller/antiWindup");
  }

  const limited = inRange(actuator?.min, signalRange) && inRange(actuator.max, signalRange);
  if (!limited || actuator.min >= actuator.max) {
    refuseDesign("the actuator needs limits min < max (%)", "actuator");
  }
  if (actuator.rate !== undefined && !inRange(actuator.rate, rateRange)) {
    refuseDesign("the actuator's rate limit is above 0 (%/s)", "actuator/rate");
  }
  if (!inRange(sensor?.sample, sampleRange)) {
    refuseDesign("the sensor needs a sample time of 0.001 to 10 s", "sensor/sample");
  }

  const tooMany = (list: unknown, limit: number) => Array.isArray(list) && list.length > limit;
  if (
    !Array.isArray(setpoint) ||
    setpoint.length < 1 ||
    tooMany(setpoint, controlLimits.setpoint)
  ) {
    refuseDesign(
      `1 to ${controlLimits.setpoint} set-point steps`,
      "setpoint",
      tooMany(setpoint, controlLimits.setpoint) ? "limit_exceeded" : "invalid_design",
    );
  }
  let previous = -1;
  setpoint.forEach((step, i) => {
    const valid = inRange(step?.t, timeRange) && inRange(step.value, outputRange);
    if (!valid || step.t <= previous) {
      refuseDesign("set-point steps are in time order, each with a value", `setpoint/${i}`);
    }
    previous = step.t;
  });
  if (setpoint[0]!.t !== 0) refuseDesign("the set point starts at time 0", "setpoint/0/t");

  if (!Array.isArray(disturbances) || tooMany(disturbances, controlLimits.disturbances)) {
    refuseDesign(
      `at most ${controlLimits.disturbances} disturbances`,
      "disturbances",
      Array.isArray(disturbances) ? "limit_exceeded" : "invalid_design",
    );
  }
  disturbances.forEach((disturbance, i) => {
    const { t, value, at } = disturbance ?? {};
    if (
      !inRange(t, timeRange) ||
      !inRange(value, outputRange) ||
      !["input", "output"].includes(at)
    ) {
      refuseDesign(
        "a disturbance has a time, a value and acts at the plant's input or output",
        `disturbances/${i}`,
      );
    }
  });
}

function checkPlant(plant: ControlPlant): void {
  const { type, quantity, gain, tau, wn, zeta, rest, start, min, max } = plant ?? {};
  if (!["first", "second", "integrator", "motor"].includes(type)) {
    refuseDesign("the plant is of first or second order, an integrator or a motor", "plant/type");
  }
  if (!Object.hasOwn(plantQuantityUnits, quantity)) {
    refuseDesign(
      "the plant's quantity is a temperature, a level, a position or an angle",
      "plant/quantity",
    );
  }
  if (!inRange(gain, gainRange)) {
    refuseDesign("the plant's gain is above 0 (at most 1e6)", "plant/gain");
  }
  if ((type === "first" || type === "motor") && !inRange(tau, timeConstantRange)) {
    refuseDesign("this plant needs a time constant of 0.01 to 10000 s", "plant/tau");
  }
  if (type === "second" && !inRange(wn, frequencyRange)) {
    refuseDesign(
      "a second-order plant needs a natural frequency of 0.01 to 1000 rad/s",
      "plant/wn",
    );
  }
  if (type === "second" && !inRange(zeta, dampingRange)) {
    refuseDesign("a second-order plant needs a damping ratio of 0 to 10", "plant/zeta");
  }
  for (const [name, value] of Object.entries({ rest, start })) {
    if (value !== undefined && !inRange(value, outputRange)) {
      refuseDesign(`the plant's '${name}' is a number within 1e5`, `plant/${name}`);
    }
  }
  if (min === undefined && max === undefined) return;
  const first = start ?? rest ?? 0;
  const limited = inRange(min, outputRange) && inRange(max, outputRange) && min < max;
  if (!limited || first < min || first > max) {
    refuseDesign("the plant's range needs min < max around its start", "plant");
  }
}
