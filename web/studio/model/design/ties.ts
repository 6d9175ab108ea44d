import type { DesignDocument } from "../../../../core/src/designs/kinds.ts";
import { entryOf } from "../../../../core/src/protocol/entries.ts";
import { presentTies } from "../ties.ts";
import type { DesignLesson, DesignTarget, DesignTies } from "./lesson.ts";
import { entryId, findTarget, follow, indexOf, isObject } from "./targets.ts";

/** The way to what a JSON pointer leads to, which stays right when lists change. */
export function wayOf(design: DesignDocument, pointer: string): string {
  let here: unknown = design;
  const steps = pointer.slice(1).split("/");
  return steps
    .map(key => {
      const list = Array.isArray(here);
      here = isObject(here) ? entryOf(here, key) : undefined;
      const id = list && entryId(here);
      return typeof id === "string" ? id : key;
    })
    .join("/");
}

/** Tells whether one of the settings sets a number of the design together with others. */
export function tiedNumbers({ design, params }: Pick<DesignLesson, "design" | "params">) {
  const tied = params.flatMap(({ ties }) => (ties ? designTiesNow(design, ties).numbers : []));
  return ({ target }: { readonly target: DesignTarget }): boolean => {
    const holder = findTarget(design, target)?.holder;
    return tied.some(number => number.holder === holder && number.key === target.field);
  };
}

/** The ties as the author has left them; numbers that are gone no longer count. */
export function designTiesNow(design: DesignDocument, { value, numbers }: DesignTies) {
  const present = numbers.flatMap(({ way, ...binding }) => {
    const end = way.lastIndexOf("/");
    const place = follow(design, way.slice(0, Math.max(end, 0)));
    if (!place) return [];
    const { holder } = place;
    const last = way.slice(end + 1);
    const key = Array.isArray(holder) ? indexOf(holder, last) : last;
    const held = entryOf(holder, key);
    return held === undefined ? [] : [{ holder, key, held, binding }];
  });
  return presentTies(value, present);
}
