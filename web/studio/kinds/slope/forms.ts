import { html } from "lit-html";
import { cases } from "../../form/cases.ts";
import { at, type FormContext, withLesson } from "../../form/context.ts";
import { checkbox, field } from "../../form/fields.ts";
import { experimentTexts } from "../../form/measures.ts";
import { checkField } from "../../form/offers.ts";
import { type SlopeSetup, slopeMeasures } from "../../model/slope/setup.ts";
import type { KindForms } from "../index.ts";
import { setup } from "./setup.ts";

export const forms: KindForms = {
  setup: withLesson("mech", setup),
  experiment: withLesson("mech", experiment),
};

/**
 * The section with the experiment's texts, measured values, movable things and expected results.
 */
function experiment(form: FormContext, setup: SlopeSetup) {
  const { tools, measures } = setup;
  const where = (name: string) => at("experiment", name);
  const tool = (name: keyof typeof tools, id: "toolTilt" | "toolDrag") =>
    checkbox(form, {
      id,
      label: form.text(id),
      checked: tools[name],
      set: on => (tools[name] = on),
    });
  return html`${experimentTexts(form, setup)}
    <h3>${form.text("measures")}</h3>
    ${checkField(form, {
      where: where("measures"),
      rows: slopeMeasures.map(value => ({ value, text: form.text(`mech_${value}`) })),
      ids: "mm",
      chosen: measures,
      set: chosen => (setup.measures = chosen),
    })}
    <h3>${form.text("toolsTitle")}</h3>
    ${field(
      form,
      { where: where("tools"), className: "checks" },
      html`${tool("tilt", "toolTilt")}${tool("dragStart", "toolDrag")}`,
    )}
    <div id="expLists">${cases(form)}</div>`;
}
