import { html, nothing } from "lit-html";
import { Directive, directive } from "lit-html/directive.js";
import { formatValue, parseValue } from "../model/values.ts";
import type { FormContext } from "./context.ts";

export interface ValueInput {
  /** Null where nothing is written. */
  value: number | null;
  unit: string;
  /** Called with null only where the field may be empty. False refuses the value. */
  set(value: number | null): unknown;
  /** Its name, where no label stands around it. */
  aria?: string;
  /** Names the input for automation. */
  k?: string;
  allowEmpty?: boolean;
}

let inputs = 0;

/** A number with its unit. What can't be read stays as it was typed, with the reason under it. */
class NumberField extends Directive {
  private readonly messageId = `valmsg${++inputs}`;
  private unread: { text: string; instead: number | null } | undefined;

  render(form: FormContext, input: ValueInput) {
    const { value, unit, aria, k } = input;
    const shown = (number: number | null) =>
      number === null || !Number.isFinite(number) ? "" : formatValue(number, unit, form.lang, 6);
    // the number may have been set in another way since
    if (this.unread && this.unread.instead !== value) this.unread = undefined;
    const { unread } = this;
    const kept = shown(value);
    return html`<input class=${unread ? "num bad" : "num"} inputmode="decimal" autocomplete="off"
        aria-label=${aria ?? nothing} data-k=${k ?? nothing} .value=${unread?.text ?? kept}
        aria-invalid=${unread ? "true" : nothing} aria-describedby=${unread ? this.messageId : nothing}
        @change=${({ target }: Event) => this.read(form, input, target as HTMLInputElement, shown)} />${
          unread
            ? html`<div class="fieldmsg" data-valmsg id=${this.messageId} role="alert">${
                kept
                  ? form.text("valUnreadableKept", { example: kept, kept })
                  : form.text("valUnreadable", { example: shown(1) })
              }</div>`
            : nothing
        }`;
  }

  private read(
    form: FormContext,
    { value, unit, set, allowEmpty = false }: ValueInput,
    element: HTMLInputElement,
    shown: (number: number | null) => string,
  ): void {
    const text = element.value;
    const empty = text.trim() === "";
    const read = empty ? null : parseValue(text, unit);
    this.unread = undefined;
    if (read === null && !(empty && allowEmpty)) {
      this.unread = { text, instead: value };
      form.redraw();
      return;
    }
    // "0.5" becomes "0.5 m" also when that is what stood there before
    element.value = shown(read);
    if (set(read) === false) element.value = shown(value);
    form.changed();
  }
}

export const valueInput = directive(NumberField);
