/** All places to which the links lead from the starting ones, whichever way, and those themselves. */
export function reachable<Place>(
  starts: Iterable<Place>,
  links: Iterable<readonly [Place, Place]>,
): Set<Place> {
  const neighbours = new Map<Place, Place[]>();
  const join = (from: Place, to: Place) => {
    const known = neighbours.get(from);
    if (known) known.push(to);
    else neighbours.set(from, [to]);
  };
  for (const [a, b] of links) {
    join(a, b);
    join(b, a);
  }
  const reached = new Set(starts);
  // a set's iteration also visits what is added on the way
  for (const place of reached) for (const next of neighbours.get(place) ?? []) reached.add(next);
  return reached;
}
