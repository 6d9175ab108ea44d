import { roundTo } from "../../protocol/math.ts";
import type { DesignValueMap } from "../../protocol/messages.ts";

/** Above this Reynolds number the flow is no longer laminar. */
export const largestReynolds = 2000;
/** kPa; below it the liquid boils or its gas comes out. */
export const lowestPressure = -90;
/** mL/s; anything less is rounding. */
export const largestBackflow = 1e-6;

/** Sentences on where the values of a solved network leave the laminar model. */
export function fluidModelIssues(values: DesignValueMap): string[] {
  return Object.entries(values).flatMap(([key, value]) => {
    const [name, id] = key.split(":");
    switch (name) {
      case "reynolds":
        return value > largestReynolds ? turbulence(`pipe '${id}'`, value) : [];
      case "valve_reynolds":
        return value > largestReynolds ? turbulence(`the valve of pipe '${id}'`, value) : [];
      case "outflow":
        return value < -largestBackflow
          ? `outlet '${id}' would take water in (${value} mL/s): an outlet only lets water out`
          : [];
      case "pressure":
        return value < lowestPressure
          ? `node '${id}' is at ${value} kPa, below ${lowestPressure} kPa: the liquid would boil or release gas (not modelled)`
          : [];
      case "floating_nodes":
        return value > 0
          ? `${value} node(s) are cut off from every tank and outlet: their pressure is undefined`
          : [];
      default:
        return [];
    }
  });
}

function turbulence(subject: string, reynolds: number): string {
  return `${subject} has the Reynolds number ${roundTo(reynolds, 0)}, above ${largestReynolds}: the flow is not laminar and the laminar model does not hold`;
}
