/*
 * Turns a learner's circuit into the numbers that a challenge's check refers to by name. The list
 * of names also fixes the result's type, so a new name needs a value in the function as well.
 * Counts rest on the compiler's list of used parts, while wires are read from the design itself.
 */
import type { LogicDesign } from "../../lesson/builderTasks.ts";
import { clockPeriodOf, type LogicCompileResult } from "./compile.ts";
import { type LogicOffer, logicGateTypes, logicInputTypes, logicOutputTypes } from "./offer.ts";

/** The figures of a learner's circuit that a challenge's check may use. */
export const logicMetricNames = [
  "part_count",
  "wire_count",
  "input_count",
  "output_count",
  "gate_count",
  "and_count",
  "or_count",
  "not_count",
  "xor_count",
  "dff_count",
  "clock_count",
  "feedback_count",
  "clock_period",
  "max_fanout",
] as const;
export type LogicMetrics = Record<(typeof logicMetricNames)[number], number>;

/** Counts only the parts that a wire touches. */
export function logicBuilderMetrics(
  design: LogicDesign,
  compiled: LogicCompileResult,
  offer: LogicOffer,
): LogicMetrics {
  const parts = design.parts.flatMap(part => {
    const entry = compiled.used.includes(part.id) ? offer.byId.get(part.item) : undefined;
    return entry ? [{ part, entry }] : [];
  });
  const count = (...types: readonly string[]) =>
    parts.filter(({ entry }) => types.includes(entry.type)).length;
  // Parts without a period drop out here; of clocks with 0.2 and 0.4 s, the result reports 0.2.
  const periods = parts.flatMap(({ part, entry }) => clockPeriodOf(part, entry) ?? []);
  const wiresFrom = new Map<string, number>();
  for (const { from } of design.wires) {
    // The key includes the port, so q and nq of one flip-flop are counted apart.
    const port = `${from.part}.${from.port}`;
    wiresFrom.set(port, (wiresFrom.get(port) ?? 0) + 1);
  }
  // Without a clock the period is NaN, which equals no number. The 0 given to Math.max prevents
  // -Infinity when there are no wires.
  return {
    part_count: parts.length,
    wire_count: design.wires.length,
    input_count: count(...logicInputTypes),
    output_count: count(...logicOutputTypes),
    gate_count: count(...logicGateTypes),
    and_count: count("and"),
    or_count: count("or"),
    not_count: count("not"),
    xor_count: count("xor"),
    dff_count: count("dff"),
    clock_count: count("clock"),
    feedback_count: compiled.issues.find(({ code }) => code === "feedback")?.data?.loops ?? 0,
    clock_period: periods.length > 0 ? Math.min(...periods) : Number.NaN,
    max_fanout: Math.max(0, ...wiresFrom.values()),
  };
}
