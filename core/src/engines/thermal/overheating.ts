import { EngineError } from "../../protocol/engine.ts";
import { roundTo } from "../../protocol/math.ts";

/** A body that would leave the temperatures for which the model holds. */
export interface Overheating {
  body: string;
  /** Whole degC. */
  temperature: number;
}

/** The engine's refusal. `bodyIndex` is the body's index in the design. */
export function overheatingError(body: string, temperature: number, bodyIndex: number) {
  return new EngineError(
    "value_out_of_range",
    `body '${body}' would reach ${roundTo(temperature, 0)} degC: the model has no melting, burning or radiation - lower the power or give the heat a way out`,
    `design/bodies/${bodyIndex}`,
  );
}

/** Parses a refusal's message, so that editors can translate it. */
export function readOverheating(message: string): Overheating | null {
  const match = /body '([a-z0-9_]+)' would reach (-?\d+)/.exec(message);
  return match && { body: match[1]!, temperature: Number(match[2]) };
}
