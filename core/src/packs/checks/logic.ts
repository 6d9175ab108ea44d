import { type Bindable, throughBinding } from "../../documents/common.ts";
import type {
  LogicComponent,
  LogicComponentType,
  LogicDocument,
  LogicPort,
} from "../../documents/logic.ts";
import { halfPeriodTicks } from "../../engines/digital-logic/circuit.ts";
import { loopText, orderGates } from "../../engines/digital-logic/gateOrder.ts";
import { hasInputCount, isGate, logicPorts } from "../../engines/digital-logic/ports.ts";
import type { PackReview } from "./review.ts";

/** The engine feature that a component type needs. */
const featureOf = (type: LogicComponentType) => (type === "dff" ? "d-flip-flop" : type);

const kindsOf = new Map<string, readonly string[]>([
  ["input", ["switch", "button", "sensor"]],
  ["output", ["lamp", "siren"]],
]);

export function checkLogicDocument(review: PackReview): void {
  const { logic, experiment, manifest } = review.pack;
  if (!logic) return;
  const { components, wires, schedule = [] } = logic;
  const features = review.offeredFeatures();

  const ids = new Set<string>();
  components.forEach((component, i) => {
    const where = `logic#/components/${i}`;
    const { id, type } = component;
    review.uniqueIds([{ id }], "component", () => where, ids);
    const feature = featureOf(type);
    if (!features.includes(feature)) {
      const message = `component type ${type} needs the engine feature '${feature}' in the engine requirement`;
      review.report("LOGIC_FEATURE", message, `${where}/type`);
    }
    checkSettings(review, component, where);
  });

  const driven = checkWires(review, logic, ids);
  for (const { id, type, inputs } of components) {
    for (const port of logicPorts(type, inputs).in) {
      if (driven.has(`${id}.${port}`)) continue;
      review.report("LOGIC_UNCONNECTED", `input ${id}.${port} has no wire`, "logic#/wires");
    }
  }
  checkLoops(review, logic);

  schedule.forEach(({ at, input }, i) => {
    const where = `logic#/schedule/${i}`;
    const component = components.find(({ id }) => id === input);
    if (!component) {
      review.report("REF_UNKNOWN", `input '${input}' does not exist`, `${where}/input`);
    } else if (component.type !== "input") {
      const message = `'${input}' is a ${component.type}; only inputs change on a schedule`;
      review.report("LOGIC_SCHEDULE", message, `${where}/input`);
    }
    checkField(review, at, "s", `${where}/at`);
    review.range(at, 0, 3600, "a scheduled time", `${where}/at`);
  });
  if (schedule.length > 0 && !features.includes("timed-inputs")) {
    const message =
      "timed input changes need the engine feature 'timed-inputs' in the engine requirement";
    review.report("LOGIC_FEATURE", message, "logic#/schedule");
  }

  if (experiment.determinism.integrator !== "discrete") {
    const message = "a logic circuit runs with integrator 'discrete'";
    review.report("LOGIC_INTEGRATOR", message, "experiment#/determinism/integrator");
  }
  const { maxLogicComponents, maxLogicWires } = manifest.resources;
  const { length } = components;
  review.declared(length, maxLogicComponents, `logic components: ${length}`);
  review.declared(wires.length, maxLogicWires, `logic wires: ${wires.length}`);
}

function checkField(review: PackReview, field: Bindable, unit: string, where: string): void {
  if (review.isDeclared(field, where)) review.unit(field, unit, where);
}

function checkSettings(review: PackReview, component: LogicComponent, where: string): void {
  const { type, inputs, initial, periodSeconds, kind } = component;
  const refuse = (message: string, place = where) =>
    review.report("LOGIC_COMPONENT", message, place);
  if (inputs !== undefined && !hasInputCount(type)) {
    refuse("only and, or and xor gates have a number of inputs", `${where}/inputs`);
  }
  if (initial !== undefined && type !== "input" && type !== "dff") {
    refuse("only inputs and flip-flops have an initial value", `${where}/initial`);
  }
  if (type === "clock" && periodSeconds === undefined) refuse("a clock needs periodSeconds");
  if (type !== "clock" && periodSeconds !== undefined) refuse("only clocks have a period");
  if (kind !== undefined && !kindsOf.get(type)?.includes(kind)) {
    refuse(`kind '${kind}' does not fit a ${type}`, `${where}/kind`);
  }
  if (initial !== undefined) {
    checkField(review, initial, "1", `${where}/initial`);
    review.range(initial, 0, 1, "an initial bit", `${where}/initial`);
  }
  if (periodSeconds !== undefined) checkPeriod(review, periodSeconds, `${where}/periodSeconds`);
}

/** The engine counts half periods in whole ticks. */
function checkPeriod(review: PackReview, period: Bindable, where: string): void {
  checkField(review, period, "s", where);
  const dt = review.pack.experiment.determinism.fixedTimestep;
  if (possiblePeriods(review, period).every(value => halfPeriodTicks(value, dt) !== null)) return;
  const message = `a clock period must be an even number of time steps (multiples of ${2 * dt} s) for every value it can take`;
  review.report("LOGIC_CLOCK", message, where);
}

/** Checking the ends, the default and the first step covers all values that a control can set. */
function possiblePeriods(review: PackReview, period: Bindable): number[] {
  if (typeof period === "number") return [period];
  const parameter = review.parameters.get(period.$param);
  if (!parameter) return [];
  const { min, max, default: initial, step } = parameter;
  const values = [min, max, initial, ...(step === undefined ? [] : [min + step])];
  return values.map(value => throughBinding(period, value));
}

/** Checks the wires. Returns the id of each connected input port's wire, by "component.port". */
function checkWires(
  review: PackReview,
  { components, wires }: LogicDocument,
  ids: Set<string>,
): Map<string, string> {
  const byId = new Map(components.map(component => [component.id, component]));
  const driven = new Map<string, string>();
  wires.forEach(({ id, from, to }, i) => {
    const where = `logic#/wires/${i}`;
    review.uniqueIds([{ id }], "wire", () => where, ids);
    const ends = [
      ["from", "out", "output", from],
      ["to", "in", "input", to],
    ] as const;
    const unknown = ends.filter(([, , , { component }]) => !byId.has(component));
    for (const [end, , , { component }] of unknown) {
      review.report("REF_UNKNOWN", `component '${component}' does not exist`, `${where}/${end}`);
    }
    if (unknown.length > 0) return;
    for (const [end, direction, word, { component, port }] of ends) {
      const { type, inputs } = byId.get(component)!;
      const ports = logicPorts(type, inputs)[direction];
      if (ports.includes(port)) continue;
      const message = `'${component}.${port}' is not an ${word} port of a ${type} (${word}s: ${ports.join(", ") || "none"})`;
      review.report("LOGIC_PORT", message, `${where}/${end}`);
    }
    const input = portName(to);
    const earlier = driven.get(input);
    if (earlier !== undefined) {
      const message = `input ${input} has two wires (${earlier} and ${id}): two outputs would fight`;
      review.report("LOGIC_DRIVER", message, where);
    }
    driven.set(input, id);
  });
  return driven;
}

const portName = ({ component, port }: LogicPort) => `${component}.${port}`;

function checkLoops(review: PackReview, { components, wires }: LogicDocument): void {
  const gates = components.filter(({ type }) => isGate(type)).map(({ id }) => id);
  const index = new Map(gates.map((id, i) => [id, i]));
  const fed: number[][] = gates.map(() => []);
  for (const { from, to } of wires) {
    const [source, target] = [index.get(from.component), index.get(to.component)];
    if (source !== undefined && target !== undefined) fed[source]!.push(target);
  }
  // ordered against the signal, so that the loop starts with the gate that comes first in the
  // document
  const loop = orderGates(fed).loop?.reverse();
  if (!loop) return;
  const message = `${loopText(loop.map(gate => gates[gate]!))}: feedback needs a flip-flop`;
  review.report("LOGIC_LOOP", message, "logic#/wires");
}
