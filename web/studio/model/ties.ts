import { type ParamRef, throughBinding } from "../../../core/src/documents/common.ts";
import { significant } from "./values.ts";

/** A number that follows a value: value × scale + offset. */
export interface TiedHolding {
  /** The number's present value. */
  readonly held: unknown;
  readonly binding: Omit<ParamRef, "$param">;
}

/**
 * The ties that remain after the author's changes. A changed number no longer follows the value; but
 * one that is the value itself, not computed from it, takes the value along. Where there are several
 * such numbers, or none, the value has changed when all of them, or all numbers, have changed alike.
 */
export function presentTies<Number extends TiedHolding>(
  value: number,
  numbers: readonly Number[],
): { value: number; numbers: Number[] } {
  const following = (value: number) =>
    numbers.filter(({ held, binding }) => {
      const own = throughBinding({ $param: "", ...binding }, value);
      return typeof held === "number" && Math.abs(held - own) <= 1e-9 * Math.max(1, Math.abs(own));
    });
  const unchanged = following(value);
  const itself = numbers.filter(({ binding: { scale = 1, offset = 0 } }) => scale === 1 && !offset);
  const leading = itself.length > 0 ? itself : numbers;
  const [first] = leading;
  if (leading.some(number => unchanged.includes(number)) || typeof first?.held !== "number") {
    return { value, numbers: unchanged };
  }
  const { scale = 1, offset = 0 } = first.binding;
  const changed = significant((first.held - offset) / scale);
  const alike = following(changed);
  return leading.every(number => alike.includes(number))
    ? { value: changed, numbers: alike }
    : { value, numbers: unchanged };
}
