import type { LogicComponent, LogicDocument } from "../../documents/logic.ts";
import { logicPorts } from "../../engines/digital-logic/ports.ts";
import { type LogicSignals, logicSignalValue } from "../../run/logicSignals.ts";

/** One part on the way back along the signal from an output with the wrong value. */
export interface LogicTraceStep {
  part: string;
  type: LogicComponent["type"];
  /** Where the part's value was read. */
  port: string;
  value: number;
  want: number;
  /** The inputs that explain the value. */
  ports: string[];
}

/** Explains why a part of a circuit is not `want`, going back along the signal part by part. */
export function traceLogicFault(
  logic: LogicDocument,
  state: LogicSignals | null,
  start: string,
  want = 1,
  maxSteps = 6,
): LogicTraceStep[] {
  const steps: LogicTraceStep[] = [];

  function explain(id: string, wanted: number, reached?: string): void {
    const component = logic.components.find(candidate => candidate.id === id);
    if (!component || steps.length >= maxSteps || steps.some(({ part }) => part === id)) return;
    const { type, inputs } = component;
    const port = reached ?? (type === "output" ? "a" : type === "dff" ? "q" : "y");
    const value = logicSignalValue(logic, state, `${id}.${port}`);
    if (value === wanted) return;

    const all = logicPorts(type, inputs).in;
    const at = (bit: number) =>
      all.filter(input => logicSignalValue(logic, state, `${id}.${input}`) === bit);
    const { ports, next } = causeOf(type, port === "nq" ? 1 - wanted : wanted, all, at);
    steps.push({ part: id, type, port, value, want: wanted, ports: [...ports] });

    const source = logic.wires.find(({ to }) => to.component === id && to.port === ports[0])?.from;
    if (source && next !== undefined) explain(source.component, next, source.port);
  }

  explain(start, want);
  return steps;
}

/**
 * Returns the inputs that keep a part from `want`, and as `next` the bit that the first of them
 * should have instead. Without `next` the search ends there. `at` lists the inputs that have a
 * given bit.
 */
function causeOf(
  type: LogicComponent["type"],
  want: number,
  all: readonly string[],
  at: (bit: number) => string[],
): { ports: readonly string[]; next?: number } {
  switch (type) {
    case "output":
      return { ports: all, next: want };
    case "and":
      return { ports: want === 1 ? at(0) : all, next: want };
    case "or":
      return { ports: want === 1 ? all : at(1), next: want };
    case "not":
      return { ports: all, next: 1 - want };
    case "xor":
      return { ports: at(1) };
    case "dff":
      // with the right bit waiting at d, only the clock's edge is missing
      return at(want).includes("d") ? { ports: ["clk"] } : { ports: ["d"], next: want };
    default:
      return { ports: [] };
  }
}
