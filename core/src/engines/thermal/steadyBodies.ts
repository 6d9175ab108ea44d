import { reachable } from "../../protocol/reachable.ts";
import { ambient, type ThermalDesign } from "./document.ts";

/**
 * The free bodies that some chain of links joins to a fixed temperature. Only they settle; the
 * others store all the heat they receive.
 */
export function thermalSteadyBodies(design: ThermalDesign): Set<string> {
  const fixed = design.bodies.filter(body => body.fixed).map(({ id }) => id);
  if (design.ambient) fixed.push(ambient);
  const reached = reachable(
    fixed,
    design.links.map(({ a, b }) => [a, b]),
  );
  return new Set(design.bodies.filter(({ id, fixed }) => !fixed && reached.has(id)).map(b => b.id));
}
