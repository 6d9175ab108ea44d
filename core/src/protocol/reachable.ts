/** Returns the starting places and all that links connect to them, in either direction. */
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
  // iterating a set also visits the places added meanwhile
  for (const place of reached) for (const next of neighbours.get(place) ?? []) reached.add(next);
  return reached;
}
