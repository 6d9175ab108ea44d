/**
 * What the eight design kinds share when they judge a learner's edit against the lesson's design.
 * An edit is described by sentences, one per difference that the lesson's task doesn't allow.
 */

/** Whether two members are alike: by their compact JSON text, an absent one counting as null. */
export function sameValue(a: unknown, b: unknown): boolean {
  return a === b || JSON.stringify(a ?? null) === JSON.stringify(b ?? null);
}

/** The members that differ: the lesson's in their order, then those that only the edit has. */
export function changedMembers<T extends object>(lesson: T, edited: T): (keyof T & string)[] {
  const names = new Set([...Object.keys(lesson), ...Object.keys(edited)]) as Set<keyof T & string>;
  return [...names].filter(name => !sameValue(own(lesson, name), own(edited, name)));
}

/** The sentences about top-level members that no editor may change. */
export function frozenMemberProblems<T extends object>(
  lesson: T,
  edited: T,
  frozen: readonly (keyof T & string)[],
): string[] {
  return frozen.filter(name => !sameValue(own(lesson, name), own(edited, name))).map(memberProblem);
}

/** The refusal of a change to a member that no operation of an editor covers. */
export function memberProblem(name: string): string {
  return `'${name}' cannot be changed in the editor`;
}

/** Whether the task offers a number, up to rounding in its last places; no list offers nothing. */
export function offers(offered: readonly number[] | undefined, value: unknown): boolean {
  return (
    typeof value === "number" &&
    (offered ?? []).some(entry => Math.abs(value - entry) <= 1e-9 * Math.max(1, Math.abs(entry)))
  );
}

/** Whether there is anything to choose from. */
export function isOffered(list: readonly unknown[] | undefined): boolean {
  return list !== undefined && list.length > 0;
}

/** Like `offers`, with the same slack for large numbers as for small ones. */
export function offersWithin1e9(offered: readonly number[] | undefined, value: unknown): boolean {
  return (
    typeof value === "number" && (offered ?? []).some(entry => Math.abs(value - entry) <= 1e-9)
  );
}

/** Whether a place lies within [x0, y0, x1, y1], the edges included with a little slack. */
export function insideArea(area: readonly number[], x: number, y: number): boolean {
  const [x0 = 0, y0 = 0, x1 = 0, y1 = 0] = area;
  return x >= x0 - 1e-9 && x <= x1 + 1e-9 && y >= y0 - 1e-9 && y <= y1 + 1e-9;
}

/** The elements of a list by id; ids come from files, so a plain object won't do. */
export function byId<T extends { id: string }>(elements: readonly T[] | undefined): Map<string, T> {
  return new Map((elements ?? []).map(element => [element.id, element]));
}

function own<T extends object>(members: T, name: keyof T & string): unknown {
  return Object.hasOwn(members, name) ? members[name] : undefined;
}
