/*
 * Translates a document whose wires refer to ports by name into arrays that refer to nets by
 * number. Components are read first, because that pass gives each output port its net number;
 * wires then copy those numbers into the input ports they reach. Once no input port is left open,
 * the parts are split by type, the gates are sorted by what drives them, and scheduled times
 * become ticks. A map of parts, created in the first pass and completed in the second, carries the
 * state between these steps, so their order matters.
 */
import type {
  LogicComponent,
  LogicDocument,
  LogicEvent,
  LogicPort,
  LogicWire,
} from "../../documents/logic.ts";
import { EngineError, isIdentifier } from "../../protocol/engine.ts";
import type { Reason } from "../../protocol/refusal.ts";
import { loopText, orderGates } from "./gateOrder.ts";
import {
  type GateType,
  gateTypes,
  hasInputCount,
  type LogicPorts,
  logicComponentTypes,
  logicPorts,
} from "./ports.ts";

/** The members of a logic document that matter to the engine, with its numbers filled in. */
export type LogicInput = Pick<LogicDocument<number>, "components" | "wires" | "schedule">;

/**
 * A checked circuit, ready to run. Every output port is a net; the parts refer to nets by number.
 * The lists follow the document, except that each gate comes after those that drive it and the
 * schedule is in the order of time.
 */
export interface LogicCircuit {
  /** "component.port" of each net. */
  netNames: string[];
  inputs: { id: string; initial: number; y: number }[];
  /** `half` is half a period in ticks. */
  clocks: { half: number; y: number }[];
  /**
   * `d` and `clk` are nets that the flip-flop reads; `q` and `nq` are nets that it drives.
   */
  flipFlops: { id: string; initial: number; d: number; clk: number; q: number; nq: number }[];
  outputs: { id: string; a: number }[];
  gates: { type: GateType; ins: number[]; y: number }[];
  /** `input` is an index into `inputs`. */
  schedule: { tick: number; input: number; value: number }[];
}

/**
 * Working record of one component while the circuit is built. `connect` fills `ins` in place, and
 * a gate's `ins` array is handed on to the finished circuit as it is, not copied.
 */
interface Part {
  component: LogicComponent<number>;
  ports: LogicPorts;
  /** The net wired to each input port; -1 until then. */
  ins: number[];
  /**
   * The nets of the output ports, in the order of `ports.out`.
   */
  outs: number[];
}

export const logicLimits = { maxComponents: 256, maxWires: 512 } as const;
const maxChanges = 256;
/**
 * Bounds both clock periods and scheduled times.
 */
const longestTime = 3600; // seconds

/** Checks a document and builds its circuit. Throws an `EngineError` for the first fault. */
export function buildLogicCircuit(logic: LogicInput, dt: number): LogicCircuit {
  const { components, wires, schedule = [] } = logic;
  const { maxComponents, maxWires } = logicLimits;
  if (!Array.isArray(components) || !Array.isArray(wires)) {
    fail("a logic circuit needs components and wires");
  }
  if (components.length > maxComponents) {
    fail(`more than ${maxComponents} components`, "components", "limit_exceeded");
  }
  if (wires.length > maxWires) fail(`more than ${maxWires} wires`, "wires", "limit_exceeded");
  if (!Array.isArray(schedule) || schedule.length > maxChanges) {
    const message = `the schedule must be a list of at most ${maxChanges} changes`;
    fail(message, "schedule", "limit_exceeded");
  }

  // A net's number is its index here, so names may be appended but not reordered or removed.
  const netNames: string[] = [];
  const parts = new Map<string, Part>();
  components.forEach((component, i) => {
    // The map holds just the components before this one, so a repeated id is reported at its
    // second use.
    checkComponent(component, parts, dt, `components/${i}`);
    const ports = logicPorts(component.type, component.inputs);
    // `push` returns the new length, so one less is the new net's number. If an input comes first
    // and a flip-flop second, `y` becomes net 0 and the flip-flop's outputs become nets 1 and 2.
    const outs = ports.out.map(port => netNames.push(`${component.id}.${port}`) - 1);
    parts.set(component.id, { component, ports, ins: ports.in.map(() => -1), outs });
  });
  // Must come before the lists below, which copy net numbers out of `ins` and would otherwise pick
  // up -1.
  connect(wires, parts);

  // A `Map` iterates in insertion order, which is what keeps the lists in the document's order.
  const all = [...parts.values()];
  const of = (...types: string[]) => all.filter(part => types.includes(part.component.type));
  const inputs = of("input").map(({ component: { id, initial = 0 }, outs: [y] }) => ({
    id,
    initial,
    y: y!,
  }));
  return {
    netNames,
    inputs,
    clocks: of("clock").map(({ component, outs: [y] }) => ({
      half: halfPeriodTicks(component.periodSeconds!, dt)!,
      y: y!,
    })),
    flipFlops: of("dff").map(
      ({ component: { id, initial = 0 }, ins: [d, clk], outs: [q, nq] }) => ({
        id,
        initial,
        d: d!,
        clk: clk!,
        q: q!,
        nq: nq!,
      }),
    ),
    outputs: of("output").map(({ component, ins: [a] }) => ({ id: component.id, a: a! })),
    gates: inSignalOrder(of(...gateTypes)),
    schedule: inOrderOfTime(schedule, inputs, dt),
  };
}

/** The ticks in half a clock period; null when the period isn't an even number of time steps. */
export function halfPeriodTicks(periodSeconds: number, dt: number): number | null {
  // With steps of 0.01 s, a period of 0.04 s gives 2 ticks. A period of 0.03 s gives 1.5, which
  // rounds to 2 but is off by 0.5, so the result is null. The small tolerance absorbs
  // floating-point error in the division.
  const exact = periodSeconds / (2 * dt);
  const half = Math.round(exact);
  return half >= 1 && Math.abs(exact - half) <= 1e-6 ? half : null;
}

function checkComponent(
  component: LogicComponent<number>,
  earlier: Map<string, Part>,
  dt: number,
  place: string,
): void {
  // A null entry becomes an empty object, so it is refused for its missing id instead of causing a
  // TypeError.
  const { id, type, inputs, initial, periodSeconds } = component ?? {};
  if (!isIdentifier(id) || earlier.has(id)) {
    fail("component ids must be unique lowercase identifiers", place);
  }
  if (!logicComponentTypes.includes(type)) {
    const message = `component type '${type}' is not supported (${logicComponentTypes.join(", ")})`;
    fail(message, `${place}/type`, "unsupported_feature");
  }
  if (inputs !== undefined) {
    if (!hasInputCount(type)) {
      fail("only and, or and xor gates have a number of inputs", `${place}/inputs`);
    }
    if (!Number.isInteger(inputs) || inputs < 2 || inputs > 8) {
      fail("a gate has 2 to 8 inputs", `${place}/inputs`);
    }
  }
  if (initial !== undefined) {
    if (type !== "input" && type !== "dff") {
      fail("only inputs and flip-flops have an initial value", `${place}/initial`);
    }
    if (!isBit(initial)) fail("an initial value is 0 or 1", `${place}/initial`);
  }
  if (type === "clock") {
    // `isWithin` accepts 0, so zero is excluded separately; a missing period already fails its
    // type test.
    if (!isWithin(periodSeconds, longestTime) || periodSeconds === 0) {
      fail(`a clock needs periodSeconds within (0, ${longestTime}]`, `${place}/periodSeconds`);
    }
    if (halfPeriodTicks(periodSeconds, dt) === null) {
      const message = `a clock period must be an even number of time steps (2 x ${dt} s, 4 x ${dt} s, ...)`;
      fail(message, `${place}/periodSeconds`);
    }
  } else if (periodSeconds !== undefined) {
    fail("only clocks have a period", `${place}/periodSeconds`);
  }
}

/** Joins every input port to its net. */
function connect(wires: LogicWire[], parts: Map<string, Part>): void {
  // Wires have their own set of ids, so a wire may share its id with a component.
  const ids = new Set<string>();
  wires.forEach((wire, i) => {
    const place = `wires/${i}`;
    const { id, from, to } = wire ?? {};
    if (!isIdentifier(id) || ids.has(id)) {
      fail("wire ids must be unique lowercase identifiers", place);
    }
    ids.add(id);
    const source = endOf(from, "out", parts, `${place}/from`);
    const target = endOf(to, "in", parts, `${place}/to`);
    // An output may feed several inputs, but an input takes a single wire; anything other than -1
    // means that an earlier wire got here first.
    if (target.part.ins[target.port] !== -1) {
      const message = `input ${to.component}.${to.port} has more than one wire (two outputs would fight)`;
      fail(message, place);
    }
    target.part.ins[target.port] = source.part.outs[source.port]!;
  });
  // Open ports can be told only after the last wire has been read. The first one in document order
  // is reported.
  for (const [id, { ports, ins }] of parts) {
    const open = ins.indexOf(-1);
    if (open >= 0) {
      fail(`input ${id}.${ports.in[open]} is not connected (every input needs a wire)`, "wires");
    }
  }
}

/** The part at a wire's end and the index of its port among those of that direction. */
function endOf(
  end: LogicPort,
  direction: "in" | "out",
  parts: Map<string, Part>,
  place: string,
): { part: Part; port: number } {
  // A missing end leaves `component` undefined, which no part matches; the message then shows
  // null.
  const { component, port: name } = end ?? {};
  const part = parts.get(component);
  if (!part) fail(`unknown component ${JSON.stringify(component ?? null)}`, place);
  const { ports } = part;
  const port = ports[direction].indexOf(name);
  if (port < 0) {
    // Tells a wire drawn the wrong way round from a port name that the component doesn't have at
    // all.
    const [other, word] = direction === "in" ? [ports.out, "output"] : [ports.in, "input"];
    const message = other.includes(name)
      ? `${component}.${name} is an ${word} port; a wire runs from an output to an input`
      : `${part.component.type} '${component}' has no port '${name}' (ports: ${[...ports.in, ...ports.out].join(", ") || "none"})`;
    fail(message, place);
  }
  return { part, port };
}

function inSignalOrder(parts: Part[]): LogicCircuit["gates"] {
  const gateOfNet = new Map(parts.map((part, i) => [part.outs[0]!, i]));
  // Nets driven by inputs, clocks or flip-flops have no entry in the map and drop out, so a
  // feedback path through a flip-flop isn't a loop. `??` keeps gate 0, which `||` would lose.
  const drivers = parts.map(part => part.ins.flatMap(net => gateOfNet.get(net) ?? []));
  const { order, loop } = orderGates(drivers);
  if (loop) {
    const gates = loop.map(i => parts[i]!.component.id);
    const message = `${loopText(gates)}: a signal would depend on itself without a flip-flop in between`;
    fail(message, "wires", "combinational_loop", { reason: "loop", gates });
  }
  return order.map(i => {
    const { component, ins, outs } = parts[i]!;
    return { type: component.type as GateType, ins, y: outs[0]! };
  });
}

/**
 * Times round up to a tick: with steps of 0.01 s, 0.025 s is 2.5 steps and lands on tick 3.
 * Subtracting 1e-9 keeps a quotient that is a hair above a whole number from slipping to the next
 * tick. The sort is stable, so changes on the same tick stay in document order, and it works on
 * the mapped array, leaving the document's own schedule untouched.
 */
function inOrderOfTime(
  schedule: LogicEvent<number>[],
  inputs: { id: string }[],
  dt: number,
): LogicCircuit["schedule"] {
  return schedule
    .map((change, i) => {
      const { at, input, value } = change ?? {};
      const place = `schedule/${i}`;
      const index = inputs.findIndex(({ id }) => id === input);
      if (index < 0) {
        const message = `schedule names ${JSON.stringify(input ?? null)}, which is not an input`;
        fail(message, `${place}/input`);
      }
      if (!isBit(value)) fail("a scheduled value is 0 or 1", `${place}/value`);
      if (!isWithin(at, longestTime)) {
        fail(`a scheduled time is within [0, ${longestTime}] s`, `${place}/at`);
      }
      // the state at tick 0 is the initial one, so nothing changes before the first tick
      return { tick: Math.max(1, Math.ceil(at / dt - 1e-9)), input: index, value };
    })
    .sort((a, b) => a.tick - b.tick);
}

/**
 * Strict comparison refuses `true` and "1".
 */
export const isBit = (value: unknown): value is 0 | 1 => value === 0 || value === 1;

/**
 * Both bounds are inclusive. NaN fails the comparisons, and Infinity exceeds the maximum.
 */
function isWithin(value: unknown, maximum: number): value is number {
  return typeof value === "number" && value >= 0 && value <= maximum;
}

/**
 * The `never` return type lets the compiler treat a value as checked after a guard that calls
 * this.
 */
function fail(message: string, place = "", code = "invalid_logic", why?: Reason): never {
  throw new EngineError(code, message, place, why);
}
