import type { LessonPack } from "../lesson/pack.ts";
import type { ClientOptions } from "../protocol/client.ts";
import { entryOf } from "../protocol/entries.ts";
import { VornError } from "../protocol/error.ts";
import type { EngineRegistry } from "../protocol/registry.ts";
import type { ParameterValues } from "./resolve.ts";
import { type RunRecord, RunSession } from "./session.ts";

export interface ExpectedCaseResult {
  id: string;
  titleKey: string;
  parameters: ParameterValues;
  stopReason: RunRecord["stopReason"];
  ticks: number;
  outcomes: OutcomeResult[];
  pass: boolean;
  record: RunRecord;
}

export interface OutcomeResult {
  measurement: string;
  expected: number;
  measured: number;
  tolerance: { abs?: number; rel?: number };
  /** The largest difference that the tolerance allows. */
  allowed: number;
  pass: boolean;
}

/** Runs the experiment with an expected case's parameters and compares what it measures. */
export function runExpectedCase(
  pack: LessonPack,
  registry: EngineRegistry,
  caseId: string,
  options: ClientOptions = {},
): ExpectedCaseResult {
  const expected = pack.experiment.expected.find(({ id }) => id === caseId);
  if (!expected) {
    throw new VornError("CASE_UNKNOWN", `the experiment has no expected case '${caseId}'`);
  }
  const session = new RunSession(pack, registry, expected.parameters, options);
  session.run();
  const measurements = session.measurements();
  const outcomes = expected.outcomes.map(({ measurement, value, tolerance }): OutcomeResult => {
    const allowed = Math.max(tolerance.abs ?? 0, (tolerance.rel ?? 0) * Math.abs(value));
    const measured = entryOf(measurements, measurement) ?? Number.NaN;
    const pass = isNear(measured, value, allowed);
    return { measurement, expected: value, measured, tolerance, allowed, pass };
  });
  const record = session.record();
  session.reset();
  return {
    id: expected.id,
    titleKey: expected.titleKey,
    parameters: session.parameters,
    stopReason: record.stopReason,
    ticks: record.ticks,
    outcomes,
    pass: outcomes.every(({ pass }) => pass),
    record,
  };
}

/** Whether a result is off by no more than allowed. 1.98 is 1 % off 2, though not to the last digit. */
export function isNear(measured: number, expected: number, allowed: number): boolean {
  return Math.abs(measured - expected) <= allowed + 1e-12 * Math.abs(expected);
}
