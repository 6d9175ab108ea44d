import { html, nothing, render } from "lit-html";
import type { CircuitReading } from "../../../../core/src/builders/circuit/readings.ts";
import type { BuilderIssue } from "../../../../core/src/builders/common.ts";
import type { CircuitPaletteItem, CircuitPart } from "../../../../core/src/lesson/builderTasks.ts";
import { roundTo } from "../../../../core/src/protocol/math.ts";
import { byId, setHidden } from "../../../page/dom.ts";
import type { ChallengeState } from "../../../platform/index.ts";
import {
  actionRow,
  cardNote,
  cardTitle,
  choiceRow,
  findingBox,
  numberRow,
} from "../../editing/cardRows.ts";
import { clearCards, renderTasks } from "../../editing/challengeCards.ts";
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
    const { texts, model } = this;
    const { challenges = [], examples } = model.builder;
    renderTasks([byId("bChallenges"), byId("bExamples")], {
      ...{ list: challenges, examples, records: state.challenges, lang: texts.language },
      ofPack: key => texts.ofPack(key),
    });
    const selection = this.selection();
    render(selection ?? nothing, byId("bSelected"));
    setHidden(byId("bSelectedCard"), selection === undefined);
    render(this.results(state), byId("bResults"));
  }

  destroy(): void {
    const cards = ["bChallenges", "bExamples", "bSelected", "bResults"];
    clearCards(cards.map(byId), byId("bSelectedCard"));
  }

  private selection() {
    const { model, texts } = this;
    const { selected } = model;
    // a wire has nothing to set, and a card for each new one would cover the task
    const part = selected?.kind === "part" ? model.part(selected.id) : undefined;
    const entry = part && model.entryOf(part.type);
    if (!entry) return undefined;
    return html`${cardTitle(`${texts.labelOf(part.id)} – ${texts.entryName(entry)}`)}
      ${entry.hintKey ? cardNote(texts.ofPack(entry.hintKey)) : nothing}
      ${part.type === "switch" ? this.toggle(part) : this.value(part, entry)}`;
  }

  private toggle(part: CircuitPart) {
    const { model, texts } = this;
    return actionRow({
      id: "bToggle",
      label: `${texts.text("toggle")} (${texts.state(part)})`,
      run: () => model.toggleSwitch(part.id),
    });
  }

  private value({ id, type, value = 0 }: CircuitPart, { value: offered }: CircuitPaletteItem) {
    const { model, texts } = this;
    const label = texts.text(type === "resistor" ? "resistance" : "voltage");
    const set = (wanted: number) => model.setValue(id, wanted);
    const { min, max, step, options } = offered ?? {};
    if (options) {
      return choiceRow({
        ...{ id: "bValue", label, choose: set, list: true },
        choices: options.map(one => ({ value: one.value, label: texts.ofPack(one.labelKey) })),
        chosen: options.findIndex(one => one.value === value),
      });
    }
    return numberRow({
      ...{ id: "bValue", label, unit: type === "resistor" ? "Ω" : "V" },
      ...{ value, min, max, step, set },
      nearest: wanted => allowedValue(wanted, { min, max, step }),
    });
  }

  private results({ issues, readings }: PanelState) {
    const { texts, model } = this;
    const boxes = issues.map((issue, i) =>
      findingBox(`bi_${i}`, texts.issue(issue), issue.severity === "error"),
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
