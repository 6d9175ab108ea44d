import { html, nothing } from "lit-html";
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

/** Fields for the changes of the inputs while the program runs. */
export function timeline(form: FormContext, lesson: DesignLesson) {
  const { design, names = {} } = lesson;
  const program = programOf(design);
  const { inputs = [], test } = program;
  const changes = test?.changes ?? [];
  const content = contentLanguage(form.lang);
  /** Edits a copy of the changes, which stay in the order of time. */
  const edit = (change: (changes: ProgramTestChange[]) => void) =>
    commitProgram(form, copy => {
      const next = [...(copy.test?.changes ?? [])];
      change(next);
      next.sort((a, b) => a.t - b.t);
      if (next.length > 0) copy.test = { ...copy.test, changes: next };
      else delete copy.test;
    });
  const row = ({ t, input, value }: ProgramTestChange, i: number) => {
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
          set: time =>
            edit(list => {
              list[i] = { ...list[i]!, t: time ?? t };
            }),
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
          set: id =>
            edit(list => {
              list[i] = changeOf(t, inputs.find(one => one.id === id)!);
            }),
        })}
        ${changed ? valueField(changed, value, i) : nothing}
        ${removeButton(form, { run: () => edit(list => list.splice(i, 1)) })}
      </div>`,
    );
  };
  const valueField = ({ type }: ProgramInput, value: number | undefined, i: number) => {
    const label = form.text("value");
    const set = (next: number) =>
      edit(list => {
        list[i] = { ...list[i]!, value: next };
      });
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
  const [first] = inputs;
  return html`<p class="note">${form.text("pTestIntro")}</p>
    ${changes.map(row)}
    ${
      first
        ? addButton(form, {
            id: "pAddChange",
            label: form.text("pAddChange"),
            run: () => edit(list => list.push(changeOf((list.at(-1)?.t ?? 0) + 1, first))),
          })
        : nothing
    }`;
}

/** The change that is meant first: an input goes on, a number to its least. */
function changeOf(t: number, { id, type, min = 0 }: ProgramInput): ProgramTestChange {
  if (type === "event") return { t, input: id };
  return { t, input: id, value: type === "bool" ? 1 : min };
}
