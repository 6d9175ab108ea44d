import { orderGates } from "../../engines/digital-logic/gateOrder.ts";
import { isGate } from "../../engines/digital-logic/ports.ts";
import type { LogicDesignWire } from "../../lesson/builderTasks.ts";

/**
 * Finds gates that drive each other in a ring. Returns them in the direction of the signal, or
 * null. `drivers` names, for each id, the parts that feed its inputs.
 */
export function findCombinationalLoop(
  components: readonly { id: string; type: string }[],
  drivers: ReadonlyMap<string, readonly string[]>,
): string[] | null {
  const ids = components.filter(({ type }) => isGate(type)).map(({ id }) => id);
  const indexOf = new Map(ids.map((id, i) => [id, i]));
  const { loop } = orderGates(
    ids.map(id => (drivers.get(id) ?? []).flatMap(driver => indexOf.get(driver) ?? [])),
  );
  return loop ? loop.map(i => ids[i]!) : null;
}

/**
 * Returns the shortest feedback loop of each flip-flop that has one: the flip-flop, then the parts
 * up to the one that feeds it.
 */
export function findFeedbackLoops(
  ids: readonly string[],
  types: ReadonlyMap<string, string>,
  wires: readonly Pick<LogicDesignWire, "from" | "to">[],
): string[][] {
  return ids.flatMap(id => {
    const loop = types.get(id) === "dff" ? wayBack(id, wires) : null;
    return loop ? [loop] : [];
  });
}

function wayBack(
  start: string,
  wires: readonly Pick<LogicDesignWire, "from" | "to">[],
): string[] | null {
  const paths = new Map([[start, [start]]]);
  // the loop also visits the entries it adds, in order: a breadth-first search
  for (const [part, path] of paths) {
    for (const { from, to } of wires) {
      if (from.part !== part) continue;
      if (to.part === start) return path;
      if (!paths.has(to.part)) paths.set(to.part, [...path, to.part]);
    }
  }
  return null;
}
