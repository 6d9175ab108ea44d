import {
  type Bindable,
  closed,
  constant,
  documentSchema,
  listOf,
  oneOf,
  ref,
  shared,
} from "./common.ts";

/**
 * A DC circuit: components whose ports name nodes. `Value` is `Bindable` as a pack stores it and
 * `number` once the parameters are filled in.
 */
export interface CircuitDocument<Value = Bindable> {
  schemaVersion: "0.1";
  /** The node taken as 0 V. */
  ground: string;
  nodes: { id: string; nameKey?: string }[];
  components: CircuitComponent<Value>[];
}

export type CircuitComponent<Value = Bindable> =
  VoltageSource<Value> | Resistor<Value> | Wire | Switch<Value>;

interface Named {
  id: string;
  nameKey?: string;
}

export interface VoltageSource<Value = Bindable> extends Named {
  type: "voltage-source";
  /** p is the positive terminal. */
  ports: { p: string; n: string };
  voltage: Value;
}

export interface Resistor<Value = Bindable> extends Named {
  type: "resistor";
  ports: TwoPorts;
  /** Ohms. */
  resistance: Value;
}

export interface Wire extends Named {
  type: "wire";
  ports: TwoPorts;
}

export interface Switch<Value = Bindable> extends Named {
  type: "switch";
  ports: TwoPorts;
  /** Closed above 0.5. */
  closed: Value;
}

export interface TwoPorts {
  a: string;
  b: string;
}

/** The nodes at a component's first and second port. */
export function circuitEnds({ ports }: CircuitComponent<unknown>): [string, string] {
  return "p" in ports ? [ports.p, ports.n] : [ports.a, ports.b];
}

const { id, localeKey, paramRef, numRef } = shared;

const component = (type: string, ports: string, value: object = {}) =>
  closed(
    { id: ref("id"), type: constant(type), ports: ref(ports), ...value },
    { nameKey: ref("localeKey") },
  );

export const circuitSchema = documentSchema(
  "vornpack/0.3/circuit",
  "VORNALIS DC circuit topology v0.1 (format 0.3)",
  closed({
    schemaVersion: constant("0.1"),
    ground: ref("id"),
    nodes: listOf(closed({ id: ref("id") }, { nameKey: ref("localeKey") }), 2, 64),
    components: listOf(
      oneOf(ref("voltageSource"), ref("resistor"), ref("wire"), ref("switch")),
      1,
      128,
    ),
  }),
  {
    id,
    localeKey,
    paramRef,
    numRef,
    sourcePorts: closed({ p: ref("id"), n: ref("id") }),
    twoPorts: closed({ a: ref("id"), b: ref("id") }),
    voltageSource: component("voltage-source", "sourcePorts", { voltage: ref("numRef") }),
    resistor: component("resistor", "twoPorts", { resistance: ref("numRef") }),
    wire: component("wire", "twoPorts"),
    switch: component("switch", "twoPorts", { closed: ref("numRef") }),
  },
);
