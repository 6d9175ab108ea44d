import type { GeneralReason } from "../protocol/refusal.ts";
import { isDesignId, refuseDesign } from "./designEngine.ts";
import type { DesignValueInfo } from "./designKind.ts";

/** The bounds of a quantity, both included, and its unit, if any, as refusals write it. */
export type ValueRange = readonly [lowest: number, highest: number, unit?: string];

export function inRange(value: unknown, [lowest, highest]: ValueRange): value is number {
  return typeof value === "number" && value >= lowest && value <= highest;
}

export function rangeText([lowest, highest, unit]: ValueRange): string {
  return `${lowest} to ${highest}${unit === undefined ? "" : ` ${unit}`}`;
}

/** The reason for a value outside its range. */
export function outside([lowest, highest]: ValueRange): GeneralReason {
  return { reason: "between", lowest, highest };
}

/** Refuses a value outside its range; the message is the subject followed by the range. */
export function requireRange(
  value: unknown,
  range: ValueRange,
  subject: string,
  place: string,
): void {
  if (inRange(value, range)) return;
  refuseDesign(`${subject} ${rangeText(range)}`, place, outside(range));
}

export function requireList(list: unknown, name: string): void {
  if (!Array.isArray(list)) refuseDesign(`'${name}' must be a list`, name);
}

/** Refuses more elements than the engine takes; `place` is the list that holds them. */
export function requireAtMost(limit: number, count: number, name: string, place = name): void {
  if (count <= limit) return;
  const why = { reason: "tooMany", most: limit };
  refuseDesign(`more than ${limit} ${name}`, place, why, "limit_exceeded");
}

/** Adds an element's id to `taken`. Refuses an invalid or taken id with the message `refusal`. */
export function takeId(
  taken: Set<string>,
  element: { id: string },
  refusal: string,
  place: string,
): void {
  const id: unknown = element?.id;
  if (!isDesignId(id) || taken.has(id)) refuseDesign(refusal, place);
  taken.add(id);
}

/** Values that an engine reports for each of some elements: their units by name. */
export interface ElementValues {
  units: ReadonlyMap<string, string>;
  /** Whether the design has an element of that id to which the values apply. */
  applyTo(id: string): boolean;
}

/**
 * Finds the unit of a value key, which is "name" or "name:element". Returns null for an unknown
 * key.
 */
export function findValueUnit(
  key: string,
  totals: ReadonlyMap<string, string>,
  elements: readonly ElementValues[],
): DesignValueInfo | null {
  const [name = "", id] = key.split(":");
  const unit =
    id === undefined
      ? totals.get(name)
      : elements.find(({ units, applyTo }) => units.has(name) && applyTo(id))?.units.get(name);
  return unit === undefined ? null : { unit };
}

/** The values that are reported of each list's things, with their units by the lists' names. */
export const valuesByList = <Name extends string>(
  design: { readonly [List in Name]?: readonly { id: string }[] },
  units: Readonly<Record<Name, ReadonlyMap<string, string>>>,
): ElementValues[] =>
  (Object.keys(units) as Name[]).map(list => ({
    units: units[list],
    applyTo: id => hasId(design[list], id),
  }));

/** A table of units by name; a map, because names come from files. */
export function unitTable(units: Readonly<Record<string, string>>): ReadonlyMap<string, string> {
  return new Map(Object.entries(units));
}

export function hasId(elements: readonly { id: string }[] | undefined, id: unknown): boolean {
  return (elements ?? []).some(element => element.id === id);
}
