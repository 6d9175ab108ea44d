import type { LogicDocument } from "../../documents/logic.ts";
import type { LogicChallenge, LogicDesign, LogicTrialStep } from "../../lesson/builderTasks.ts";
import { roundTo } from "../../protocol/math.ts";
import { finish, type Steps } from "../../protocol/steps.ts";
import { evaluateExpression } from "../../run/expressions.ts";
import type { RunSession } from "../../run/session.ts";
import type { BuilderRunContext, EngineRefusal } from "../common.ts";
import type { LogicCompileResult } from "./compile.ts";
import { playStep, signalNow, withLogicEngine } from "./engineRun.ts";
import { logicBuilderMetrics } from "./metrics.ts";
import { type LogicOffer, logicOutputTypes } from "./offer.ts";

export interface LogicChallengeResult {
  solved: boolean;
  /** Palette entries that the trials use but the design doesn't. */
  missing: string[];
  /** The first expectation that was not met. */
  failure: LogicTrialFailure | null;
  checkFailed: boolean;
  /** The trials want different outputs for the same inputs, and the design stores nothing. */
  needsMemory: boolean;
  engine: EngineRefusal | null;
}

export interface LogicTrialFailure {
  trial: number;
  step: number;
  /** The output's palette entry and the part itself. */
  item: string;
  part: string;
  expected: number;
  got: number;
  /** Seconds from the trial's start. */
  time: number;
  /** The input values that the trial has set so far, by palette entry. */
  inputs: Record<string, number>;
  hintKey?: string;
  /** A press that came and went between two clock edges, which may be why the memory missed it. */
  missedPulse?: { item: string; width: number; period: number };
  /** `expected` and `got` count how often the output switched on. */
  kind?: "rises";
}

/** A time during which an input was 1: its first tick, and the first after it. */
interface Press {
  item: string;
  from: number;
  to: number;
}

/** Plays the challenge's trials on the learner's own circuit until one fails. */
export const runLogicChallenge = (
  ...challenge: Parameters<typeof runLogicChallengeSteps>
): LogicChallengeResult => finish(runLogicChallengeSteps(...challenge));

/** The same with pauses, since trials may last for minutes of the circuit's time. */
export function* runLogicChallengeSteps(
  context: BuilderRunContext,
  design: LogicDesign,
  compiled: LogicCompileResult,
  offer: LogicOffer,
  { trials = [], check }: Pick<LogicChallenge, "trials" | "check">,
): Steps<LogicChallengeResult> {
  const result: LogicChallengeResult = {
    solved: false,
    missing: [],
    failure: null,
    checkFailed: false,
    needsMemory: false,
    engine: null,
  };
  const { ok, logic } = compiled;
  if (!ok || !logic) return result;

  const partsOf = usedPartsByItem(design, compiled);
  const steps = trials.flatMap(trial => trial.steps);
  const inputs = steps.flatMap(({ set = {} }) => Object.keys(set));
  const outputs = steps.flatMap(({ expect = {}, rises = {} }) => [
    ...Object.keys(expect),
    ...Object.keys(rises),
  ]);
  result.missing = [...new Set([...inputs, ...outputs])].filter(item => partsOf(item).length === 0);
  if (check !== undefined) {
    const metrics = logicBuilderMetrics(design, compiled, offer);
    result.checkFailed = evaluateExpression(check, { params: {}, measures: null, metrics }) !== 1;
  }
  if (result.missing.length > 0) return result;

  for (let trial = 0; trial < trials.length && !result.failure; trial++) {
    const answer = yield* withLogicEngine(context, logic, run =>
      playTrial(run, logic, trials[trial]!.steps, partsOf),
    );
    if (!answer.ok) {
      const { code, message } = answer;
      result.engine = { code, message };
      break;
    }
    if (answer.result) result.failure = { trial, ...answer.result };
  }
  const stores = logic.components.some(({ type }) => type === "dff");
  result.needsMemory = result.failure !== null && !stores && asksForMemory(trials);
  result.solved = !result.failure && !result.engine && !result.checkFailed;
  return result;
}

/** The used parts of a palette entry, in the design's order. */
function usedPartsByItem(
  design: LogicDesign,
  { used }: LogicCompileResult,
): (item: string) => string[] {
  return item => design.parts.filter(p => p.item === item && used.includes(p.id)).map(p => p.id);
}

function* playTrial(
  run: RunSession,
  logic: LogicDocument<number>,
  steps: readonly LogicTrialStep[],
  partsOf: (item: string) => string[],
): Steps<Omit<LogicTrialFailure, "trial"> | null> {
  const stores = logic.components.some(({ type }) => type === "dff");
  const clockTicks: number[] = [];
  let clockEdges = 0;
  const inputs = new Map<string, number>();
  const pressedAt = new Map<string, number>();
  const presses: Press[] = [];

  for (const [index, step] of steps.entries()) {
    const { set = {}, expect = {}, rises = {}, hintKey } = step;
    for (const [item, value] of Object.entries(set)) {
      const next = run.tick + 1;
      const from = pressedAt.get(item);
      if (value === 1) pressedAt.set(item, from ?? next);
      else if (from !== undefined) {
        presses.push({ item, from, to: next });
        pressedAt.delete(item);
      }
      inputs.set(item, value);
    }
    const counted = Object.keys(rises).flatMap(partsOf);
    const counts = new Map<string, number>();
    yield* playStep(run, step, partsOf, rose => {
      // a memory that locks its own clock ends the edge within the tick, so the engine is asked
      const edges = run.logicState()?.updates ?? 0;
      if (edges > clockEdges) clockTicks.push(run.tick);
      clockEdges = edges;
      for (const part of counted) if (rose(part)) counts.set(part, (counts.get(part) ?? 0) + 1);
    });

    const failure = (item: string, part: string, expected: number, got: number) => ({
      step: index,
      item,
      part,
      expected,
      got,
      time: roundTo(run.tick * run.timeStep, 9),
      inputs: Object.fromEntries(inputs),
      ...(hintKey === undefined ? {} : { hintKey }),
    });
    for (const [item, expected] of Object.entries(expect)) {
      for (const part of partsOf(item)) {
        const got = signalNow(run, part);
        if (got === expected) continue;
        const missed =
          expected === 1 && stores
            ? presses.find(({ from, to }) => !clockTicks.some(tick => from <= tick && tick < to))
            : undefined;
        if (!missed) return failure(item, part, expected, got);
        const width = roundTo((missed.to - missed.from) * run.timeStep, 9);
        const missedPulse = { item: missed.item, width, period: shortestPeriod(logic) };
        return { ...failure(item, part, expected, got), missedPulse };
      }
    }
    for (const [item, expected] of Object.entries(rises)) {
      for (const part of partsOf(item)) {
        const got = counts.get(part) ?? 0;
        if (got !== expected) return { ...failure(item, part, expected, got), kind: "rises" };
      }
    }
  }
  return null;
}

/** The shortest clock period in seconds, or NaN without a clock. */
function shortestPeriod({ components }: LogicDocument<number>): number {
  const periods = components.flatMap(({ periodSeconds }) => periodSeconds ?? []);
  return periods.length > 0 ? Math.min(...periods) : Number.NaN;
}

/** Whether the trials expect different outputs for the same inputs. */
function asksForMemory(trials: readonly { steps: LogicTrialStep[] }[]): boolean {
  const wanted = new Map<string, number>();
  for (const { steps } of trials) {
    const inputs = new Map<string, number>();
    for (const { set = {}, expect = {} } of steps) {
      for (const [item, value] of Object.entries(set)) inputs.set(item, value);
      const situation = [...inputs].map(([item, value]) => `${item}=${value}`).sort();
      for (const [item, value] of Object.entries(expect)) {
        const key = [item, ...situation].join();
        if ((wanted.get(key) ?? value) !== value) return true;
        wanted.set(key, value);
      }
    }
  }
  return false;
}

/** The outputs after a step, by the palette entry of each output that the design uses. */
export interface LogicStepValues {
  values: Record<string, number>;
  /** How often the output switched on during the step. */
  rises: Record<string, number>;
}

/**
 * Plays a trial and returns the outputs after each step, from which authors write its expectations.
 */
export function runLogicSteps(
  context: BuilderRunContext,
  design: LogicDesign,
  compiled: LogicCompileResult,
  offer: LogicOffer,
  trial: { steps: Pick<LogicTrialStep, "set" | "wait">[] },
): LogicStepValues[] | EngineRefusal {
  const { ok, logic } = compiled;
  if (!ok || !logic) {
    return { code: "invalid_design", message: "the circuit does not compile" };
  }
  const partsOf = usedPartsByItem(design, compiled);
  const outputs = offer.palette
    .filter(({ type }) => logicOutputTypes.includes(type))
    .flatMap(({ id }) =>
      partsOf(id)
        .slice(0, 1)
        .map(part => ({ item: id, part })),
    );
  const play = function* (run: RunSession): Steps<LogicStepValues[]> {
    const played: LogicStepValues[] = [];
    for (const step of trial.steps) {
      const counts = new Map(outputs.map(({ item }) => [item, 0]));
      yield* playStep(run, step, partsOf, rose => {
        for (const { item, part } of outputs) {
          if (rose(part)) counts.set(item, (counts.get(item) ?? 0) + 1);
        }
      });
      const values = outputs.map(({ item, part }) => [item, signalNow(run, part)]);
      played.push({ values: Object.fromEntries(values), rises: Object.fromEntries(counts) });
    }
    return played;
  };
  const answer = finish(withLogicEngine(context, logic, play));
  return answer.ok ? answer.result : { code: answer.code, message: answer.message };
}
