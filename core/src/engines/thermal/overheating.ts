import { EngineError } from "../../protocol/engine.ts";
import { roundTo } from "../../protocol/math.ts";
import type { ThermalStop } from "./refusals.ts";

/** The engine's refusal. `bodyIndex` is the body's index in the design. */
export function overheatingError(body: string, exactTemperature: number, bodyIndex: number) {
  const temperature = roundTo(exactTemperature, 0);
  const why = { reason: "overheating", body, temperature } satisfies ThermalStop;
  return new EngineError(
    "value_out_of_range",
    `body '${body}' would reach ${temperature} degC: the model has no melting, burning or radiation - lower the power or give the heat a way out`,
    `design/bodies/${bodyIndex}`,
    why,
  );
}
