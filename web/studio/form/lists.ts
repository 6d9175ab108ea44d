import { html, nothing, type TemplateResult } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import { repeat } from "lit-html/directives/repeat.js";
import type { StudioKey } from "../../i18n/studioTexts.ts";
import { firstFreeId } from "../model/values.ts";
import type { FormContext } from "./context.ts";
import { backButton, removeButton } from "./fields.ts";
import { focusAdded, focusMoved } from "./focus.ts";

/** A thing that was taken out of a list, with all that its author wrote in it. */
interface Removed {
  readonly form: FormContext;
  readonly item: object & { id?: string };
  readonly index: number;
  readonly after: (() => void) | undefined;
}

/** What the lists of the open draft have lost, the latest last. */
const removed = new WeakMap<readonly object[], readonly Removed[]>();

/**
 * Draws the things of a list that the form changes in place. Each keeps its part of the page when it
 * moves, and with it the focus. Where one was taken out stands the button that brings it back;
 * `around` puts that into a row of its own where a list needs one.
 */
export function eachOf<Item extends object>(
  list: readonly Item[],
  draw: (item: Item, index: number) => unknown,
  around = (undo: unknown) => undo,
) {
  const gap = removed.get(list)?.at(-1);
  const at = Math.min(gap?.index ?? Infinity, list.length);
  const shown = [...list.slice(0, at), ...(gap ? [gap] : []), ...list.slice(at)];
  return repeat(
    shown,
    item => item,
    (item, i) => (item === gap ? around(undoButton(list)) : draw(item as Item, i > at ? i - 1 : i)),
  );
}

/** Takes a thing out of a list until its author wants it back; `after` tidies up both times. */
export function takeOut<Item extends object>(
  form: FormContext,
  list: Item[],
  index: number,
  after?: () => void,
): void {
  const [item] = list.splice(index, 1);
  if (item) removed.set(list, [...(removed.get(list) ?? []), { form, item, index, after }]);
  after?.();
}

/** The button that brings back what a list lost last, for lists that `eachOf` doesn't draw. */
export function undoButton(list: readonly object[]): unknown {
  const gap = removed.get(list)?.at(-1);
  if (!gap) return nothing;
  const { form } = gap;
  const run = () => {
    focusAdded(form);
    giveBack(list as { id?: string }[], gap);
  };
  return keyed(gap, backButton(form, run));
}

function giveBack(list: { id?: string }[], gap: Removed): void {
  const { item, index, after } = gap;
  // a new thing may have got its id
  if (item.id !== undefined && list.some(({ id }) => id === item.id)) {
    item.id = firstFreeId(item.id.replace(/\d+$/, ""), list as { id: string }[]);
  }
  list.splice(index, 0, item);
  after?.();
  // a setting can't come back before the thing that it belongs to
  if (list.includes(item)) removed.set(list, removed.get(list)?.filter(one => one !== gap) ?? []);
}

/** Buttons that move a thing within its list or take it out; `after` tidies up. */
export function itemTools<Item extends object>(
  form: FormContext,
  list: Item[],
  index: number,
  after?: () => void,
): TemplateResult {
  const move = (sign: string, key: StudioKey, other: number) =>
    html`<button type="button" class="btn small icon" title=${form.text(key)}
      aria-label=${form.text(key)} ?disabled=${!(other in list)} @click=${({
        currentTarget,
      }: Event) => {
        focusMoved(form, currentTarget as HTMLElement);
        [list[index], list[other]] = [list[other]!, list[index]!];
        after?.();
        form.changed();
      }}>${sign}</button>`;
  return html`<div class="itools">
    ${move("↑", "up", index - 1)}
    ${move("↓", "down", index + 1)}
    ${removeButton(form, { run: () => takeOut(form, list, index, after) })}
  </div>`;
}
