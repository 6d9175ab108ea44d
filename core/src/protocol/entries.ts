/**
 * The entry of that name, if there is one. Names come from files, where `constructor` is a possible
 * one, so a plain lookup won't do.
 */
export function entryOf<T>(
  entries: Readonly<Record<string, T>> | null | undefined,
  name: string,
): T | undefined {
  return entries && Object.hasOwn(entries, name) ? entries[name] : undefined;
}
