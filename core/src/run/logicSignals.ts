import type { LogicDocument } from "../documents/logic.ts";
import { logicPorts } from "../engines/digital-logic/ports.ts";
import { entryOf } from "../protocol/entries.ts";

/** What is read of the logic engine's report. */
export interface LogicSignals {
  /** By "component.port", for every output port. */
  signals: Readonly<Record<string, number>>;
  /** By the id of the output component. */
  outputs: Readonly<Record<string, number>>;
  /** How many clock edges all flip-flops together have seen since the start. */
  updates?: number;
}

/**
 * Returns the bit of a component or of one of its ports ("component.port"). It is NaN for an
 * unknown reference or without a report.
 */
export function logicSignalValue(
  logic: LogicDocument | null,
  report: LogicSignals | null | undefined,
  signal: string,
): number {
  if (!logic || !report) return Number.NaN;
  const [id, port] = signal.split(".", 2);
  const component = logic.components.find(candidate => candidate.id === id);
  if (!component) return Number.NaN;
  if (port === undefined) {
    if (component.type === "output") return bitOf(report.outputs, component.id);
    return bitOf(report.signals, `${id}.${component.type === "dff" ? "q" : "y"}`);
  }
  if (Object.hasOwn(report.signals, signal)) return bitOf(report.signals, signal);
  // an input port has the value of the output that its wire comes from
  const wire = logic.wires.find(({ to }) => to.component === id && to.port === port);
  return wire ? bitOf(report.signals, `${wire.from.component}.${wire.from.port}`) : Number.NaN;
}

function bitOf(bits: Readonly<Record<string, number>>, name: string): number {
  return entryOf(bits, name) ?? Number.NaN;
}

/** Whether a reference names a component of the document and, where given, one of its ports. */
export function logicSignalExists(logic: LogicDocument, signal: string): boolean {
  const [id, port] = signal.split(".", 2);
  const component = logic.components.find(candidate => candidate.id === id);
  if (!component) return false;
  if (port === undefined) return true;
  const { in: inputs, out: outputs } = logicPorts(component.type, component.inputs);
  return inputs.includes(port) || outputs.includes(port);
}
