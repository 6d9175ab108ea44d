import {
  type DesignDocument,
  type DesignKind,
  designKindRules,
} from "../../../../core/src/designs/kinds.ts";
import { entryOf } from "../../../../core/src/protocol/entries.ts";
import type { LabelPair } from "../bilingual.ts";
import { targetKey } from "../builtLesson.ts";
import { keptByNames } from "./keptByNames.ts";
import type { DesignTarget } from "./lesson.ts";
import { designProfile } from "./profiles.ts";

/** Where something stands in a design. */
export interface Place {
  readonly holder: Record<string, unknown>;
  /** The holder's JSON pointer in the design. */
  readonly pointer: string;
}

/** The way to the object that has the target's member. */
export function wayTo(kind: DesignKind, { obj, id }: DesignTarget): string | undefined {
  const ids = id.split(".");
  return entryOf(designProfile(kind).places, obj)?.replace(/\*/g, () => ids.shift() ?? "");
}

/** Finds the object that has the target's member; null when the design no longer has it. */
export function findTarget(design: DesignDocument, target: DesignTarget): Place | null {
  const way = wayTo(design.kind, target);
  return way === undefined ? null : follow(design, way);
}

export function follow(design: DesignDocument, way: string): Place | null {
  let here: unknown = design;
  let pointer = "";
  for (const step of way === "" ? [] : way.split("/")) {
    const key = Array.isArray(here) ? indexOf(here, step) : step;
    here = isObject(here) ? entryOf(here, key) : undefined;
    pointer += `/${key}`;
  }
  return isObject(here) ? { holder: here, pointer } : null;
}

export const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null;

/** An entry goes by its id, by the node that it stands on, or else by its position. */
export const entryId = (entry: unknown): unknown => isObject(entry) && (entry.id ?? entry.node);

export function indexOf(list: readonly unknown[], id: string): string {
  const found = list.findIndex(entry => entryId(entry) === id);
  return found < 0 ? id : String(found);
}

/** m/s², where a design doesn't say. */
const standardGravity = 9.80665;

/** The target's value in the design: a number, or in a pack's design the parameter that gives it. */
export function targetRaw(design: DesignDocument, target: DesignTarget): unknown {
  const place = findTarget(design, target);
  const value = place && entryOf(place.holder, target.field);
  const isGravity = target.obj === "design" && target.field === "gravity";
  return isGravity ? (value ?? standardGravity) : (value ?? undefined);
}

export function setTarget(design: DesignDocument, target: DesignTarget, value: unknown): boolean {
  const place = findTarget(design, target);
  if (place) place.holder[target.field] = value;
  return place !== null;
}

function targetUnit(design: DesignDocument, target: DesignTarget): string {
  const { obj, field } = target;
  const pointer = findTarget(design, target)?.pointer ?? `/${obj}`;
  return designKindRules(design.kind).fieldUnit(field, design, `${pointer}/${field}`) ?? "1";
}

export interface DesignValue {
  readonly target: DesignTarget;
  readonly value: number;
  readonly unit: string;
  readonly label: LabelPair;
  /** The name of its thing alone. */
  readonly thing: LabelPair;
}

/** Every number of the design that a lesson may make adjustable, in the order of its things. */
export const tunableValues = keptByNames((design, names): readonly DesignValue[] => {
  const values = new Map<string, DesignValue>();
  for (const { label, thing = label, ...target } of designProfile(design.kind).targets(
    design,
    names,
  )) {
    const value = targetRaw(design, target);
    const key = targetKey(target);
    if (typeof value !== "number" || values.has(key)) continue;
    values.set(key, { target, value, unit: targetUnit(design, target), label, thing });
  }
  return [...values.values()];
});

/** The words that begin parameter ids, where the object's own isn't used. */
const idWords: ReadonlyMap<string, string> = new Map([
  ["obstacle", "obs"],
  ["checkpoint", "cp"],
  ["component", "part"],
  ["member", "bar"],
  ["material", "mat"],
  ["change", "test"],
  ["design", ""],
]);
/** Of parameters and measurements. */
export const longestId = 64;

/** The parameter that sets the target: `bar_ab_area`, `setpoint2_value`. */
export function designParamId({ obj, id, field }: DesignTarget): string {
  const word = idWords.get(obj) ?? obj;
  const isPosition = /^\d+$/.test(id);
  const parts =
    obj === "transition"
      ? [field === "b" ? "threshold" : "timer", id]
      : isPosition
        ? [`${word}${Number(id) + 1}`, field]
        : [word, id, field];
  return parts
    .filter(part => part !== "")
    .join("_")
    .toLowerCase()
    .replace(/[^a-z0-9_]/g, "_")
    .slice(0, longestId);
}
