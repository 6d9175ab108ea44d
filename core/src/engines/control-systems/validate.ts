import { inRange, outside, rangeText, requireRange, type ValueRange } from "../designChecks.ts";
import { fromEachThing, requireDesignLists } from "../designLists.ts";
import {
  type ControlDesign,
  type ControlPlant,
  controlLimits,
  controlLists,
  plantQuantityUnits,
} from "./document.ts";
import { refuseControl } from "./refusals.ts";

const gainRange: ValueRange = [1e-6, 1e6];
const timeConstantRange: ValueRange = [0.01, 1e4];
const frequencyRange: ValueRange = [0.01, 1e3];
const dampingRange: ValueRange = [0, 10];
const outputRange: ValueRange = [-1e5, 1e5];
const signalRange: ValueRange = [-1e3, 1e3];
const rateRange: ValueRange = [0.001, 1e6];
const sampleRange: ValueRange = [0.001, 10];
const timeRange: ValueRange = [0, controlLimits.duration];
const stepsRange: ValueRange = [controlLists.setpoint.least, controlLists.setpoint.most];
const controllerRanges = {
  kp: [0, 1e5],
  ki: [0, 1e5],
  kd: [0, 1e5],
  tf: [0, 100],
} satisfies Record<string, ValueRange>;

/** Throws an `EngineError` for the first fault in a design without parameter references. */
export function validateControlDesign(design: ControlDesign): void {
  if (typeof design !== "object" || design?.kind !== "control") {
    refuseControl("the design is not a control loop", "kind");
  }
  const { plant, controller, actuator, sensor, setpoint, disturbances = [] } = design;
  checkPlant(plant);

  if (!["open", "p", "pi", "pid"].includes(controller?.type)) {
    refuseControl("the controller is open loop, P, PI or PID", "controller/type");
  }
  for (const [name, range] of Object.entries(controllerRanges)) {
    const value = controller[name as keyof typeof controllerRanges];
    if (value !== undefined) {
      requireRange(value, range, `the controller's ${name} is`, `controller/${name}`);
    }
  }
  if (controller.bias !== undefined && !inRange(controller.bias, signalRange)) {
    refuseControl(
      "the controller's bias is within the actuator's range",
      "controller/bias",
      outside(signalRange),
    );
  }
  if (controller.antiWindup !== undefined && typeof controller.antiWindup !== "boolean") {
    refuseControl("anti-windup is on or off", "controller/antiWindup");
  }

  const limited = inRange(actuator?.min, signalRange) && inRange(actuator.max, signalRange);
  if (!limited || actuator.min >= actuator.max) {
    refuseControl("the actuator needs limits min < max (%)", "actuator", "actuatorLimits");
  }
  if (actuator.rate !== undefined && !inRange(actuator.rate, rateRange)) {
    refuseControl(
      "the actuator's rate limit is above 0 (%/s)",
      "actuator/rate",
      outside(rateRange),
    );
  }
  if (!inRange(sensor?.sample, sampleRange)) {
    refuseControl(
      "the sensor needs a sample time of 0.001 to 10 s",
      "sensor/sample",
      outside(sampleRange),
    );
  }

  if (!Array.isArray(setpoint) || !inRange(setpoint.length, stepsRange)) {
    refuseControl(
      `${rangeText(stepsRange)} set-point steps`,
      "setpoint",
      outside(stepsRange),
      Array.isArray(setpoint) && setpoint.length > 0 ? "limit_exceeded" : "invalid_design",
    );
  }
  const { most } = controlLists.disturbances;
  if (!Array.isArray(disturbances) || disturbances.length > most) {
    refuseControl(
      `at most ${most} disturbances`,
      "disturbances",
      { reason: "tooMany", most },
      Array.isArray(disturbances) ? "limit_exceeded" : "invalid_design",
    );
  }
  requireDesignLists(design, controlLists);
  let previous = -1;
  fromEachThing<ControlDesign, void>(design, {
    setpoint(step, place) {
      const valid = inRange(step?.t, timeRange) && inRange(step.value, outputRange);
      if (!valid || step.t <= previous) {
        const refusal = "set-point steps are in time order, each with a value";
        refuseControl(refusal, place, valid ? "timeOrder" : "value");
      }
      if (previous < 0 && step.t !== 0) {
        refuseControl("the set point starts at time 0", `${place}/t`, "timeOrder");
      }
      previous = step.t;
    },
    disturbances(disturbance, place) {
      const { t, value, at } = disturbance ?? {};
      const timed = inRange(t, timeRange) && inRange(value, outputRange);
      if (!timed || !["input", "output"].includes(at)) {
        refuseControl(
          "a disturbance has a time, a value and acts at the plant's input or output",
          place,
        );
      }
    },
  });
}

function checkPlant(plant: ControlPlant): void {
  const { type, quantity, gain, tau, wn, zeta, rest, start, min, max } = plant ?? {};
  if (!["first", "second", "integrator", "motor"].includes(type)) {
    refuseControl("the plant is of first or second order, an integrator or a motor", "plant/type");
  }
  if (!Object.hasOwn(plantQuantityUnits, quantity)) {
    refuseControl(
      "the plant's quantity is a temperature, a level, a position or an angle",
      "plant/quantity",
    );
  }
  if (!inRange(gain, gainRange)) {
    refuseControl("the plant's gain is above 0 (at most 1e6)", "plant/gain", outside(gainRange));
  }
  if ((type === "first" || type === "motor") && !inRange(tau, timeConstantRange)) {
    refuseControl(
      "this plant needs a time constant of 0.01 to 10000 s",
      "plant/tau",
      outside(timeConstantRange),
    );
  }
  if (type === "second" && !inRange(wn, frequencyRange)) {
    refuseControl(
      "a second-order plant needs a natural frequency of 0.01 to 1000 rad/s",
      "plant/wn",
      outside(frequencyRange),
    );
  }
  if (type === "second" && !inRange(zeta, dampingRange)) {
    refuseControl(
      "a second-order plant needs a damping ratio of 0 to 10",
      "plant/zeta",
      outside(dampingRange),
    );
  }
  for (const [name, value] of Object.entries({ rest, start })) {
    if (value !== undefined && !inRange(value, outputRange)) {
      refuseControl(
        `the plant's '${name}' is a number within 1e5`,
        `plant/${name}`,
        outside(outputRange),
      );
    }
  }
  if (min === undefined && max === undefined) return;
  const first = start ?? rest ?? 0;
  const limited = inRange(min, outputRange) && inRange(max, outputRange) && min < max;
  if (!limited || first < min || first > max) {
    refuseControl("the plant's range needs min < max around its start", "plant", "minBelowMax");
  }
}
