import type { DesignDocument } from "../../../../core/src/designs/kinds.ts";
import { throughBinding } from "../../../../core/src/documents/common.ts";
import { entryOf } from "../../../../core/src/protocol/entries.ts";
import type { DesignTies } from "./lesson.ts";
import { entryId, follow, indexOf, isObject } from "./targets.ts";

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

/** The tied numbers that the author has left as the value makes them. */
export function tiedPlaces(design: DesignDocument, { value, numbers }: DesignTies) {
  return numbers.flatMap(({ way, ...binding }) => {
    const end = way.lastIndexOf("/");
    const place = follow(design, way.slice(0, Math.max(end, 0)));
    if (!place) return [];
    const { holder } = place;
    const last = way.slice(end + 1);
    const key = Array.isArray(holder) ? indexOf(holder, last) : last;
    const held = entryOf(holder, key);
    const own = throughBinding({ $param: "", ...binding }, value);
    const holds =
      typeof held === "number" && Math.abs(held - own) <= 1e-9 * Math.max(1, Math.abs(own));
    return holds ? [{ holder, key, binding }] : [];
  });
}

/** Gives tied numbers another value. */
export function setTies(design: DesignDocument, ties: DesignTies, value: number): void {
  for (const { holder, key, binding } of tiedPlaces(design, ties)) {
    holder[key] = throughBinding({ $param: "", ...binding }, value);
  }
  ties.value = value;
}
