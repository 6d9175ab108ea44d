/** Returns the nearest thing within reach. Of equally near ones it is the last, which is drawn on top. */
export function nearestOf<Thing>(
  things: Iterable<Thing>,
  reach: number,
  distanceTo: (thing: Thing) => number,
): Thing | undefined {
  let nearest: Thing | undefined;
  let least = reach;
  for (const thing of things) {
    const distance = distanceTo(thing);
    if (distance > least) continue;
    nearest = thing;
    least = distance;
  }
  return nearest;
}
