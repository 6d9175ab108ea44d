import type { ProgramDesign, ProgramInput, ProgramOutput } from "./document.ts";

/** An input, an output or a variable of a program, which its blocks read or change. */
export interface ProgramSignal {
  kind: "input" | "output" | "var";
  type: "bool" | "event" | "number" | "int";
  min: number;
  max: number;
}

/** The signals by id: the inputs, then the outputs, then the variables. */
export function programSignals(design: ProgramDesign): Map<string, ProgramSignal> {
  const signals = new Map<string, ProgramSignal>();
  const { inputs = [], outputs, variables = [] } = design;
  const add = (
    kind: "input" | "output",
    { id, type, min = 0, max = 1 }: ProgramInput | ProgramOutput,
  ) => {
    signals.set(id, type === "number" ? { kind, type, min, max } : { kind, type, min: 0, max: 1 });
  };
  for (const input of inputs) add("input", input);
  for (const output of outputs) add("output", output);
  for (const { id, min, max } of variables) signals.set(id, { kind: "var", type: "int", min, max });
  return signals;
}

/** The value of an input until the world sets it. */
export const initialInput = ({ type, min = 0, initial }: ProgramInput): number =>
  initial ?? (type === "number" ? min : 0);

/** Whether a signal can have this value. Only the type `number` allows fractions. */
export function signalTakes({ type, min, max }: ProgramSignal, value: number): boolean {
  return value >= min && value <= max && (type === "number" || Number.isInteger(value));
}

/** A signal's range as text for refusals. */
export function signalRange({ type, min, max }: ProgramSignal): string {
  return type === "bool" ? "0 or 1" : `${min}..${max}`;
}
