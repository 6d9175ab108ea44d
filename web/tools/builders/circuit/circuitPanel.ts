import { html, nothing, render } from "lit-html";
import { live } from "lit-html/directives/live.js";
import type { CircuitReading } from "../../../../core/src/builders/circuit/readings.ts";
import type { BuilderIssue } from "../../../../core/src/builders/common.ts";
import type { CircuitPaletteItem, CircuitPart } from "../../../../core/src/lesson/builderTasks.ts";
import { roundTo } from "../../../../core/src/protocol/math.ts";
import { byId, setHidden } from "../../../page/dom.ts";
import type { ChallengeState } from "../../../platform/index.ts";
import type { CircuitEditModel } from "./circuitEditModel.ts";
import { type CircuitTexts, readingTexts } from "./circuitTexts.ts";

/** What the cards beside the board show of the circuit. */
export interface PanelState {
  challenges: Readonly<Record<string, ChallengeState>>;
  /** What is to be told of the design now. */
  issues: readonly BuilderIssue[];
  readings: ReadonlyMap<string, CircuitReading> | null;
}

/** The challenges, the selected part or wire, and what the last run has shown. */
export class CircuitPanel {
  constructor(
    private readonly model: CircuitEditModel,
    private readonly texts: CircuitTexts,
  ) {}

  render(state: PanelState): void {
    render(this.challenges(state), byId("bChallenges"));
    render(this.examples(), byId("bExamples"));
    const selection = this.selection();
    render(selection ?? nothing, byId("bSelected"));
    setHidden(byId("bSelectedCard"), selection === undefined);
    render(this.results(state), byId("bResults"));
  }

  destroy(): void {
    for (const id of ["bChallenges", "bExamples", "bSelected", "bResults"]) {
      render(nothing, byId(id));
    }
    setHidden(byId("bSelectedCard"), true);
  }

  private challenges({ challenges }: PanelState) {
    const { texts } = this;
    const records = new Map(Object.entries(challenges));
    const items = (this.model.builder.challenges ?? []).map(
      ({ id, titleKey, textKey, hintKey }) => {
        const record = records.get(id);
        const state = !record ? "" : record.assisted ? "done assisted" : "done";
        return html`<li id="ch_${id}" class=${state}>
        <b>${record ? "✓ " : ""}${texts.ofPack(titleKey)}</b>
        <p>${texts.ofPack(textKey)}</p>
        ${record ? html`<small>${texts.text(record.assisted ? "doneAssisted" : "done")}</small>` : nothing}
        ${hintKey && !record ? html`<details><summary>${texts.text("hint")}</summary><p>${texts.ofPack(hintKey)}</p></details>` : nothing}
      </li>`;
      },
    );
    return items.length > 0 ? html`<ol class="challenges">${items}</ol>` : nothing;
  }

  private examples() {
    const { texts } = this;
    const examples = this.model.builder.examples ?? [];
    const list = byId("bExamples");
    setHidden(list, examples.length === 0);
    list.ariaLabel = texts.text("showExample");
    return html`<option value="">${texts.text("showExample")}</option>
      ${examples.map(({ id, titleKey }) => html`<option value=${id}>${texts.ofPack(titleKey)}</option>`)}`;
  }

  private selection() {
    const { model, texts } = this;
    const { selected } = model;
    // a wire has nothing to set, and a card for each new one would cover the task
    const part = selected?.kind === "part" ? model.part(selected.id) : undefined;
    const entry = part && model.entryOf(part.type);
    if (!entry) return undefined;
    return html`<b>${texts.labelOf(part.id)} – ${texts.entryName(entry)}</b>
      ${entry.hintKey ? html`<p class="val">${texts.ofPack(entry.hintKey)}</p>` : nothing}
      ${part.type === "switch" ? this.toggle(part) : this.value(part, entry)}`;
  }

  private toggle(part: CircuitPart) {
    const { model, texts } = this;
    return html`<button id="bToggle" type="button" class="btn" @click=${() => model.toggleSwitch(part.id)}
      >${texts.text("toggle")} (${texts.state(part)})</button>`;
  }

  private value({ id, type, value = 0 }: CircuitPart, { value: offered }: CircuitPaletteItem) {
    const { model, texts } = this;
    const name = texts.text(type === "resistor" ? "resistance" : "voltage");
    if (offered?.options) {
      const choose = (event: Event) => {
        model.setValue(id, Number((event.currentTarget as HTMLSelectElement).value));
      };
      return html`<div class="prow">
        <label for="bValue">${name}</label>
        <select id="bValue" class="pick" .value=${live(String(value))} @change=${choose}>
          ${offered.options.map(
            option => html`<option value=${option.value} ?selected=${option.value === value}
              >${texts.ofPack(option.labelKey)}</option>`,
          )}
        </select>
      </div>`;
    }
    const { min, max, step } = offered ?? {};
    const set = (event: Event) => {
      const field = event.currentTarget as HTMLInputElement;
      const wanted = field.valueAsNumber;
      if (Number.isFinite(wanted)) model.setValue(id, allowedValue(wanted, { min, max, step }));
      // refused or rounded, the field tells what the part has now
      field.value = String(model.part(id)?.value ?? value);
    };
    return html`<div class="prow">
      <label for="bValue">${name} (${type === "resistor" ? "Ω" : "V"})</label>
      <input id="bValue" type="number" inputmode="decimal" min=${min ?? nothing} max=${max ?? nothing}
        step=${step ?? "any"} .value=${live(String(value))} @change=${set} />
    </div>`;
  }

  private results({ issues, readings }: PanelState) {
    const { texts, model } = this;
    const boxes = issues.map(
      issue =>
        html`<p class=${issue.severity === "error" ? "errbox" : "note"}>${texts.issue(issue)}</p>`,
    );
    if (!readings) return boxes.length > 0 ? boxes : nothing;
    const rows = model.design.parts.flatMap(part => {
      const reading = readings.get(part.id);
      if (!reading) return [];
      const { current, voltage, power } = readingTexts(part, reading);
      const isSwitch = part.type === "switch";
      return html`<tr id="res_${part.id}">
        <th scope="row">${texts.labelOf(part.id)}${isSwitch ? ` (${texts.state(part)})` : ""}</th>
        <td>${current}</td><td>${voltage}</td><td>${isSwitch ? "–" : power}</td>
      </tr>`;
    });
    const heads = ["part", "current", "drop", "power"];
    return html`${boxes}
      <table class="rtable answer">
        <thead><tr>${heads.map(key => html`<th scope="col">${texts.text(key)}</th>`)}</tr></thead>
        <tbody>${rows}</tbody>
      </table>`;
  }
}

/** The closest value that a part may have; a step may not lead out of the range. */
export function allowedValue(
  wanted: number,
  { min = -Infinity, max = Infinity, step = 0 }: Record<"min" | "max" | "step", number | undefined>,
): number {
  const inRange = Math.min(Math.max(wanted, min), max);
  if (step <= 0) return inRange;
  const steps = Math.round(inRange / step);
  const near = [steps, steps - 1, steps + 1].map(n => roundTo(n * step, 9));
  return near.find(value => value >= min && value <= max) ?? inRange;
}
