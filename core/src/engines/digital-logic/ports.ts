import type { LogicComponentType } from "../../documents/logic.ts";
import { entryOf } from "../../protocol/entries.ts";

export interface LogicPorts {
  in: readonly string[];
  out: readonly string[];
}

/** The types whose output depends only on their current inputs. */
export const gateTypes = ["and", "or", "not", "xor"] as const;
export type GateType = (typeof gateTypes)[number];
export const isGate = (type: string | undefined): type is GateType =>
  gateTypes.some(gate => gate === type);

const gateInputs = ["a", "b", "c", "d", "e", "f", "g", "h"];
const ofGate = (inputs: number): LogicPorts => ({ in: gateInputs.slice(0, inputs), out: ["y"] });
const portsByType: Readonly<Record<LogicComponentType, LogicPorts | typeof ofGate>> = {
  input: { in: [], out: ["y"] },
  output: { in: ["a"], out: [] },
  and: ofGate,
  or: ofGate,
  not: { in: ["a"], out: ["y"] },
  xor: ofGate,
  dff: { in: ["d", "clk"], out: ["q", "nq"] },
  clock: { in: [], out: ["y"] },
};
export const logicComponentTypes = Object.keys(portsByType);

/** Whether a component of the type may have more than the usual two inputs. */
export const hasInputCount = (type: string): boolean => entryOf(portsByType, type) === ofGate;

/** The port names of a component type. One that doesn't exist has no ports. */
export function logicPorts(type: string, inputs = 2): LogicPorts {
  const ports = entryOf(portsByType, type) ?? { in: [], out: [] };
  return typeof ports === "function" ? ports(inputs) : ports;
}
