import { html } from "lit-html";
import {
  type ConditionBlockKind,
  conditionBlockKinds,
} from "../../../../core/src/engines/automation/document.ts";
import { programOperations } from "../../../../core/src/engines/automation/editing.ts";
import { joinPath } from "../../../i18n/languageTags.ts";
import type { StudioKey } from "../../../i18n/studioTexts.ts";
import { at, type FormContext } from "../../form/context.ts";
import { checkField } from "../../form/offers.ts";
import { contentLanguage } from "../../model/bilingual.ts";
import type { DesignLesson } from "../../model/design/lesson.ts";
import { programSignalName } from "../../model/design/program.ts";
import { furtherSettings } from "../builderForms.ts";
import { programOf } from "../designFields.ts";

/**
 * Fields for the learners' operations in the program; a robot's program has its operations in a
 * list of their own.
 */
export function programOptions(
  form: FormContext,
  lesson: DesignLesson,
  list: "operations" | "programOps" = "operations",
) {
  const { design, editor, names = {} } = lesson;
  const program = programOf(editor.start ?? design);
  const { blocks = [...conditionBlockKinds], fixedStates = [], lockedTransitions = [] } = editor;
  const nameOf = (id: string) => programSignalName(program, id, names, contentLanguage(form.lang));
  const boxes = <Value extends string>(
    key: StudioKey,
    name: "blocks" | "fixedStates" | "lockedTransitions",
    rows: readonly { value: Value; text: string }[],
    chosen: readonly Value[],
  ) =>
    checkField(form, {
      label: form.text(key),
      where: at("editor", name),
      rows,
      ids: `e${name}`,
      chosen,
      set: next => Object.assign(editor, { [name]: next }),
    });
  const isRobot = list === "programOps";
  return html`${checkField(form, {
    label: form.text(isRobot ? "eProgramOps" : "eOps"),
    where: at("editor", list),
    rows: programOperations.map(value => ({ value, text: form.text(`op_${value}`) })),
    ids: isRobot ? "epop" : "eop",
    chosen: (editor[list] ?? []) as (typeof programOperations)[number][],
    set: chosen => {
      editor[list] = chosen;
    },
  })}
  ${furtherSettings(
    form,
    ["blocks", "fixedStates", "lockedTransitions"],
    html`${boxes<ConditionBlockKind>(
      "pBlocks",
      "blocks",
      conditionBlockKinds.map(value => ({ value, text: form.text(`blk_${value}`) })),
      blocks,
    )}
    ${boxes(
      "pFixed",
      "fixedStates",
      program.states.map(({ id }) => ({ value: id, text: nameOf(id) })),
      fixedStates,
    )}
    ${boxes(
      "pLocked",
      "lockedTransitions",
      program.transitions.map(({ id, from, to }) => ({
        value: id,
        text: joinPath(form.lang, [nameOf(from), nameOf(to)]),
      })),
      lockedTransitions,
    )}`,
  )}`;
}
