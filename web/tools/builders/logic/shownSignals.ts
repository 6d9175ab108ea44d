import { logicGateTypes } from "../../../../core/src/builders/logic/offer.ts";
import type { LogicDocument } from "../../../../core/src/documents/logic.ts";
import type { LogicDesignWire, LogicPortRef } from "../../../../core/src/lesson/builderTasks.ts";
import { type LogicSignals, logicSignalValue } from "../../../../core/src/run/logicSignals.ts";
import type { LiveInputs } from "../../../../core/src/run/session.ts";
import type { LogicEditModel } from "./logicEditModel.ts";
import type { DrawnPart } from "./logicLayout.ts";

/**
 * Where the values on a board come from. A signal is named by a part, whose own value it then is, or
 * by "part.port"; an input port has the value of the output that drives it.
 */
export interface SignalReader {
  /** NaN when the value isn't known. */
  value(signal: string): number;
  /** The parts that the running circuit has. */
  known: ReadonlySet<string>;
  /** The parts that have just counted a clock edge. */
  flashes: ReadonlySet<string>;
}

/**
 * Reads the signals of a circuit. An input shows its new value at once, and so does its wire, before
 * the run's next step takes it.
 */
export function readSignals(
  doc: LogicDocument,
  state: LogicSignals | null,
  pending: LiveInputs,
  flashes: ReadonlySet<string>,
): SignalReader {
  const worked = new Map(Object.entries(pending));
  const workedValue = (signal: string) => {
    if (worked.size === 0) return undefined;
    const [part = "", port] = signal.split(".");
    const wire = doc.wires.find(({ to }) => to.component === part && to.port === port);
    return worked.get(wire?.from.component ?? part);
  };
  return {
    value(signal) {
      return workedValue(signal) ?? logicSignalValue(doc, state, signal);
    },
    known: new Set(doc.components.map(({ id }) => id)),
    flashes,
  };
}

/** What each thing on a board shows: 1, 0 or, where the running circuit doesn't have it, NaN. */
export class ShownSignals {
  constructor(
    private readonly model: LogicEditModel,
    readonly reader: SignalReader | null,
  ) {}

  /** Whether signals are shown, and the part isn't in the circuit that they come from. */
  lacks(part: string): boolean {
    return this.reader !== null && !this.reader.known.has(part);
  }

  flashes(part: string): boolean {
    return this.reader?.flashes.has(part) ?? false;
  }

  private of(part: string, port?: string): number {
    if (!this.reader || this.lacks(part)) return Number.NaN;
    return this.reader.value(port === undefined ? part : `${part}.${port}`);
  }

  atPart({ part, type }: DrawnPart): number {
    return this.of(part.id, logicGateTypes.includes(type) ? "y" : undefined);
  }

  /** Returns the signal at an output, or the one that a wire brings to an input. */
  atPort(port: LogicPortRef): number {
    if (this.model.dirOf(port) === "out") return this.of(port.part, port.port);
    const driver = this.model.driverOf(port);
    return driver ? this.inWire(driver) : Number.NaN;
  }

  inWire({ from }: LogicDesignWire): number {
    return this.of(from.part, from.port);
  }
}
