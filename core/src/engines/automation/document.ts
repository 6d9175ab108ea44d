import {
  between,
  choice,
  closed,
  constant,
  listOf,
  type Members,
  number,
  oneOf,
  ref,
  text,
  tupleOf,
} from "../../documents/common.ts";
import { type DesignLists, listMembers } from "../designLists.ts";

/** A finite-state machine over typed signals, built from a closed set of blocks, never from code. */
export interface ProgramDesign {
  schemaVersion: "0.1";
  kind: "program";
  /** Signals that the world sets. */
  inputs?: ProgramInput[];
  /** Signals that the program sets. */
  outputs: ProgramOutput[];
  variables?: ProgramVariable[];
  states: ProgramState[];
  initial: string;
  transitions: ProgramTransition[];
  monitors?: ProgramMonitor[];
  /** The scripted input changes of a run. */
  test?: { changes: ProgramTestChange[] };
}

export interface ProgramInput {
  id: string;
  nameKey?: string;
  type: "bool" | "event" | "number";
  min?: number;
  max?: number;
  initial?: number;
  unit?: string;
  look?: "button" | "switch" | "sensor" | "dial";
}

export interface ProgramOutput {
  id: string;
  nameKey?: string;
  type: "bool" | "number";
  min?: number;
  max?: number;
  initial?: number;
  unit?: string;
  look?: "lamp" | "buzzer" | "motor" | "fan" | "valve" | "gauge";
  color?: [number, number, number];
}

/** A bounded integer. */
export interface ProgramVariable {
  id: string;
  nameKey?: string;
  min: number;
  max: number;
  initial: number;
}

export interface ProgramState {
  id: string;
  nameKey?: string;
  label?: string;
  /** The state's place on the drawing. */
  x: number;
  y: number;
  /** Run each time the state is entered. */
  entry?: ProgramAction[];
}

export interface ProgramTransition {
  id: string;
  from: string;
  to: string;
  when: ProgramCondition;
  /** Run when the transition fires. */
  do?: ProgramAction[];
}

/** A condition whose time of holding is measured. */
export interface ProgramMonitor {
  id: string;
  nameKey?: string;
  when: ProgramCondition;
}

export interface ProgramTestChange {
  /** Seconds. */
  t: number;
  input: string;
  /** Absent for an event, which has no value. */
  value?: number;
}

export type ProgramOperand = number | { input: string } | { output: string } | { var: string };

export type Comparison = "lt" | "le" | "gt" | "ge" | "eq" | "ne";

export type ProgramCondition =
  | { input: string }
  | { rose: string }
  | { fell: string }
  /** Seconds spent in the active state. */
  | { after: number }
  | { not: ProgramCondition }
  | { all: ProgramCondition[] }
  | { any: ProgramCondition[] }
  | { cmp: Comparison; a: ProgramOperand; b: ProgramOperand };

export type ProgramAction =
  | { set: string; to: ProgramOperand }
  | { inc: string; by?: number }
  | { dec: string; by?: number }
  | { let: string; to: ProgramOperand };

/** The condition blocks in the order in which editors offer them. */
export const conditionBlockKinds = [
  "input",
  "rose",
  "fell",
  "after",
  "cmp",
  "not",
  "all",
  "any",
] as const;
export type ConditionBlockKind = (typeof conditionBlockKinds)[number];

export const programLimits = {
  /** In one list. */
  actions: 8,
  /** Blocks in one condition, and how deep they nest. */
  conditionNodes: 24,
  depth: 4,
  /** Test changes. */
  events: 256,
  /** Seconds: the longest run, so also the latest test change and the longest wait. */
  duration: 300,
  operationsPerTick: 64,
  /** The largest magnitude of the numbers in a program. */
  intRange: 1000000,
} as const;

export const programLists = {
  inputs: { item: ref("pgInput"), most: 16, optional: true, frozen: true },
  outputs: { item: ref("pgOutput"), least: 1, most: 16, frozen: true },
  variables: { item: ref("pgVariable"), most: 8, optional: true, frozen: true },
  states: { item: ref("pgState"), least: 1, most: 16 },
  transitions: { item: ref("pgTransition"), most: 32 },
  monitors: { item: ref("pgMonitor"), most: 8, optional: true, frozen: true },
} as const satisfies DesignLists<ProgramDesign>;

const lists = listMembers(programLists);
const id = ref("id");
const integer = { type: "integer" };
const step = { type: "integer", minimum: 1 };
const named = { nameKey: ref("localeKey") };
const bounds = { min: number, max: number, initial: number };
const plain = '^[^<>&"]*$';
const operand = ref("pgOperand");
const condition = ref("pgCondition");
const conditions = listOf(condition, 1, 8);
const actions = listOf(ref("pgAction"), 0, programLimits.actions);

export const programDefinitions: Members = {
  program: closed(
    {
      schemaVersion: constant("0.1"),
      kind: constant("program"),
      ...lists.required,
      initial: id,
    },
    {
      ...lists.optional,
      test: closed({
        changes: listOf(
          closed({ t: ref("num"), input: id }, { value: ref("num") }),
          0,
          programLimits.events,
        ),
      }),
    },
  ),
  pgInput: closed(
    { id, type: choice("bool", "event", "number") },
    {
      ...named,
      ...bounds,
      unit: text(8, plain),
      look: choice("button", "switch", "sensor", "dial"),
    },
  ),
  pgOutput: closed(
    { id, type: choice("bool", "number") },
    {
      ...named,
      ...bounds,
      unit: text(8, plain),
      look: choice("lamp", "buzzer", "motor", "fan", "valve", "gauge"),
      color: tupleOf(between(0, 1), 3),
    },
  ),
  pgVariable: closed({ id, min: integer, max: integer, initial: integer }, named),
  pgState: closed(
    { id, x: number, y: number },
    { ...named, label: text(24, plain), entry: actions },
  ),
  pgTransition: closed({ id, from: id, to: id, when: condition }, { do: actions }),
  pgMonitor: closed({ id, when: condition }, named),
  pgOperand: oneOf(ref("num"), closed({ input: id }), closed({ output: id }), closed({ var: id })),
  pgCondition: oneOf(
    closed({ input: id }),
    closed({ rose: id }),
    closed({ fell: id }),
    closed({ after: oneOf(between(0, programLimits.duration), ref("paramRef")) }),
    closed({ not: condition }),
    closed({ all: conditions }),
    closed({ any: conditions }),
    closed({ cmp: choice("lt", "le", "gt", "ge", "eq", "ne"), a: operand, b: operand }),
  ),
  pgAction: oneOf(
    closed({ set: id, to: operand }),
    closed({ inc: id }, { by: step }),
    closed({ dec: id }, { by: step }),
    closed({ let: id, to: operand }),
  ),
};
