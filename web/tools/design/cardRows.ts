import { html, noChange, nothing, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { roundTo } from "../../../core/src/protocol/math.ts";
import { formatPlainNumber } from "../../i18n/numbers.ts";
import type { IconName } from "../widgets/icons.ts";
import { iconPart } from "./toolbar.ts";

// The rows of the card that tells about the selected thing and changes it. Every control needs an id
// of its own on the page; a row that is drawn again keeps its focus and a text being typed.

/** The thing's name over its rows. */
export const cardTitle = (name: string): TemplateResult => html`<p class="card-title">${name}</p>`;

/** Heads the rows below it. */
export const cardHead = (text: string): TemplateResult => html`<p class="card-head">${text}</p>`;

/** A sentence about the thing; `tone` marks one to heed. */
export const cardNote = (text: string, tone?: "ok" | "warn" | "bad"): TemplateResult =>
  html`<p class="card-note ${tone ?? ""}">${text}</p>`;

/** A value with its name. */
export const factRow = (name: string, value: unknown, tone = ""): TemplateResult =>
  html`<div class="card-row fact ${tone}"><span>${name}</span><b>${value}</b></div>`;

export interface Choice<Value> {
  value: Value;
  label: string;
}

interface Row {
  id: string;
  label: string;
  disabled?: boolean;
}

export interface Choices<Value> {
  id: string;
  disabled?: boolean;
  choices: readonly Choice<Value>[];
  /** The index of the present value; -1 when it isn't offered. */
  chosen: number;
  choose(value: Value): void;
}

/** The choices as buttons side by side. */
export const choiceButtons = <Value>(row: Choices<Value>): TemplateResult =>
  html`<div class="segmented">${row.choices.map(
    (choice, i) => html`<button id="${row.id}_${i}" type="button" class="btn"
      aria-pressed=${i === row.chosen} ?disabled=${row.disabled ?? false}
      @click=${() => row.choose(choice.value)}>${choice.label}</button>`,
  )}</div>`;

/** The choices as a list; `name` is for a list without a label of its own. */
export function choiceList<Value>(row: Choices<Value> & { name?: string }): TemplateResult {
  const { id, name, disabled = false, choices, chosen, choose } = row;
  const changed = (event: Event) => {
    const list = event.currentTarget as HTMLSelectElement;
    const choice = choices[Number(list.value)];
    if (choice) choose(choice.value);
  };
  return html`<select id=${id} class="pick" aria-label=${name ?? nothing} ?disabled=${disabled}
    @change=${changed}>${
      chosen < 0 ? html`<option value="-1" .selected=${live(true)}></option>` : nothing
    }${choices.map(
      (choice, i) =>
        html`<option value=${i} .selected=${live(i === chosen)}>${choice.label}</option>`,
    )}</select>`;
}

/** One of a few values: buttons while they are few and short, else a list; or always a list. */
export function choiceRow<Value>(row: Row & Choices<Value> & { list?: true }): TemplateResult {
  const { id, label, choices, list } = row;
  const asButtons =
    !list && choices.length <= 4 && choices.every(choice => choice.label.length <= 12);
  return asButtons
    ? html`<div class="card-row" role="group" aria-labelledby="${id}_l">
        <span id="${id}_l">${label}</span>
        ${choiceButtons(row)}
      </div>`
    : html`<div class="card-row">
        <label for=${id}>${label}</label>
        ${choiceList(row)}
      </div>`;
}

/** A value that goes up and down in steps; a missing step is the end of the way. */
export function stepperRow(
  row: Row & { value: string; less?: (() => void) | undefined; more?: (() => void) | undefined },
): TemplateResult {
  const { id, label, value, less, more, disabled = false } = row;
  // a disabled button would lose the focus at the end of the way
  const step = (name: string, sign: string, icon: IconName, run: (() => void) | undefined) =>
    html`<button id="${id}_${name}" type="button" class="btn icon" aria-label="${label} ${sign}"
      aria-disabled=${disabled || !run} @click=${() => !disabled && run?.()}
    >${iconPart(icon)}</button>`;
  return html`<div class="card-row" role="group" aria-label=${label}>
    <span>${label}</span>
    <div class="stepper">
      ${step("less", "−", "minus", less)}
      <output id=${id}>${value}</output>
      ${step("more", "+", "plus", more)}
    </div>
  </div>`;
}

interface NumberField {
  id: string;
  disabled?: boolean;
  value: number;
  min?: number;
  max?: number;
  step?: number;
  set(value: number): void;
}

/**
 * A number to type. What is out of range or no number goes back to the present value. `name` is for
 * a field without a label of its own.
 */
export function numberField(row: NumberField & { name?: string }): TemplateResult {
  const { id, name, min, max, step, value, set, disabled = false } = row;
  const shown = String(roundTo(value, 9));
  const field = (event: Event) => event.currentTarget as HTMLInputElement;
  const changed = (event: Event) => {
    const input = field(event);
    const typed = input.valueAsNumber;
    const valid = input.validity.valid && Number.isFinite(typed);
    delete input.dataset.typing;
    // what is kept is drawn right afterwards
    input.value = shown;
    if (valid) set(typed);
  };
  const typing = document.getElementById(id)?.dataset.typing !== undefined;
  return html`<input id=${id} type="number" inputmode="decimal" aria-label=${name ?? nothing}
    min=${min ?? nothing} max=${max ?? nothing} step=${step ?? "any"}
    .value=${typing ? noChange : live(shown)} ?disabled=${disabled}
    @input=${(event: Event) => (field(event).dataset.typing = "")} @change=${changed}>`;
}

export function numberRow(row: Row & NumberField & { unit?: string }): TemplateResult {
  const { id, label, unit } = row;
  return html`<div class="card-row">
    <label for=${id}>${unit ? `${label} (${unit})` : label}</label>
    ${numberField(row)}
  </div>`;
}

/** A text to type. */
export function textRow(
  row: Row & { value: string; longest: number; set(value: string): void },
): TemplateResult {
  const { id, label, value, longest, set, disabled = false } = row;
  const field = (event: Event) => event.currentTarget as HTMLInputElement;
  const changed = (event: Event) => {
    const input = field(event);
    const typed = input.value;
    delete input.dataset.typing;
    // what is kept is drawn right afterwards
    input.value = value;
    set(typed);
  };
  const typing = document.getElementById(id)?.dataset.typing !== undefined;
  return html`<div class="card-row">
    <label for=${id}>${label}</label>
    <input id=${id} type="text" maxlength=${longest} autocomplete="off" ?disabled=${disabled}
      .value=${typing ? noChange : live(value)}
      @input=${(event: Event) => (field(event).dataset.typing = "")} @change=${changed}>
  </div>`;
}

export function switchRow(row: Row & { on: boolean; set(on: boolean): void }): TemplateResult {
  const { id, label, on, set, disabled = false } = row;
  return html`<label class="card-row switch">
    <span>${label}</span>
    <input id=${id} type="checkbox" role="switch" .checked=${live(on)} ?disabled=${disabled}
      @change=${(event: Event) => set((event.currentTarget as HTMLInputElement).checked)}>
  </label>`;
}

/** A button for something that is done to the thing. */
export const actionRow = (row: Row & { icon?: IconName; run(): void }): TemplateResult =>
  html`<div class="card-row"><button id=${row.id} type="button" class="btn"
    ?disabled=${row.disabled ?? false} @click=${row.run}
  >${row.icon ? iconPart(row.icon) : nothing}<span class="lbl">${row.label}</span></button></div>`;

export const withUnit = (value: number, unit: string) => `${formatPlainNumber(value)} ${unit}`;
