import {
  type Bindable,
  between,
  choice,
  closed,
  constant,
  documentSchema,
  integer,
  listOf,
  oneOf,
  ref,
  shared,
} from "./common.ts";

/**
 * A digital circuit: components with ports that carry 0 or 1, and wires from outputs to inputs.
 * `Value` is `Bindable` as a pack stores it and `number` once the parameters are filled in.
 */
export interface LogicDocument<Value = Bindable> {
  schemaVersion: "0.1";
  components: LogicComponent<Value>[];
  wires: LogicWire[];
  schedule?: LogicEvent<Value>[];
}

const componentTypes = ["input", "output", "and", "or", "not", "xor", "dff", "clock"] as const;
export type LogicComponentType = (typeof componentTypes)[number];

export interface LogicComponent<Value = Bindable> {
  id: string;
  type: LogicComponentType;
  nameKey?: string;
  /** How an input or output is shown; the logic is the same. */
  kind?: "switch" | "button" | "sensor" | "lamp" | "siren";
  /** The number of inputs of an AND, OR or XOR gate; 2 when absent. */
  inputs?: number;
  /** The bit at the start of an input or a flip-flop; 0 when absent. */
  initial?: Value;
  periodSeconds?: Value;
}

export interface LogicPort {
  component: string;
  port: "a" | "b" | "c" | "d" | "e" | "f" | "g" | "h" | "y" | "q" | "nq" | "clk";
}

export interface LogicWire {
  id: string;
  from: LogicPort;
  to: LogicPort;
}

export interface LogicEvent<Value = Bindable> {
  /** Simulated seconds. */
  at: Value;
  input: string;
  value: 0 | 1;
}

const { id, localeKey, paramRef } = shared;

export const logicSchema = documentSchema(
  "logic",
  "VORNALIS digital logic circuit (format 0.5)",
  closed(
    {
      schemaVersion: constant("0.1"),
      components: listOf(ref("component"), 1, 256),
      wires: listOf(ref("wire"), 0, 512),
    },
    { schedule: listOf(ref("event"), 0, 256) },
  ),
  {
    id,
    localeKey,
    paramRef,
    bitRef: oneOf(choice(0, 1), ref("paramRef")),
    secondsRef: oneOf(between(0, 3600), ref("paramRef")),
    component: closed(
      {
        id: ref("id"),
        type: choice(...componentTypes),
      },
      {
        nameKey: ref("localeKey"),
        kind: choice("switch", "button", "sensor", "lamp", "siren"),
        inputs: integer(2, 8),
        initial: ref("bitRef"),
        periodSeconds: ref("secondsRef"),
      },
    ),
    port: closed({
      component: ref("id"),
      port: choice("a", "b", "c", "d", "e", "f", "g", "h", "y", "q", "nq", "clk"),
    }),
    wire: closed({ id: ref("id"), from: ref("port"), to: ref("port") }),
    event: closed({ at: ref("secondsRef"), input: ref("id"), value: choice(0, 1) }),
  },
);
