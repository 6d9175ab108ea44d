import { html, nothing } from "lit-html";
import type { StructureDesign } from "../../../../core/src/engines/structures/document.ts";
import { makePanel } from "../../../tools/design/structure/panel.ts";
import { at, type FormContext } from "../../form/context.ts";
import { addButton, checkbox, field, labelled, removeButton } from "../../form/fields.ts";
import { eachOf } from "../../form/lists.ts";
import { checkField, valueList } from "../../form/offers.ts";
import { valueInput } from "../../form/valueInput.ts";
import { contentLanguage } from "../../model/bilingual.ts";
import type { DesignEditorSettings } from "../../model/design/lesson.ts";
import { nodeName, structureMaterials, supportTypes } from "../../model/design/structure.ts";
import { nameFields } from "../designFields.ts";
import { commitDesign, designForms } from "../designForms.ts";
import { LearnersEditor } from "../learnersEditor.ts";
import { author } from "./cards.ts";

/** Their names are the same in all lessons. */
const usualMaterials = [...structureMaterials.keys()].map(id => `mat.${id}`);
const mostChoices = 6;

export const forms = designForms({
  intro: "dIntro",
  tools: { makePanel, author },
  design: (form, lesson) => html`${checkbox(form, {
    id: "dSelfWeight",
    label: form.text("dSelfWeight"),
    checked: (lesson.design as StructureDesign).selfWeight ?? false,
    set: on =>
      commitDesign<StructureDesign>(form, copy => {
        if (on) copy.selfWeight = true;
        else {
          delete copy.selfWeight;
          delete copy.gravity;
        }
      }),
  })}
  ${nameFields(form, lesson, usualMaterials)}`,
  options(form, lesson) {
    const editor = new LearnersEditor<StructureDesign>(form, lesson);
    const { settings, start } = editor;
    return html`${editor.operations()}
      ${editor.allows("add_member", "area") ? areas(form, settings) : nothing}
      ${editor.allows("load") ? loads(form, settings) : nothing}
      ${
        editor.allows("support")
          ? checkField(form, {
              label: form.text("eSupports"),
              where: at("editor", "supports"),
              rows: supportTypes.map(value => ({ value, text: form.text(`sup_${value}`) })),
              ids: "esup",
              chosen: settings.supportTypes,
              set: chosen => {
                settings.supportTypes = chosen;
              },
            })
          : nothing
      }
      ${
        editor.allows("move_node", "delete")
          ? checkField(form, {
              label: form.text("eFixed"),
              where: at("editor", "fixed"),
              rows: start.nodes.map(({ id }) => ({
                value: id,
                text: nodeName(start, lesson.names ?? {}, id)[contentLanguage(form.lang)],
              })),
              ids: "efix",
              chosen: settings.fixedNodes,
              set: chosen => {
                settings.fixedNodes = chosen;
              },
            })
          : nothing
      }`;
  },
});

function areas(form: FormContext, { areas }: DesignEditorSettings) {
  const label = form.text("eAreas");
  return field(
    form,
    { label, where: at("editor", "areas") },
    valueList(form, {
      label,
      values: areas,
      unit: "mm^2",
      k: "earea",
      most: mostChoices,
      set: (i, value) => {
        areas[i] = value;
      },
      remove: i => areas.splice(i, 1),
      add: { id: "eAddArea", run: () => areas.push(2 * (areas.at(-1) ?? 500)) },
    }),
  );
}

function loads(form: FormContext, { loads }: DesignEditorSettings) {
  return field(
    form,
    { label: form.text("eLoads"), where: at("editor", "loads") },
    html`<div class="pairs">${eachOf(loads, (load, i) => {
      const force = (member: "fx" | "fy", name: string) =>
        labelled(
          name,
          valueInput(form, {
            value: load[member],
            unit: "N",
            k: `eload${member === "fx" ? "x" : "y"}_${i}`,
            set: value => {
              load[member] = value ?? load[member];
            },
          }),
        );
      return html`<div class="cond offer">
        ${force("fx", form.text("d_fx"))}${force("fy", form.text("d_fy"))}
        ${removeButton(form, { run: () => loads.splice(i, 1) })}
      </div>`;
    })}</div>
    ${
      loads.length < mostChoices
        ? addButton(form, {
            id: "eAddLoad",
            label: form.text("addValue"),
            run: () => loads.push({ fx: 0, fy: -1000 }),
          })
        : nothing
    }`,
  );
}
