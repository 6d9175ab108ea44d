import { designKinds } from "../../designs/installed.ts";
import {
  type Measurement,
  measurementUnits,
  parameterUnits,
  quantities,
} from "../../documents/experiment.ts";
import { logicSignalExists } from "../../run/logicSignals.ts";
import { idsOf, interval, type PackReview } from "./review.ts";

const inf = Number.POSITIVE_INFINITY;
const integratorPlace = "experiment#/determinism/integrator";

export function checkParameters(review: PackReview): void {
  const seen = new Set<string>();
  review.pack.experiment.parameters.forEach(({ id, min, max, default: initial }, i) => {
    const where = `experiment#/parameters/${i}`;
    review.uniqueIds([{ id }], "parameter", () => where, seen);
    if (min >= max) review.report("PARAM_RANGE", "min must be lower than max", where);
    else if (initial < min || initial > max) {
      review.report("PARAM_DEFAULT", `default ${initial} is outside ${interval(min, max)}`, where);
    }
  });
}

export function checkParameterReferences(review: PackReview): void {
  const { scene, experiment, design } = review.pack;
  review.allDeclared(scene, "scene#");
  review.allDeclared(experiment.stop, "experiment#/stop");
  if (design) review.allDeclared(design, "design#");
}

export function checkStop(review: PackReview): void {
  const { experiment, manifest, scene, logic } = review.pack;
  const { engine } = experiment.determinism;
  if (!manifest.compat.requiredEngines.some(({ id }) => id === engine)) {
    const message = "determinism.engine is not in compat.requiredEngines";
    review.report("ENGINE_UNDECLARED", message, "experiment#/determinism/engine");
  }
  if (!experiment.stop.some(({ type }) => type === "time")) {
    const message = "a 'time' stop condition is required so every run terminates";
    review.report("STOP_NO_TIME_CAP", message, "experiment#/stop");
  }

  const bodies = idsOf(scene.bodies);
  const checkBody = (body: string, where: string) => {
    if (!bodies.has(body)) {
      review.report("REF_UNKNOWN", `body '${body}' does not exist`, `${where}/body`);
    }
  };
  experiment.stop.forEach((condition, i) => {
    const where = `experiment#/stop/${i}`;
    switch (condition.type) {
      case "time": {
        const { seconds } = condition;
        if (typeof seconds === "number") break;
        review.needsFormat("0.4", "a parameter-bound run time", `${where}/seconds`);
        review.unit(seconds, "s", `${where}/seconds`);
        review.range(seconds, 1e-9, 3600, "run time", `${where}/seconds`);
        break;
      }
      case "speed_below":
        review.needsFormat("0.2", "stop condition speed_below", where, " or newer");
        checkBody(condition.body, where);
        break;
      case "signal": {
        const { signal } = condition;
        review.needsFormat("0.5", "stop condition 'signal'", where);
        if (!logic || !logicSignalExists(logic, signal)) {
          const message = `logic signal '${signal}' does not exist`;
          review.report("REF_UNKNOWN", message, `${where}/signal`);
        }
        break;
      }
      case "distance_traveled":
        checkBody(condition.body, where);
        review.unit(condition.distance, "m", `${where}/distance`);
        review.range(condition.distance, 1e-9, inf, "stop distance", `${where}/distance`);
    }
  });
}

export function checkMeasurements(review: PackReview): void {
  const bodies = idsOf(review.pack.scene.bodies);
  review.pack.experiment.measurements.forEach((measurement, i) => {
    const where = `experiment#/measurements/${i}`;
    const { body, quantity, unit, key } = measurement;
    if (body !== undefined && !bodies.has(body)) {
      review.report("REF_UNKNOWN", `body '${body}' does not exist`, `${where}/body`);
    }
    if (includes(quantities.node, quantity)) {
      checkElectrical(review, measurement, "node", where);
    } else if (includes(quantities.component, quantity)) {
      checkElectrical(review, measurement, "component", where);
    }
    if (includes(measurementUnits["0.4"], unit)) {
      review.needsFormat("0.4", `unit '${unit}'`, `${where}/unit`);
    } else if (includes(measurementUnits["0.5"], unit)) {
      review.needsFormat("0.5", `measurement unit '${unit}'`, `${where}/unit`);
    } else if (includes(measurementUnits["0.6"], unit)) {
      review.needsFormat("0.6", `unit '${unit}'`, `${where}/unit`);
    }
    if (quantity === "design_value") checkDesignValue(review, measurement, where);
    else if (key !== undefined) {
      const message = `'key' belongs to design_value, not ${quantity}`;
      review.report("MEASUREMENT_TARGET", message, `${where}/key`);
    }
    if (includes(quantities.signal, quantity)) checkLogical(review, measurement, where);
    if (includes(quantities.joint, quantity)) checkJoint(review, measurement, where);
  });
}

/**
 * Returns the id of what is measured. Reports a quantity that is too new for the pack or lacks that
 * id.
 */
function targetOf(
  review: PackReview,
  measurement: Measurement,
  member: "node" | "component" | "joint" | "signal" | "key",
  format: string,
  where: string,
): string | undefined {
  const { quantity, [member]: target } = measurement;
  review.needsFormat(format, `quantity ${quantity}`, where);
  if (target === undefined) {
    review.report("MEASUREMENT_TARGET", `quantity ${quantity} needs a '${member}'`, where);
  }
  return target;
}

function checkElectrical(
  review: PackReview,
  measurement: Measurement,
  member: "node" | "component",
  where: string,
): void {
  const target = targetOf(review, measurement, member, "0.3", where);
  const items = review.pack.circuit?.[`${member}s`];
  if (target !== undefined && !idsOf(items).has(target)) {
    const message = `circuit ${member} '${target}' does not exist`;
    review.report("REF_UNKNOWN", message, `${where}/${member}`);
  }
}

function checkDesignValue(review: PackReview, measurement: Measurement, where: string): void {
  const key = targetOf(review, measurement, "key", "0.6", where);
  if (key === undefined) return;
  const { design } = review.pack;
  const rules = design && designKinds.get(design.kind);
  if (!rules) {
    const message = "design_value needs a design document (entry.design)";
    review.report("REF_UNKNOWN", message, `${where}/key`);
    return;
  }
  const value = rules.value(design, key);
  if (!value) {
    const message = `a ${design.kind} design reports no value '${key}'`;
    review.report("REF_UNKNOWN", message, `${where}/key`);
  } else {
    checkUnit(review, measurement, key, value.unit, where);
  }
}

/** Reports a measurement in any other than the quantity's own unit. */
function checkUnit(
  review: PackReview,
  { unit }: Measurement,
  what: string,
  own: string,
  where: string,
): void {
  if (unit === own) return;
  review.report("UNIT_MISMATCH", `${what} is measured in '${own}', not '${unit}'`, `${where}/unit`);
}

function checkLogical(review: PackReview, measurement: Measurement, where: string): void {
  const { quantity } = measurement;
  const { logic } = review.pack;
  const signal = targetOf(review, measurement, "signal", "0.5", where);
  if (signal !== undefined && !(logic && logicSignalExists(logic, signal))) {
    review.report("REF_UNKNOWN", `logic signal '${signal}' does not exist`, `${where}/signal`);
  }
  const isTime = quantity === "logic_high_time" || quantity === "logic_first_high";
  checkUnit(review, measurement, quantity, isTime ? "s" : "1", where);
}

function checkJoint(review: PackReview, measurement: Measurement, where: string): void {
  const { quantity } = measurement;
  const id = targetOf(review, measurement, "joint", "0.4", where);
  if (id === undefined) return;
  const joint = review.pack.mechanism?.joints.find(candidate => candidate.id === id);
  if (!joint) {
    review.report("REF_UNKNOWN", `mechanism joint '${id}' does not exist`, `${where}/joint`);
  } else if (joint.type === "fixed") {
    const message = `a fixed joint does not move: ${quantity} of '${id}' is always 0`;
    review.report("MEASUREMENT_TARGET", message, `${where}/joint`);
  } else {
    const coordinate = joint.type === "revolute" ? "deg" : "m";
    const rate = { joint_velocity: "/s", joint_acceleration: "/s^2" }[quantity as string] ?? "";
    const what = `${quantity} of a ${joint.type} joint`;
    checkUnit(review, measurement, what, coordinate + rate, where);
  }
}

/**
 * This check and the three after it are separate, because their problems must come at different
 * places in the pack's report.
 */
export function checkNewIntegrators(review: PackReview): void {
  checkIntegrator(review, "discrete", "0.5");
  checkIntegrator(review, "implicit-euler", "0.6");
}

export function checkMechanismFormat(review: PackReview): void {
  checkIntegrator(review, "kinematic", "0.4");
  checkParameterUnits(review, "0.4");
}

export function checkCircuitFormat(review: PackReview): void {
  checkIntegrator(review, "static", "0.3");
  checkParameterUnits(review, "0.3");
}

export function checkDesignFormat(review: PackReview): void {
  checkParameterUnits(review, "0.6");
}

function checkIntegrator(review: PackReview, integrator: string, version: string): void {
  if (review.pack.experiment.determinism.integrator === integrator) {
    review.needsFormat(version, `integrator '${integrator}'`, integratorPlace);
  }
}

function checkParameterUnits(review: PackReview, version: "0.3" | "0.4" | "0.6"): void {
  review.pack.experiment.parameters.forEach(({ unit }, i) => {
    if (includes(parameterUnits[version], unit)) {
      review.needsFormat(version, `unit '${unit}'`, `experiment#/parameters/${i}`);
    }
  });
}

export function checkExpectedCases(review: PackReview): void {
  const { measurements, expected } = review.pack.experiment;
  const measurementIds = idsOf(measurements);
  expected.forEach(({ parameters, outcomes }, i) => {
    const where = `experiment#/expected/${i}`;
    for (const [name, value] of Object.entries(parameters)) {
      const parameter = review.parameters.get(name);
      if (!parameter) {
        const message = `case sets undeclared parameter '${name}'`;
        review.report("PARAM_UNDECLARED", message, `${where}/parameters/${name}`);
      } else if (value < parameter.min || value > parameter.max) {
        const range = interval(parameter.min, parameter.max);
        const message = `value ${value} of '${name}' is outside ${range}`;
        review.report("PARAM_RANGE", message, `${where}/parameters/${name}`);
      }
    }
    for (const { measurement } of outcomes) {
      if (!measurementIds.has(measurement)) {
        review.report("REF_UNKNOWN", `measurement '${measurement}' is not defined`, where);
      }
    }
  });
}

function includes(list: readonly string[], item: string): boolean {
  return list.includes(item);
}
