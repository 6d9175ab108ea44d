import type {
  LogicDesign,
  LogicOperation,
  LogicPaletteItem,
  LogicPartType,
} from "../../../../core/src/lesson/builderTasks.ts";
import { type BilingualText, bilingual } from "../bilingual.ts";
import type { BuilderChallengeDraft, BuiltLesson, TiedTarget, TunedParam } from "../builtLesson.ts";

/** A digital circuit, wired by the author as learners do, and what is taught with it. */
export interface LogicLesson extends BuiltLesson<LogicTarget | TiedTarget> {
  /** On the author's board, where a part's type is also the name of its palette entry. */
  design: LogicDesign;
  /** The parts' names, by id; the inputs and outputs need one. */
  names: Record<string, BilingualText>;
  /** Buttons that an opened pack holds down from the start. */
  pressed?: string[];
  schedule: LogicScheduleEntry[];
  params: TunedParam<LogicTarget>[];
  noteParams?: TunedParam<LogicTarget>[];
  measures: LogicMeasure[];
  builder: LogicBuilderSettings;
}

/** An input that changes by itself during the guided run, after that many seconds. */
export interface LogicScheduleEntry {
  at: number;
  input: string;
  value: 0 | 1;
}

/** One of the numbers that the learner may get to set. */
export type LogicTarget =
  | { obj: "input"; id: string; field: "initial" }
  | { obj: "clock"; id: string; field: "period" }
  /** The id is the entry's position in the schedule, from 1. */
  | { obj: "change"; id: string; field: "at" }
  | { obj: "run"; id: ""; field: "seconds" };

export const logicQuantities = [
  "logic_value",
  "logic_high_time",
  "logic_rising_edges",
  "logic_first_high",
] as const;
export type LogicQuantity = (typeof logicQuantities)[number];

export interface LogicMeasure {
  /** The part whose output is watched. */
  signal: string;
  quantity: LogicQuantity;
  /** Empty for the standard name. */
  label: BilingualText;
  /** Only where an opened pack has another than the one that follows from the rest. */
  id?: string;
}

export const learnerGates = ["and", "or", "xor", "not", "dff", "clock"] as const;

/**
 * The learners' own logic builder. They always get the inputs and outputs of the lesson's circuit,
 * each once, under the id of its part.
 */
export interface LogicBuilderSettings {
  on: boolean;
  /** How many of each element a learner may place. */
  gates: Record<(typeof learnerGates)[number] & LogicPartType, number>;
  /** Of an AND, OR or XOR gate. */
  inputs: { min: number; max: number; def: number };
  /** The clock periods offered, in seconds, and the one that a new clock has. */
  periods: number[];
  period: number;
  operations: LogicOperation[];
  maxWires: number;
  /** Seconds. */
  run: number;
  /** An opened pack's own palette, where it isn't the lesson's inputs, outputs and loose elements. */
  palette?: LogicPaletteDraft[];
  /** The usual palette at that time: the author's later changes are found by comparing with it. */
  usualPalette?: LogicPaletteDraft[];
  /** Null for an empty board. */
  start: LogicDesign | null;
  examples?: { id: string; title: BilingualText; design: LogicDesign }[];
  challenges: LogicChallengeDraft[];
}

export interface LogicPaletteDraft extends Omit<LogicPaletteItem, "labelKey" | "hintKey"> {
  label: BilingualText;
  hint: BilingualText;
}

/** Proven by its trials, by conditions on the circuit, or by both. */
export interface LogicChallengeDraft extends BuilderChallengeDraft<LogicDesign> {
  trials: { steps: LogicStepDraft[] }[];
}

/** All maps are by input or output; what they don't name stays as it is or isn't tested. */
export interface LogicStepDraft {
  set: Record<string, 0 | 1>;
  /** Seconds. */
  wait: number;
  expect: Record<string, 0 | 1>;
  /** How often an output must switch on during the step. */
  rises: Record<string, number>;
  hint: BilingualText;
}

export function newLogicLesson(): LogicLesson {
  return {
    title: {},
    objective: {},
    reference: {},
    design: starterLogicDesign(),
    names: {
      sensor1: bilingual("Door sensor", "Датчик двери"),
      lamp1: bilingual("Lamp", "Лампа"),
    },
    schedule: [],
    params: [],
    measures: [{ signal: "lamp1", quantity: "logic_value", label: {} }],
    run: 2,
    cases: [],
    tolerance: { rel: 1e-9, abs: 1e-9 },
    builder: {
      on: false,
      gates: { and: 2, or: 2, xor: 0, not: 1, dff: 1, clock: 1 },
      inputs: { min: 2, max: 3, def: 2 },
      periods: [0.04, 0.1, 0.2],
      period: 0.1,
      operations: ["add", "move", "rotate", "delete", "connect", "disconnect", "set"],
      maxWires: 24,
      run: 60,
      start: null,
      challenges: [],
    },
  };
}

/** A sensor that switches a lamp. */
export function starterLogicDesign(): LogicDesign {
  return {
    version: 1,
    parts: [
      { id: "sensor1", item: "sensor", x: 4, y: 7, rot: 0, initial: 0 },
      { id: "lamp1", item: "lamp", x: 18, y: 7, rot: 0 },
    ],
    wires: [{ id: "w1", from: { part: "sensor1", port: "y" }, to: { part: "lamp1", port: "a" } }],
  };
}

export const emptyLogicDesign = (): LogicDesign => ({ version: 1, parts: [], wires: [] });
