import type { LogicComponent, LogicComponentType } from "../../documents/logic.ts";
import type { logicFeatures } from "../../engines/digital-logic/engine.ts";
import { gateTypes, type LogicPorts, logicPorts } from "../../engines/digital-logic/ports.ts";
import type {
  LogicBuilderTask,
  LogicOperation,
  LogicPaletteItem,
  LogicPart,
  LogicPartType,
} from "../../lesson/builderTasks.ts";

/** The engine's component for a part of the palette, and the engine feature that it needs. */
export interface LogicPaletteType {
  type: LogicComponentType;
  kind?: NonNullable<LogicComponent["kind"]>;
  feature: (typeof logicFeatures)[number];
}

export const logicPaletteTypes: Readonly<Record<LogicPartType, LogicPaletteType>> = {
  switch: { type: "input", kind: "switch", feature: "input" },
  button: { type: "input", kind: "button", feature: "input" },
  sensor: { type: "input", kind: "sensor", feature: "input" },
  clock: { type: "clock", feature: "clock" },
  and: { type: "and", feature: "and" },
  or: { type: "or", feature: "or" },
  not: { type: "not", feature: "not" },
  xor: { type: "xor", feature: "xor" },
  dff: { type: "dff", feature: "d-flip-flop" },
  lamp: { type: "output", kind: "lamp", feature: "output" },
  siren: { type: "output", kind: "siren", feature: "output" },
};

export const logicInputTypes: readonly LogicPartType[] = ["switch", "button", "sensor"];
export const logicOutputTypes: readonly LogicPartType[] = ["lamp", "siren"];
export const logicGateTypes: readonly LogicPartType[] = gateTypes;

export const logicOperations: readonly LogicOperation[] = [
  "add",
  "move",
  "rotate",
  "delete",
  "connect",
  "disconnect",
  "set",
];

/** The most that a design may have, whatever the lesson offers. */
export const logicLimits = { parts: 32, wires: 64 } as const;

/** The parts that a learner may use: the palette as far as the engine can simulate it. */
export interface LogicOffer {
  palette: LogicPaletteItem[];
  /** The palette by entry id. */
  byId: ReadonlyMap<string, LogicPaletteItem>;
  operations: ReadonlySet<LogicOperation>;
}

export function logicOffer(task: LogicBuilderTask, features: readonly string[]): LogicOffer {
  const palette = task.palette.filter(({ type }) =>
    features.includes(logicPaletteTypes[type].feature),
  );
  return {
    palette,
    byId: new Map(palette.map(entry => [entry.id, entry])),
    operations: new Set(task.operations ?? logicOperations),
  };
}

/** The palette type of a part, or undefined when its item isn't offered. */
export function logicPartType(
  offer: LogicOffer,
  part: Pick<LogicPart, "item">,
): LogicPartType | undefined {
  return offer.byId.get(part.item)?.type;
}

/** How many parts a design may have. */
export function maxLogicParts(offer: LogicOffer): number {
  return Math.min(
    logicLimits.parts,
    offer.palette.reduce((sum, { max }) => sum + max, 0),
  );
}

/** How many wires a design may have. */
export function maxLogicWires(task: LogicBuilderTask): number {
  return Math.min(task.maxWires ?? logicLimits.wires, logicLimits.wires);
}

/** The fewest and the most inputs that a gate of this entry may have. */
export function logicInputRange({ inputs }: LogicPaletteItem): [number, number] {
  const usual = inputs?.default ?? 2;
  return [inputs?.min ?? usual, inputs?.max ?? usual];
}

/** The periods offered for a clock of this entry, in seconds. */
export function clockPeriods({ period }: LogicPaletteItem): number[] {
  return period ? (period.options ?? [period.default]) : [];
}

export function logicPartPorts(type: LogicPartType, part: Pick<LogicPart, "inputs">): LogicPorts {
  return logicPorts(logicPaletteTypes[type].type, part.inputs);
}

/** Whether a port is an input or an output, or null when the part has no such port. */
export function logicPortDirection(
  type: LogicPartType,
  part: Pick<LogicPart, "inputs">,
  port: string,
): "in" | "out" | null {
  const ports = logicPartPorts(type, part);
  return ports.in.includes(port) ? "in" : ports.out.includes(port) ? "out" : null;
}
