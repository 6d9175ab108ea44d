import { html, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import type { StudioKey } from "../../i18n/studioTexts.ts";
import type { FormContext } from "./context.ts";
import { focusMoved, focusNext } from "./focus.ts";

/**
 * Draws the things of a list that the form changes in place. Each keeps its part of the page when it
 * moves, and with it the focus.
 */
export const eachOf = <Item extends object>(
  list: readonly Item[],
  draw: (item: Item, index: number) => unknown,
) => repeat(list, item => item, draw);

/** Buttons that move a thing within its list or take it out; `after` tidies up. */
export function itemTools<Item>(
  form: FormContext,
  list: Item[],
  index: number,
  after?: () => void,
): TemplateResult {
  const tool = (sign: string, key: StudioKey, disabled: boolean, run: () => void, remove = false) =>
    html`<button type="button" class=${remove ? "btn small danger icon" : "btn small icon"} title=${form.text(key)}
      aria-label=${form.text(key)} ?disabled=${disabled} @click=${({ currentTarget }: Event) => {
        (remove ? focusNext : focusMoved)(form, currentTarget as HTMLElement);
        run();
        after?.();
        form.changed();
      }}>${sign}</button>`;
  const swapWith = (other: number) => () => {
    [list[index], list[other]] = [list[other]!, list[index]!];
  };
  return html`<div class="itools">
    ${tool("↑", "up", index === 0, swapWith(index - 1))}
    ${tool("↓", "down", index === list.length - 1, swapWith(index + 1))}
    ${tool("✕", "remove", false, () => list.splice(index, 1), true)}
  </div>`;
}
