import { html, nothing } from "lit-html";
import type { FormContext } from "./context.ts";

export interface Count {
  label: string;
  value: number;
  min: number;
  max: number;
  k: string;
  id?: string;
  set(value: number): void;
}

/** Whole numbers side by side, each under its name. What is beyond a bound becomes the bound. */
export function counts(form: FormContext, rows: readonly Count[]) {
  return html`<div class="row3 counts">${rows.map(({ label, value, min, max, k, id, set }) => {
    const change = ({ target }: Event) => {
      const input = target as HTMLInputElement;
      const typed = Number.isFinite(input.valueAsNumber) ? input.valueAsNumber : min;
      const kept = Math.min(max, Math.max(min, Math.round(typed)));
      input.value = String(kept);
      set(kept);
      form.changed();
    };
    return html`<label class="mini"><span>${label}</span><input class="num" type="number" step="1"
      min=${min} max=${max} id=${id ?? nothing} data-k=${k} .value=${String(value)} @change=${change} /></label>`;
  })}</div>`;
}
