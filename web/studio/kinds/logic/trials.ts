import { html, type TemplateResult } from "lit-html";
import { logicInputTypes, logicOutputTypes } from "../../../../core/src/builders/logic/offer.ts";
import { entryOf } from "../../../../core/src/protocol/entries.ts";
import { at, type FormContext } from "../../form/context.ts";
import { addButton, button, choice, field, removeButton } from "../../form/fields.ts";
import { fill, unfillButton } from "../../form/filling.ts";
import { eachOf, takeOut } from "../../form/lists.ts";
import { valueInput } from "../../form/valueInput.ts";
import { learnersPartName, logicBuilderTask } from "../../model/logic/builder.ts";
import type { LogicChallengeDraft, LogicLesson, LogicStepDraft } from "../../model/logic/lesson.ts";
import {
  addTruthTable,
  changeStep,
  fillTrial,
  type TrialRefusal,
} from "../../model/logic/trials.ts";

interface Column {
  id: string;
  name: string;
}

interface TrialTable {
  form: FormContext;
  inputs: readonly Column[];
  outputs: readonly Column[];
  /** Begins the names of a trial's controls for automation. */
  k: string;
}

const newStep = (set: LogicStepDraft["set"] = {}): LogicStepDraft => ({
  set,
  wait: 0.3,
  expect: {},
  rises: {},
  hint: {},
});

/**
 * Fields for the trials of a circuit: the inputs step by step, and the outputs that must follow.
 */
export function trials(
  form: FormContext,
  lesson: LogicLesson,
  challenge: LogicChallengeDraft,
  index: number,
) {
  const { palette } = logicBuilderTask(lesson);
  const columns = (types: readonly string[]): Column[] =>
    palette
      .filter(({ type }) => types.includes(type))
      .map(({ id }) => ({ id, name: learnersPartName(lesson, id, form.lang) }));
  const [inputs, outputs] = [columns(logicInputTypes), columns(logicOutputTypes)];
  const say = (refusal: TrialRefusal | null) => {
    if (!refusal) form.tell("");
    else if ("textKey" in refusal) form.tell(() => form.text(refusal.textKey), true);
    else form.tell(() => form.reason(refusal.refusal), true);
  };
  return field(
    form,
    {
      label: form.text("lTrials"),
      where: at("editor", "trials", index),
      note: form.text("lTrialsIntro"),
    },
    html`${eachOf(challenge.trials, ({ steps }, t) => {
      const k = `${index}_${t}`;
      const remove = () => takeOut(form, challenge.trials, t);
      return html`<div class="trial">
        <div class="chead">
          <b>${form.text("lTrial")} ${t + 1}</b>
          ${removeButton(form, { k: `ldeltrial_${k}`, run: remove })}
        </div>
        ${table({ form, inputs, outputs, k }, steps, remove)}
        <div class="actions">
          ${addButton(form, {
            label: form.text("lAddStep"),
            k: `laddstep_${k}`,
            run: () => steps.push(newStep()),
          })}
          ${button(form, {
            label: form.text("lFill"),
            k: `lfill_${k}`,
            className: "small wrap",
            run: () => fill(steps, () => say(fillTrial(lesson, challenge, t, form.registry))),
          })}${unfillButton(form, steps)}
        </div>
      </div>`;
    })}
    <div class="actions">
      ${addButton(form, {
        label: form.text("lTruthTable"),
        k: `ltruth_${index}`,
        run: () => say(addTruthTable(lesson, challenge, form.registry)),
      })}
      ${addButton(form, {
        label: form.text("lAddTrial"),
        k: `laddtrial_${index}`,
        run: () => {
          const off = inputs.map(({ id }): [string, 0] => [id, 0]);
          challenge.trials.push({ steps: [newStep(Object.fromEntries(off))] });
        },
      })}
    </div>`,
  );
}

function table(context: TrialTable, steps: LogicStepDraft[], removeTrial: () => void) {
  const { form, inputs, outputs } = context;
  const heads = (columns: readonly Column[], text: (name: string) => string) =>
    columns.map(({ name }) => html`<th scope="col">${text(name)}</th>`);
  const remove = (index: number) => {
    if (steps.length > 1) takeOut(form, steps, index);
    else removeTrial();
  };
  const columns = inputs.length + 2 * outputs.length + 3;
  return html`<div class="twrap wide" tabindex="0" role="region" aria-label=${form.text("lTrial")}>
    <table class="ttable">
      <thead>
        <tr>
          <th scope="col">#</th>
          ${heads(inputs, name => name)}
          <th scope="col">${form.text("lWait")}</th>
          ${heads(outputs, name => `${name} =`)}
          ${heads(outputs, name => `${name}: ${form.text("lRises")}`)}
          <td></td>
        </tr>
      </thead>
      <tbody>${eachOf(
        steps,
        (step, c) => stepRow(context, step, c, () => remove(c)),
        undo => html`<tr><td colspan=${columns}>${undo}</td></tr>`,
      )}</tbody>
    </table>
  </div>`;
}

function stepRow(
  { form, inputs, outputs, k }: TrialTable,
  step: LogicStepDraft,
  index: number,
  remove: () => void,
): TemplateResult {
  const u = `${k}_${index}`;
  const name = (of: string) => `${index + 1}. ${of}`;
  const bit = (values: Record<string, 0 | 1>, column: Column, prefix: string, label: string) =>
    html`<td>${choice(form, {
      label: name(label),
      k: `${prefix}_${u}_${column.id}`,
      value: String(entryOf(values, column.id) ?? ""),
      rows: ["", "0", "1"].map(value => ({ value, text: value === "" ? "–" : value })),
      set: value =>
        changeStep(step, () => {
          if (value === "") delete values[column.id];
          else values[column.id] = value === "1" ? 1 : 0;
        }),
    })}</td>`;
  return html`<tr>
    <th scope="row">${index + 1}</th>
    ${inputs.map(input => bit(step.set, input, "lset", input.name))}
    <td>${valueInput(form, {
      value: step.wait,
      unit: "s",
      aria: name(form.text("lWait")),
      k: `lwait_${u}`,
      set: seconds => (step.wait = seconds ?? step.wait),
    })}</td>
    ${outputs.map(output => bit(step.expect, output, "lexp", `${output.name} =`))}
    ${outputs.map(
      output =>
        html`<td>${valueInput(form, {
          value: entryOf(step.rises, output.id) ?? null,
          unit: "1",
          allowEmpty: true,
          aria: name(`${output.name}: ${form.text("lRises")}`),
          k: `lrise_${u}_${output.id}`,
          set: count =>
            changeStep(step, () => {
              if (count === null) delete step.rises[output.id];
              else step.rises[output.id] = Math.max(0, Math.round(count));
            }),
        })}</td>`,
    )}
    <td>${removeButton(form, { k: `ldelstep_${u}`, run: remove })}</td>
  </tr>`;
}
