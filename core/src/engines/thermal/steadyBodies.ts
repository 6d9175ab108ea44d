import { ambient, type ThermalDesign } from "./document.ts";

/**
 * The free bodies that some chain of links joins to a fixed temperature. Only they settle; the
 * others keep what heat they get.
 */
export function thermalSteadyBodies(design: ThermalDesign): Set<string> {
  const fixed = design.bodies.filter(body => body.fixed).map(({ id }) => id);
  if (design.ambient) fixed.push(ambient);
  const reached = new Set(fixed);
  // a set's iteration also visits what is added on the way
  for (const place of reached) {
    for (const { a, b } of design.links) {
      if (a === place) reached.add(b);
      if (b === place) reached.add(a);
    }
  }
  return new Set(design.bodies.filter(({ id, fixed }) => !fixed && reached.has(id)).map(b => b.id));
}
