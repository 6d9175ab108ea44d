import { niceStep } from "../../tools/charts/axes.ts";
import type { ValueOption, ValueSetting } from "./draft.ts";
import { significant } from "./values.ts";

// The ranges, steps and lists that a value gets when its author first lets learners set it.

/** The value to offer after those that are offered already; null when there is none. */
export type NextValue = (taken: readonly number[], own: number) => number | null;

const multiplied =
  (factor: number, round: (value: number) => number): NextValue =>
  (taken, own) =>
    round((taken.at(-1) ?? own) * factor) || 1;
export const doubled = multiplied(2, significant);
export const halfAsMuchAgain = multiplied(1.5, value => Number(value.toPrecision(6)));

/** Values to choose from that have no names of their own yet. */
export const plainOptions = (values: readonly number[]): ValueOption[] =>
  [...new Set(values)].map(value => ({ value, label: {} }));

/** The slider's range, widened until it holds the value. */
export function rangeAround(
  { min, max }: Pick<ValueSetting, "min" | "max">,
  value: number,
): Pick<ValueSetting, "min" | "max"> {
  const range = { min: Math.min(min, value), max: Math.max(max, value) };
  return range.min < range.max ? range : halfToTwice(value);
}

export function halfToTwice(value: number): Pick<ValueSetting, "min" | "max"> {
  if (value === 0) return { min: 0, max: 1 };
  const [min, max] = value > 0 ? [value / 2, value * 2] : [value * 2, value / 2];
  return { min: significant(min), max: significant(max) };
}

/** A slider over that range in about twenty steps. */
export function newSlider(min: number, max: number): ValueSetting<"slider"> {
  const [lo, hi] = min < max ? [min, max] : [0, 1];
  return {
    control: "slider",
    min: significant(lo),
    max: significant(hi),
    step: niceStep(hi - lo, 20),
    options: [],
    label: {},
    hint: {},
  };
}
