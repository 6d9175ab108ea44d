import { html, nothing } from "lit-html";
import { Directive, directive } from "lit-html/directive.js";
import { formatValue, parseValue } from "../model/values.ts";
import type { FormContext } from "./context.ts";

interface ReadInput<Value> {
  /** Null where nothing is written. */
  value: Value | null;
  /** Called with null only where the field may be empty. False refuses the value. */
  set(value: Value | null): unknown;
  /** Its name, where no label stands around it. */
  aria?: string;
  /** Names the input for automation. */
  k?: string;
  allowEmpty?: boolean;
}

export interface ValueInput extends ReadInput<number> {
  unit: string;
}

/** A field for what is written in a form of its own. */
export interface WrittenInput<Value> extends ReadInput<Value> {
  show(value: Value): string;
  /** Null where the text can't be read. */
  read(text: string): Value | null;
  /** Said to an author whose text can't be read. */
  example: Value;
  /** The whole sentence, where a number isn't what is wanted. */
  problem?: string;
}

let inputs = 0;

/** What can't be read stays as it was typed, with the reason under it. */
class WrittenField extends Directive {
  private readonly messageId = `valmsg${++inputs}`;
  private unread: { text: string; instead: string } | undefined;
  /** What the lesson has, as it is written. */
  private kept = "";

  render<Value>(form: FormContext, input: WrittenInput<Value>) {
    const { value, show, example, problem, aria, k } = input;
    const kept = value === null ? "" : show(value);
    this.kept = kept;
    // the value may have been set in another way since
    if (this.unread && this.unread.instead !== kept) this.unread = undefined;
    const { unread } = this;
    return html`<input class=${unread ? "num bad" : "num"} inputmode=${typeof example === "number" ? "decimal" : nothing} autocomplete="off"
        aria-label=${aria ?? nothing} data-k=${k ?? nothing} .value=${unread?.text ?? kept}
        aria-invalid=${unread ? "true" : nothing} aria-describedby=${unread ? this.messageId : nothing}
        @change=${({ target }: Event) => this.read(form, input, target as HTMLInputElement)} />${
          unread
            ? html`<div class="fieldmsg" data-valmsg id=${this.messageId} role="alert">${
                problem ??
                (kept
                  ? form.text("valUnreadableKept", { example: kept, kept })
                  : form.text("valUnreadable", { example: show(example) }))
              }</div>`
            : nothing
        }`;
  }

  private read<Value>(
    form: FormContext,
    { set, read, allowEmpty = false }: WrittenInput<Value>,
    element: HTMLInputElement,
  ): void {
    const text = element.value;
    const empty = text.trim() === "";
    const value = empty ? null : read(text);
    this.unread = undefined;
    if (value === null && !(empty && allowEmpty)) {
      this.unread = { text, instead: this.kept };
      form.redraw();
      return;
    }
    set(value);
    // "0.5" becomes "0.5 m", and what was refused or rounded what the lesson has, also when that is
    // what stood there before
    form.afterDrawing(() => {
      element.value = this.kept;
    });
    form.changed();
  }
}

const writtenField = directive(WrittenField);

/** A field for a value that `read` can read. */
export const writtenInput = <Value>(form: FormContext, input: WrittenInput<Value>) =>
  writtenField(form, input);

/** A number with its unit. */
export const valueInput = (form: FormContext, { unit, value, ...input }: ValueInput) =>
  writtenInput(form, {
    ...input,
    value: value !== null && Number.isFinite(value) ? value : null,
    show: (number: number) => formatValue(number, unit, form.lang, 6),
    read: text => parseValue(text, unit),
    example: 1,
  });
