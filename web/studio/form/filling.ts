import { nothing } from "lit-html";
import { sameValue } from "../../../core/src/engines/editRules.ts";
import { entryOf } from "../../../core/src/protocol/entries.ts";
import { copyOfState, restoreState } from "../model/merging.ts";
import type { FormContext } from "./context.ts";
import { backButton } from "./fields.ts";

/** What buttons have changed in the draft: as its author had it, and as it became. */
const filled = new WeakMap<object, { before: object; after: object }>();

/** Changes a list or record of the draft all at once. What was written there can be had back. */
export function fill(target: object, run: () => void): void {
  const before = copyOfState(target);
  run();
  if (!holds(target, before)) filled.set(target, { before, after: copyOfState(target) });
}

/** The button that takes the change back, until the author goes on with what has come of it. */
export function unfillButton(form: FormContext, target: object): unknown {
  const { before, after } = filled.get(target) ?? {};
  if (!before || !sameValue(after, target)) return nothing;
  return backButton(form, () => restoreState({ target }, { target: before }));
}

/** Whether all that was written before is there still. */
function holds(now: unknown, before: unknown): boolean {
  if (typeof before !== "object" || before === null) return before === null || now === before;
  return Object.entries(before).every(([name, part]) =>
    holds(entryOf(now as typeof before & Readonly<Record<string, unknown>>, name), part),
  );
}
