import type { CircuitMetrics } from "../../../core/src/builders/circuit/readings.ts";
import type { LessonExpression } from "../../../core/src/lesson/lessonExpression.ts";
import type { StudioKey } from "../../i18n/studioTexts.ts";
import { significant } from "./values.ts";

/** One line of what a learner must reach: a figure, how it is compared, and with what. */
export interface GoalCondition {
  /** A metric of the builder, or `m:<measurement>` or `p:<parameter>` of the experiment. */
  metric: string;
  op: "approx" | "eq" | "le" | "ge" | "lt" | "gt";
  value: number;
  /** A second figure that takes the value's place. */
  ref: string | null;
  /** How far `approx` may be off. */
  tol: number;
}

/** A figure that conditions may name. */
export interface MetricSpec {
  unit: string;
  /** A flag is 0 or 1, a count a whole number. */
  kind: "value" | "count" | "flag";
  /** The tolerance of a new `approx` condition. */
  tol: number;
}

/** A figure that authors choose by its name. */
export interface NamedMetric extends MetricSpec {
  text: StudioKey;
}

/** The tolerance of units in which a value may be of any size. */
const exact = 1e-9;

/** How far "about" that value may be off, until the author says otherwise. */
export const usualTolerance = ({ tol }: MetricSpec, value: number): number =>
  tol === exact && value !== 0 ? significant(Math.abs(value) / 100) : tol;

const value = (unit: string, tol = exact): MetricSpec => ({ unit, kind: "value", tol });
const count: MetricSpec = { unit: "1", kind: "count", tol: 0 };
const flag: MetricSpec = { unit: "1", kind: "flag", tol: 0 };

/** For the name of a figure that the lesson doesn't have. */
export const unknownMetric = value("1");

/** The figures of a learner's circuit, in the order in which authors choose among them. */
export const circuitMetricTable: ReadonlyMap<string, NamedMetric> = new Map(
  Object.entries({
    battery_current: { text: "cm_battery_current", ...value("A") },
    battery_voltage: { text: "cm_battery_voltage", ...value("V") },
    battery_power: { text: "cm_battery_power", ...value("W") },
    equivalent_resistance: { text: "cm_equivalent_resistance", ...value("ohm", 0.001) },
    total_power_dissipated: { text: "cm_total_power_dissipated", ...value("W") },
    open_switch_voltage: { text: "cm_open_switch_voltage", ...value("V") },
    battery_count: { text: "cm_battery_count", ...count },
    resistor_count: { text: "cm_resistor_count", ...count },
    active_resistor_count: { text: "cm_active_resistor_count", ...count },
    switch_count: { text: "cm_switch_count", ...count },
    switch_open_count: { text: "cm_switch_open_count", ...count },
    switch_closed_count: { text: "cm_switch_closed_count", ...count },
    series_pair: { text: "cm_series_pair", ...flag },
    parallel_pair: { text: "cm_parallel_pair", ...flag },
  } satisfies Record<keyof CircuitMetrics, NamedMetric>),
);

export const isCircuitMetric = (name: string): boolean => circuitMetricTable.has(name);

/** How the goals of design challenges compare. */
export const comparisonOps = ["eq", "ne", "lt", "le", "gt", "ge"] as const;

const tolerances: ReadonlyMap<string, number> = new Map([
  ["s", 0.01],
  ["m", 0.01],
  ["m/s", 0.01],
  ["m/s^2", 0.01],
  ["kg", 0.01],
  ["deg", 0.5],
  // bodies even out without ever reaching the same temperature
  ["degC", 0.5],
  ["1", 0.001],
]);

/** How far a measured value of that unit may be off when a task asks for "about". */
export const defaultTolerance = (unit: string): number => tolerances.get(unit) ?? exact;

type Node = Exclude<LessonExpression, number>;
type Operation = Extract<Node, { op: unknown }>;

// Packs are read back by comparing the JSON of these trees: the order of the members matters.

function referenceNode(name: string): Node {
  if (name.startsWith("m:")) return { measure: name.slice(2) };
  if (name.startsWith("p:")) return { param: name.slice(2) };
  return { metric: name };
}

export function conditionToExpression(condition: GoalCondition): LessonExpression {
  const { metric, op, value, ref, tol } = condition;
  const left = referenceNode(metric);
  const right = ref ? referenceNode(ref) : value;
  if (op !== "approx") return { op, args: [left, right] };
  const difference: Node = right === 0 ? left : { op: "sub", args: [left, right] };
  return { op: "le", args: [{ op: "abs", args: [difference] }, tol] };
}

/** All conditions together; no condition at all is never met. */
export function conditionsToExpression(conditions: readonly GoalCondition[]): LessonExpression {
  const expressions = conditions.map(conditionToExpression);
  return expressions.length === 0
    ? 0
    : expressions.reduceRight((rest, first) => ({ op: "and", args: [first, rest] }));
}

type MetricTest = (name: string) => boolean;

/** The conditions that the expression was made of; null when it says anything else. */
export function conditionsFromExpression(
  expression: LessonExpression,
  isMetric: MetricTest = isCircuitMetric,
): GoalCondition[] | null {
  const both = operands(expression, "and", 2);
  if (both) {
    const [first, rest] = both.map(part => conditionsFromExpression(part, isMetric));
    return first && rest ? [...first, ...rest] : null;
  }
  const condition = conditionFromExpression(expression, isMetric);
  if (!condition) return null;
  const again = JSON.stringify(conditionToExpression(condition));
  return again === JSON.stringify(expression) ? [condition] : null;
}

function conditionFromExpression(
  expression: LessonExpression,
  isMetric: MetricTest,
): GoalCondition | null {
  const near = operands(expression, "le", 2);
  const inner = near && operands(near[0]!, "abs", 1)?.[0];
  if (inner !== undefined && inner !== null) {
    const tol = near?.[1];
    if (typeof tol !== "number" || !Number.isFinite(tol)) return null;
    const [left, right] = operands(inner, "sub", 2) ?? [inner, 0];
    return comparison("approx", left!, right!, tol, isMetric);
  }
  for (const op of ["eq", "le", "ge", "lt", "gt"] as const) {
    const sides = operands(expression, op, 2);
    if (sides) return comparison(op, sides[0]!, sides[1]!, 0, isMetric);
  }
  return null;
}

function comparison(
  op: GoalCondition["op"],
  left: LessonExpression,
  right: LessonExpression,
  tol: number,
  isMetric: MetricTest,
): GoalCondition | null {
  const metric = nodeReference(left, isMetric);
  if (metric === null) return null;
  if (typeof right === "number") {
    return Number.isFinite(right) ? { metric, op, value: right, ref: null, tol } : null;
  }
  const ref = nodeReference(right, isMetric);
  return ref === null ? null : { metric, op, value: 0, ref, tol };
}

function nodeReference(node: LessonExpression, isMetric: MetricTest): string | null {
  if (typeof node === "number") return null;
  const entry = Object.entries(node);
  const [kind, name] = entry[0] ?? [];
  if (entry.length !== 1 || typeof name !== "string") return null;
  const prefix = new Map([
    ["metric", ""],
    ["measure", "m:"],
    ["param", "p:"],
  ]).get(String(kind));
  const reference = prefix === undefined ? null : prefix + name;
  return reference !== null && isMetric(reference) ? reference : null;
}

/** The operands of exactly this operation. */
function operands(
  node: LessonExpression,
  op: Operation["op"],
  count: number,
): LessonExpression[] | null {
  if (typeof node === "number" || !("op" in node)) return null;
  const { args } = node;
  return node.op === op && args.length === count && Object.keys(node).length === 2 ? args : null;
}
