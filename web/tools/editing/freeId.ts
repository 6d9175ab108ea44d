/** The first id of the form `prefix` and a number that isn't taken. */
export function freeId(prefix: string, isTaken: (id: string) => unknown): string {
  let n = 1;
  while (isTaken(`${prefix}${n}`)) n++;
  return `${prefix}${n}`;
}
