import { designFault } from "../../../../core/src/designs/check.ts";
import type { DesignDocument } from "../../../../core/src/designs/kinds.ts";
import { sameValue } from "../../../../core/src/engines/editRules.ts";
import { entryOf } from "../../../../core/src/protocol/entries.ts";
import type { DesignLesson } from "./lesson.ts";
import { entryId, isObject } from "./targets.ts";

/**
 * Learners begin with another design than `before`. The solutions keep what their author has changed
 * and follow in all else, so that they still are what a learner can make. One that can't follow stays
 * as it is.
 */
export function solutionsFollow({ design, editor }: DesignLesson, before: DesignDocument): void {
  const start = editor.start ?? design;
  for (const challenge of editor.challenges) {
    const next = followed(before, challenge.solution, start) as DesignDocument;
    if (designFault(next) === null) challenge.solution = next;
  }
}

/**
 * Returns the new value of a member that was edited to `own` while the original went from `before`
 * to `now`.
 */
function followed(before: unknown, own: unknown, now: unknown): unknown {
  if (sameValue(before, own)) return now;
  if (sameValue(before, now)) return own;
  const lists = [before, own, now];
  if (lists.every(isList)) return followedList(...(lists as [Item[], Item[], Item[]]));
  if (!isObject(own) || !isObject(now) || Array.isArray(own) || Array.isArray(now)) return own;
  const was = isObject(before) ? before : {};
  const members = [...new Set([...Object.keys(now), ...Object.keys(own)])].flatMap(name => {
    const value = followed(entryOf(was, name), entryOf(own, name), entryOf(now, name));
    return value === undefined ? [] : [[name, value]];
  });
  return Object.fromEntries(members);
}

type Item = Record<string, unknown>;

/** A list whose entries go by their ids. */
const isList = (value: unknown): value is Item[] =>
  Array.isArray(value) && value.every(entry => typeof entryId(entry) === "string");

function followedList(before: readonly Item[], own: readonly Item[], now: readonly Item[]): Item[] {
  const [was, edited, next] = [before, own, now].map(byId) as [Entries, Entries, Entries];
  const ids = new Set([...next.keys(), ...edited.keys()]);
  return [...ids].flatMap(id => {
    const entry = followed(was.get(id), edited.get(id), next.get(id));
    return isObject(entry) ? [entry] : [];
  });
}

type Entries = ReadonlyMap<unknown, Item>;

const byId = (list: readonly Item[]): Entries =>
  new Map(list.map(entry => [entryId(entry), entry]));
