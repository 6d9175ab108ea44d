// Choosing among the values that a lesson offers.

export const sameNumber = (a: number, b: number): boolean =>
  Math.abs(a - b) <= 1e-9 * Math.max(1, Math.abs(a));

/** Whether two values are the same, but for what computing leaves of rounding. */
export const sameValue = (a: unknown, b: unknown): boolean =>
  typeof a === "number" && typeof b === "number" ? sameNumber(a, b) : a === b;

/** The entry after the present one, at the end the first; also for a value that isn't in the list. */
export function nextIn<Value>(
  list: readonly Value[],
  present: Value,
  same: (a: Value, b: Value) => boolean = sameValue,
): Value | undefined {
  return list[(list.findIndex(value => same(value, present)) + 1) % list.length];
}
