import { roundTo } from "../../protocol/math.ts";
import type { DesignValueMap } from "../../protocol/messages.ts";
import { type Refusal, refusal } from "../../protocol/refusal.ts";
import type { FluidStop } from "./refusals.ts";

/** Above this Reynolds number the flow is no longer laminar. */
export const largestReynolds = 2000;
/** kPa; below it the liquid boils or its gas comes out. */
export const lowestPressure = -90;
/** mL/s; anything less is rounding. */
export const largestBackflow = 1e-6;

/** Where the values of a solved network leave the laminar model. */
export function fluidModelIssues(values: DesignValueMap): Refusal<FluidStop>[] {
  return Object.entries(values).flatMap(([key, value]) => {
    const [name, id = ""] = key.split(":");
    switch (name) {
      case "reynolds":
        return value > largestReynolds ? turbulence("turbulent", id, value) : [];
      case "valve_reynolds":
        return value > largestReynolds ? turbulence("turbulentValve", id, value) : [];
      case "outflow":
        return value < -largestBackflow
          ? refusal(
              `outlet '${id}' would take water in (${value} mL/s): an outlet only lets water out`,
              { reason: "takesIn", outlet: id },
            )
          : [];
      case "pressure":
        return value < lowestPressure
          ? refusal(
              `node '${id}' is at ${value} kPa, below ${lowestPressure} kPa: the liquid would boil or release gas (not modelled)`,
              { reason: "vacuum", node: id, pressure: value },
            )
          : [];
      case "floating_nodes":
        return value > 0
          ? refusal(
              `${value} node(s) are cut off from every tank and outlet: their pressure is undefined`,
              { reason: "floating", nodes: value },
            )
          : [];
      default:
        return [];
    }
  });
}

function turbulence(
  reason: "turbulent" | "turbulentValve",
  pipe: string,
  value: number,
): Refusal<FluidStop> {
  const reynolds = roundTo(value, 0);
  const subject = reason === "turbulent" ? `pipe '${pipe}'` : `the valve of pipe '${pipe}'`;
  return refusal(
    `${subject} has the Reynolds number ${reynolds}, above ${largestReynolds}: the flow is not laminar and the laminar model does not hold`,
    { reason, pipe, reynolds },
  );
}
