import { listOf, type Members, objects } from "../documents/common.ts";
import type { JsonSchema } from "../protocol/platform.ts";
import { requireAtMost, requireList } from "./designChecks.ts";

/**
 * The lists of things that a design has. Each kind tells them once, in a table beside its document that
 * the compiler keeps complete; schemas, limits, checks and editing rules follow from it. Whoever treats
 * lists differently has a table of its own by the same names, so a new list can't be forgotten.
 */
export type DesignLists<Design> = {
  readonly [Name in ListName<Design>]: DesignList &
    (undefined extends Design[Name] ? { readonly optional: true } : { readonly optional?: never });
};

/** The names of a design's members that are lists of things. */
export type ListName<Design> = {
  [Name in keyof Design]-?: NonNullable<Design[Name]> extends readonly object[] ? Name : never;
}[keyof Design] &
  string;

export type ThingOf<Design, Name extends ListName<Design>> =
  NonNullable<Design[Name]> extends readonly (infer Thing)[] ? Thing : never;

/** What is to be done with the things of each list; `place` names the thing in refusals. */
export type ByList<Design, Result, Name extends ListName<Design> = ListName<Design>> = {
  readonly [List in Name]: (thing: ThingOf<Design, List>, place: string) => Result;
};

/** Does with every thing what its list asks for, the lists in the order of the table. */
export function fromEachThing<
  Design extends object,
  Result,
  Name extends ListName<Design> = ListName<Design>,
>(design: Design, by: ByList<Design, Result, Name>): Result[] {
  const members = new Map<string, unknown>(Object.entries(design));
  // the compiler can't see that each function gets the things of its own list
  const functions = Object.entries(by) as [string, (thing: unknown, place: string) => Result][];
  return functions.flatMap(([name, use]) => {
    const things = (members.get(name) ?? []) as readonly unknown[];
    return things.map((thing, i) => use(thing, `${name}/${i}`));
  });
}

export interface DesignList {
  /** The schema of one thing. */
  readonly item: JsonSchema;
  /** The least number of things, where the engine needs any. */
  readonly least?: number;
  /** The largest number of things that the engine takes. */
  readonly most: number;
  /** Learners can't change it, whatever the lesson allows. */
  readonly frozen?: true;
}

type Lists = Readonly<Record<string, DesignList & { readonly optional?: true }>>;

/** The names of a table's lists, in its order. */
export const listNames = <Table extends Lists>(lists: Table) =>
  Object.keys(lists) as (keyof Table & string)[];

/** The lists as members of the design's schema: those that it must have, and the others. */
export function listMembers(lists: Lists): { required: Members; optional: Members } {
  const members = (wanted: boolean): Members =>
    Object.fromEntries(
      Object.entries(lists)
        .filter(([, { optional = false }]) => optional === wanted)
        .map(([name, { item, least = 0, most }]) => [name, listOf(item, least, most)]),
    );
  return { required: members(false), optional: members(true) };
}

/** The lists that an editor's start and a challenge's solution may replace. */
export const editedLists = (lists: Lists): Members =>
  Object.fromEntries(
    Object.entries(lists)
      .filter(([, { frozen }]) => !frozen)
      .map(([name, { most }]) => [name, objects(most)]),
  );

/** The names of the lists that learners can't change. */
export const frozenLists = <Table extends Lists>(lists: Table) =>
  listNames(lists).filter(name => lists[name]!.frozen);

/** Refuses a design in which a member of the table isn't a list, or is longer than the engine takes. */
export function requireDesignLists(design: object, lists: Lists): void {
  const members = new Map<string, unknown>(Object.entries(design));
  for (const [name, { most, optional }] of Object.entries(lists)) {
    const list = members.get(name) ?? (optional ? [] : undefined);
    requireList(list, name);
    requireAtMost(most, (list as unknown[]).length, name);
  }
}
