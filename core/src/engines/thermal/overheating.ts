import { EngineError } from "../../protocol/engine.ts";
import { roundTo } from "../../protocol/math.ts";

/** A body that a run would take out of the temperatures for which the model holds. */
export interface Overheating {
  body: string;
  /** Whole degC. */
  temperature: number;
}

/** The engine's refusal; `bodyIndex` is the body's place in the design. */
export function overheatingError(body: string, temperature: number, bodyIndex: number) {
  return new EngineError(
    "value_out_of_range",
    `body '${body}' would reach ${roundTo(temperature, 0)} degC: the model has no melting, burning or radiation - lower the power or give the heat a way out`,
    `design/bodies/${bodyIndex}`,
  );
}

/** Reads a refusal's message back, so that an editor can say it in the learner's language. */
export function readOverheating(message: string): Overheating | null {
  const match = /body '([a-z0-9_]+)' would reach (-?\d+)/.exec(message);
  return match && { body: match[1]!, temperature: Number(match[2]) };
}
