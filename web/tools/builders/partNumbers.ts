/** The number at the end of an id; empty for a thing that a lesson has named by a word. */
export const numberIn = (id: string) => /\d+$/.exec(id)?.[0] ?? "";

/**
 * The number of an id, or the letter of a thing that a lesson has named, by its place among those:
 * such ids are English words, which the learner may not read.
 */
export function numberOrLetter(id: string, alike: readonly { id: string }[]): string {
  const place = named(alike).findIndex(other => other.id === id);
  return numberIn(id) || (place < 0 ? "" : letterAt(place));
}

/** The same, but nothing for the only thing without a number: its type is name enough. */
export const numberIfNeeded = (id: string, alike: readonly { id: string }[]): string =>
  named(alike).length > 1 ? numberOrLetter(id, alike) : numberIn(id);

const named = (things: readonly { id: string }[]) => things.filter(({ id }) => !numberIn(id));

/** A to Z, then AA, BB and so on. */
const letterAt = (index: number) =>
  String.fromCharCode("A".charCodeAt(0) + (index % 26)).repeat(Math.floor(index / 26) + 1);
