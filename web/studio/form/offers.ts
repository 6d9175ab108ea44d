import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { contentLanguage, type LabelPair } from "../model/bilingual.ts";
import type { ValueOption } from "../model/draft.ts";
import type { FormContext } from "./context.ts";
import {
  addButton,
  type ButtonOptions,
  checks,
  type FieldOptions,
  field,
  removeButton,
  type TextsOptions,
  texts,
} from "./fields.ts";
import { undoButton } from "./lists.ts";
import { valueInput } from "./valueInput.ts";

// Fields for the operations and choices that learners get.

export interface CheckField<Value extends string> extends FieldOptions {
  rows: readonly { value: Value; text: string }[];
  /** Begins the ids of the boxes: `eop` for `eop_delete`. */
  ids: string;
  chosen: readonly Value[];
  set(chosen: Value[]): void;
}

/** A field of check boxes. */
export function checkField<Value extends string>(
  form: FormContext,
  { rows, ids, chosen, set, className = "", ...options }: CheckField<Value>,
): TemplateResult {
  return field(
    form,
    { ...options, className: `checks ${className}`.trim() },
    checks(form, {
      rows: rows.map(row => ({ ...row, id: `${ids}_${row.value}` })),
      chosen,
      set,
    }),
  );
}

export interface ValueList {
  /** Read aloud with each value's position. */
  label: string;
  values: readonly number[];
  unit: string;
  /** Begins the names of the inputs for automation: `earea` for `earea_0`. */
  k: string;
  set(index: number, value: number): void;
  remove(index: number): void;
  /** The draft's list, where its values have names and can come back with them. */
  named?: readonly object[];
  /** The button that adds a value. */
  add: Pick<ButtonOptions, "id" | "k" | "run">;
  least?: number;
  most?: number;
}

/** Values side by side, each of which can be taken away. */
export function valueList(form: FormContext, list: ValueList): TemplateResult {
  const { label, values, unit, k, set, remove, named = [], add, least = 0, most = Infinity } = list;
  return html`<div class="options">
    ${values.map(
      (value, i) =>
        html`<span class="option">${valueInput(form, {
          value,
          unit,
          k: `${k}_${i}`,
          aria: `${label}: ${i + 1}`,
          set: typed => set(i, typed ?? value),
        })}${values.length > least ? removeButton(form, { run: () => remove(i) }) : nothing}</span>`,
    )}
    ${undoButton(named)}
    ${values.length < most ? addButton(form, { ...add, label: form.text("addValue") }) : nothing}
  </div>`;
}

/**
 * A field for the name under which learners choose each value. It shows the value too, so that a name
 * which still tells an earlier number is seen.
 */
export const valueNames = (
  form: FormContext,
  options: readonly ValueOption[],
  automatic: (value: number) => LabelPair,
  place: (index: number) => Pick<TextsOptions, "where" | "k">,
) =>
  repeat(
    options,
    option => option,
    ({ value, label }, i) => {
      const auto = automatic(value);
      return texts(form, {
        label: `${form.text("valueLabel")}: ${auto[contentLanguage(form.lang)]}`,
        value: label,
        auto,
        ...place(i),
      });
    },
  );
