import { byId } from "../../page/dom.ts";
import type { FormContext } from "./context.ts";

// Where the work goes on after a button has changed a list. The editors inside the form look after
// themselves.

const all = (selector: string): HTMLElement[] =>
  [...byId("sMain").querySelectorAll<HTMLElement>(selector)].filter(
    element => !element.closest(".bpanel"),
  );

/** Called before something is added: its first text field gets the focus. */
export function focusAdded(form: FormContext): void {
  const fields = "input, textarea, select";
  const before = new Set(all(fields));
  form.afterDrawing(() => {
    const added = all(fields).filter(
      field => !before.has(field) && field.getClientRects().length > 0,
    );
    const text = added.find(field => field.matches("textarea, input:not([type=checkbox])"));
    (text ?? added[0])?.focus();
  });
}

/**
 * Called before a thing is taken away: the focus goes from its ✕ to the button that brings it back, or
 * else to the next ✕ of the list.
 */
export function focusNext(form: FormContext, pressed: HTMLElement): void {
  const stops = all(".btn.danger.icon, .btn.add, .adder");
  const at = stops.indexOf(pressed);
  const depth = depthOf(pressed);
  const before = all(".undo");
  form.afterDrawing(() => {
    const undo = all(".undo").find(button => !before.includes(button));
    if (undo) {
      undo.focus();
      return;
    }
    // the last button of a list may have gone in place of the one that was pressed
    if (pressed.isConnected) {
      pressed.focus();
      return;
    }
    // what lies deeper belongs to a neighbour, and a list ends with the control that adds to it
    const isStop = (stop: HTMLElement) => stop.isConnected && depthOf(stop) <= depth;
    const next = stops.slice(at + 1).find(isStop);
    const previous = stops.slice(0, at).reverse().find(isStop);
    const isRemover = (stop?: HTMLElement) => stop?.matches(".danger") === true;
    (!isRemover(next) && isRemover(previous) ? previous : next)?.focus();
  });
}

/** Called before a thing is moved: the focus moves with it, off a button that has done all it can. */
export function focusMoved(form: FormContext, pressed: HTMLElement): void {
  form.afterDrawing(() => {
    const tools = pressed.parentElement;
    const next = pressed.matches(":disabled") ? tools?.querySelector("button:enabled") : pressed;
    (next as HTMLElement | null | undefined)?.focus();
  });
}

function depthOf(element: Element): number {
  let depth = 0;
  for (let one = element.parentElement; one; one = one.parentElement) depth++;
  return depth;
}
