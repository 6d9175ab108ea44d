import { html, nothing } from "lit-html";
import type { StudioKey } from "../../i18n/studioTexts.ts";
import type { FormContext } from "../form/context.ts";
import { at, type Section } from "../form/context.ts";
import { addButton, card, field, texts } from "../form/fields.ts";
import { eachOf, itemTools } from "../form/lists.ts";
import { type DraftTeacher, draftLimits } from "../model/draft.ts";

/** The section with the learning goals, the steps that lead there, and words for the teacher. */
export const goals: Section = form => {
  const { goals, steps } = form.draft;
  const text = (key: StudioKey) => form.text(key);
  return html`<h3>${text("goals")}</h3>
    ${eachOf(goals, (goal, i) =>
      card(
        form,
        undefined,
        html`${texts(form, {
          label: `${text("goal")} ${i + 1}`,
          value: goal,
          where: at("goals", "goal", i),
          example: text("goalExample"),
        })}${itemTools(form, goals, i)}`,
      ),
    )}
    ${field(
      form,
      { where: at("goals", "goal") },
      addButton(form, { id: "addGoal", label: text("addGoal"), run: () => goals.push({}) }),
    )}
    <h3>${text("steps")}</h3>
    ${eachOf(steps, (step, i) =>
      card(
        form,
        undefined,
        html`${texts(form, {
          label: `${text("step")} ${i + 1} – ${text("stepTitle")}`,
          value: step.title,
          where: at("goals", "stepTitle", i),
          example: text("stepTitleExample"),
        })}
        ${texts(form, {
          label: text("stepText"),
          value: step.text,
          where: at("goals", "stepText", i),
          example: text("stepTextExample"),
          multiline: true,
        })}${itemTools(form, steps, i)}`,
      ),
    )}
    ${field(
      form,
      { where: at("goals", "stepTitle") },
      addButton(form, {
        id: "addStep",
        label: text("addStep"),
        run: () => steps.push({ title: {}, text: {} }),
      }),
    )}
    ${teacher(form)}`;
};

const blankNotes = new WeakMap<object, DraftTeacher>();

function teacher(form: FormContext) {
  const { draft } = form;
  // a lesson has words for its teacher from the first one that is written
  const blank = blankNotes.get(draft) ?? { knowledge: {}, hints: [], limits: {} };
  blankNotes.set(draft, blank);
  const notes = draft.teacher ?? blank;
  const { knowledge, hints, limits } = notes;
  const edited = () => {
    draft.teacher = notes;
  };
  const text = (key: StudioKey) => form.text(key);
  return html`<h3>${text("teacherNotes")}</h3>
    <p class="note">${text("teacherIntro")}</p>
    ${texts(form, {
      label: text("teacherKnowledge"),
      value: knowledge,
      where: at("goals", "teacherKnowledge"),
      example: text("teacherKnowledgeExample"),
      multiline: true,
      edited,
    })}
    ${eachOf(hints, (hint, i) =>
      card(
        form,
        undefined,
        html`${texts(form, {
          label: `${text("teacherHint")} ${i + 1}`,
          value: hint,
          where: at("goals", "teacherHint", i),
          example: text("teacherHintExample"),
          multiline: true,
        })}${itemTools(form, hints, i)}`,
      ),
    )}
    ${
      hints.length < draftLimits.hints
        ? addButton(form, {
            id: "addTeacherHint",
            label: text("addTeacherHint"),
            run: () => {
              hints.push({});
              edited();
            },
          })
        : nothing
    }
    ${texts(form, {
      label: text("teacherLimits"),
      value: limits,
      where: at("goals", "teacherLimits"),
      example: text("teacherLimitsExample"),
      multiline: true,
      edited,
    })}`;
}
