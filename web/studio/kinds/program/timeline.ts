import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import type {
  ProgramInput,
  ProgramTestChange,
} from "../../../../core/src/engines/automation/document.ts";
import { at, type FormContext } from "../../form/context.ts";
import { addButton, choice, field, removeButton } from "../../form/fields.ts";
import { valueInput } from "../../form/valueInput.ts";
import { contentLanguage } from "../../model/bilingual.ts";
import type { DesignLesson } from "../../model/design/lesson.ts";
import { programSignalName } from "../../model/design/program.ts";
import { commitProgram, programOf } from "../designFields.ts";

/** Which change is in which row of the page: the row goes along when a new time moves its change. */
const rowsOf = new WeakMap<readonly ProgramTestChange[], readonly number[]>();

/** Fields for the changes of the inputs while the program runs. */
export function timeline(form: FormContext, lesson: DesignLesson) {
  const { design, names = {} } = lesson;
  const program = programOf(design);
  const { inputs = [], test } = program;
  const changes = test?.changes ?? [];
  const rows = rowsOf.get(changes) ?? [...changes.keys()];
  const content = contentLanguage(form.lang);
  /** Puts another change in the place of one, or takes it out. They stay in the order of time. */
  const put = (i: number, changed?: ProgramTestChange) =>
    commitProgram(form, copy => {
      const entries = (copy.test?.changes ?? []).map((change, j) => ({ change, row: rows[j]! }));
      const row = rows[i] ?? Math.max(-1, ...rows) + 1;
      entries.splice(i, 1, ...(changed ? [{ change: changed, row }] : []));
      entries.sort((a, b) => a.change.t - b.change.t);
      const next = entries.map(({ change }) => change);
      rowsOf.set(
        next,
        entries.map(({ row }) => row),
      );
      if (next.length > 0) copy.test = { ...copy.test, changes: next };
      else delete copy.test;
    });
  const row = (change: ProgramTestChange, i: number) => {
    const { t, input } = change;
    const changed = inputs.find(({ id }) => id === input);
    return field(
      form,
      { where: at("design", "test", i) },
      html`<div class="cond tline">
        <span>${form.text("pAt")}</span>
        ${valueInput(form, {
          value: t,
          unit: "s",
          aria: form.text("pAt"),
          k: `ptt_${i}`,
          set: time => put(i, { ...change, t: time ?? t }),
        })}
        ${choice(form, {
          label: form.text("pInputs"),
          k: `ptin_${i}`,
          value: input,
          rows: inputs.map(({ id }) => ({
            value: id,
            text: programSignalName(program, id, names, content),
            lang: content,
          })),
          set: id => put(i, changeOf(t, inputs.find(one => one.id === id)!)),
        })}
        ${changed ? valueField(changed, change, i) : nothing}
        ${removeButton(form, { run: () => put(i) })}
      </div>`,
    );
  };
  const valueField = ({ type }: ProgramInput, change: ProgramTestChange, i: number) => {
    const { value } = change;
    const label = form.text("value");
    const set = (value: number) => put(i, { ...change, value });
    if (type === "event") return nothing;
    if (type === "number") {
      return valueInput(form, {
        value: value ?? 0,
        unit: "1",
        aria: label,
        k: `ptv_${i}`,
        set: next => set(next ?? 0),
      });
    }
    return choice(form, {
      label,
      k: `ptv_${i}`,
      value: String(value ?? 1),
      rows: [
        { value: "1", text: form.text("pOn") },
        { value: "0", text: form.text("pOff") },
      ],
      set: next => set(Number(next)),
    });
  };
  // a robot's sensors set their inputs themselves
  const fed = design.kind === "robot" ? (design.links.sensors ?? []) : [];
  const first = inputs.find(({ id }) => fed.every(({ input }) => input !== id)) ?? inputs[0];
  return html`<p class="note">${form.text("pTestIntro")}</p>
    ${repeat(changes, (_, i) => rows[i], row)}
    ${
      first
        ? addButton(form, {
            id: "pAddChange",
            label: form.text("pAddChange"),
            run: () => put(changes.length, changeOf((changes.at(-1)?.t ?? 0) + 1, first)),
          })
        : nothing
    }`;
}

/** The change that is meant first: an input goes on, a number to its least. */
export function changeOf(t: number, { id, type, min = 0 }: ProgramInput): ProgramTestChange {
  if (type === "event") return { t, input: id };
  return { t, input: id, value: type === "bool" ? 1 : min };
}
