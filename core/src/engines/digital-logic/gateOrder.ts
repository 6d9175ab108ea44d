/**
 * Orders gates so that each comes after those that drive it. `drivers[i]` lists the gates that feed
 * gate i. When gates depend on themselves, returns one such loop instead, in the direction of the
 * signal.
 */
export function orderGates(
  drivers: readonly (readonly number[])[],
): { order: number[]; loop?: undefined } | { loop: number[]; order?: undefined } {
  const order: number[] = [];
  const settled = drivers.map(() => false);
  for (let known = -1; known < order.length; ) {
    known = order.length;
    drivers.forEach((feeding, gate) => {
      if (settled[gate] || !feeding.every(driver => settled[driver])) return;
      settled[gate] = true;
      order.push(gate);
    });
  }
  if (order.length === drivers.length) return { order };

  // every gate left has a driver among those left, so walking against the signal must repeat
  const walk: number[] = [];
  let gate = settled.indexOf(false);
  while (!walk.includes(gate)) {
    walk.push(gate);
    gate = drivers[gate]!.find(driver => !settled[driver])!;
  }
  return { loop: walk.slice(walk.indexOf(gate)).reverse() };
}

/** Formats a loop for refusals. The first gate is repeated at the end. */
export function loopText(gates: readonly string[]): string {
  return `combinational loop ${[...gates, gates[0]].join(" -> ")}`;
}
