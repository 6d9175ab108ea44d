export interface LogicPorts {
  in: readonly string[];
  out: readonly string[];
}

/** The types whose output depends only on their current inputs. */
export const gateTypes = ["and", "or", "not", "xor"] as const;
export type GateType = (typeof gateTypes)[number];

const gateInputs = ["a", "b", "c", "d", "e", "f", "g", "h"];
const none: LogicPorts = { in: [], out: [] };
const portsByType = new Map<string, LogicPorts>([
  ["input", { in: [], out: ["y"] }],
  ["clock", { in: [], out: ["y"] }],
  ["output", { in: ["a"], out: [] }],
  ["not", { in: ["a"], out: ["y"] }],
  ["dff", { in: ["d", "clk"], out: ["q", "nq"] }],
]);

/**
 * The port names of a component type, `inputs` being the number of inputs of an AND, OR or XOR gate.
 * A type that doesn't exist has no ports.
 */
export function logicPorts(type: string, inputs = 2): LogicPorts {
  if (type === "and" || type === "or" || type === "xor") {
    return { in: gateInputs.slice(0, inputs), out: ["y"] };
  }
  return portsByType.get(type) ?? none;
}
