import { html } from "lit-html";
import type {
  ProgramDesign,
  ProgramState,
} from "../../../../core/src/engines/automation/document.ts";
import { makePanel } from "../../../tools/design/program/panel.ts";
import { at, type FormContext } from "../../form/context.ts";
import { folded } from "../../form/folded.ts";
import { contentLanguage, inBoth } from "../../model/bilingual.ts";
import type { DesignLesson } from "../../model/design/lesson.ts";
import { programNameKeys, programSignalName } from "../../model/design/program.ts";
import { nameField, nameFields, programOf, runLength } from "../designFields.ts";
import { designForms } from "../designForms.ts";
import { programOptions } from "./options.ts";
import { signals } from "./signals.ts";
import { timeline } from "./timeline.ts";

export const forms = designForms({
  intro: "pIntro",
  tools: { makePanel },
  design: (form, lesson) => html`<h3>${form.text("pSignals")}</h3>
    ${signals(form, lesson)}
    <h3>${form.text("pTest")}</h3>
    ${timeline(form, lesson)}${runLength(form, lesson)}
    ${stateNames(form, lesson)}
    ${nameFields(form, lesson, formNameKeys(programOf(lesson.design)))}`,
  options: programOptions,
});

/** The name keys for which the fields of signals and states are there; monitors have none. */
export const formNameKeys = (program: ProgramDesign): string[] =>
  programNameKeys({ ...program, monitors: [] }).flatMap(([key]) => key ?? []);

/** States have a name of their own once they are drawn, so few authors need these fields. */
export function stateNames(form: FormContext, lesson: DesignLesson) {
  const program = programOf(lesson.design);
  const { states } = program;
  const keyOf = ({ id, nameKey = `st.${id}` }: ProgramState) => nameKey;
  return folded(
    form,
    {
      id: "pStates",
      label: form.text("pStates"),
      places: states.map(one => at("design", `name_${keyOf(one)}`)),
    },
    html`<div class="names">${states.map(state => {
      const auto = inBoth(language => programSignalName(program, state.id, {}, language));
      return nameField(form, lesson, {
        nameKey: keyOf(state),
        label: auto[contentLanguage(form.lang)],
        auto,
      });
    })}</div>`,
  );
}
