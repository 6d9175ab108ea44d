// the styles of all editors come before those of the kind, which build on them
import "../../panels/styles.ts";
import { html, nothing } from "lit-html";
import {
  type ControlDesign,
  type ControlDisturbance,
  plantQuantityUnits,
} from "../../../../core/src/engines/control-systems/document.ts";
import type { ControlSetting } from "../../../../core/src/engines/control-systems/editing.ts";
import { makePanel } from "../../../tools/design/control/panel.ts";
import { at } from "../../form/context.ts";
import { addButton, choice, field, labelled, numbers, removeButton } from "../../form/fields.ts";
import { valueInput } from "../../form/valueInput.ts";
import {
  controllerTypes,
  controlProfile,
  controlRangeAllowed,
  controlSettingUnit,
  controlTunableFields,
} from "../../model/design/control.ts";
import { listOption } from "../../model/design/profile.ts";
import type { LearnersEditor } from "../learnersEditor.ts";
import { networkForms } from "../networkForms.ts";
import { cardPart } from "../valueCards.ts";
import { author } from "./cards.ts";

type LoopEditor = LearnersEditor<ControlDesign>;
type Ranges = { [setting in ControlSetting]?: [min: number, max: number, step: number] };

const settings = Object.keys(controlTunableFields) as ControlSetting[];
const bounds = ["min", "max", "step_"] as const;
const mostDisturbances = 4;
const newDisturbance: ControlDisturbance = { t: 100, value: -10, at: "input" };

export const forms = networkForms<ControlDesign>({
  intro: "ctIntro",
  makePanel,
  author,
  offers: () => ({ disturbances: [newDisturbance] }),
  options: editor => html`${
    editor.allows("controller")
      ? editor.list(
          "controllers",
          controllerTypes.map(value => ({ value, text: editor.form.text(`k_ctl_${value}`) })),
        )
      : nothing
  }
    ${ranges(editor)}${editor.allows("disturbance") ? disturbances(editor) : nothing}`,
});

/** Between what and in which steps learners may set each value. */
function ranges(editor: LoopEditor) {
  const { form, lesson, start, opts } = editor;
  const { operations } = editor.settings;
  const offered = settings.filter(setting => controlRangeAllowed(setting, operations, opts));
  if (offered.length === 0) return nothing;
  const given = (opts.ranges ?? {}) as Ranges;
  const usual = controlProfile.authorOptions(start).ranges ?? {};
  const shown: Ranges = {
    ...Object.fromEntries(offered.map(setting => [setting, usual[setting]])),
    ...given,
  };
  // learners get what the fields show, also before the author has typed anything
  if (offered.some(setting => !given[setting])) editor.set("ranges", shown);
  return field(
    form,
    { label: form.text("e_ranges"), where: at("editor", "ranges") },
    html`<div class="dranges">
      <div class="dhead" aria-hidden="true">${bounds.map(key => html`<span>${form.text(key)}</span>`)}</div>
      ${offered.map(setting => {
        const label = form.text(setting === "setpoint" ? "k_target" : `k_${setting}`);
        return field(
          form,
          { label, where: at("editor", `range_${setting}`) },
          bounds.map((bound, i) =>
            valueInput(form, {
              value: shown[setting]?.[i] ?? null,
              unit: controlSettingUnit(lesson.design as ControlDesign, setting),
              k: `erange_${setting}_${i}`,
              aria: `${label}: ${form.text(bound)}`,
              set: value =>
                editor.set("ranges", {
                  ...shown,
                  [setting]: shown[setting]?.map((old, j) => (i === j ? value : old)),
                }),
            }),
          ),
        );
      })}
    </div>`,
  );
}

/** Fields for the disturbances that learners can switch on. */
function disturbances(editor: LoopEditor) {
  const { form, lesson } = editor;
  const { plant } = lesson.design as ControlDesign;
  const list = listOption(editor.opts, "disturbances") as ControlDisturbance[];
  const change = (i: number, edit: Partial<ControlDisturbance>) =>
    editor.set(
      "disturbances",
      list.map((one, j) => (i === j ? { ...one, ...edit } : one)),
    );
  return field(
    form,
    { label: form.text("e_disturbances"), where: at("editor", "disturbances") },
    html`${list.map(({ t, at: place, value }, i) =>
      cardPart(
        form.text("k_disturbanceN", { n: i + 1 }),
        html`${numbers(form, [
          {
            label: form.text("k_at"),
            value: t,
            unit: "s",
            k: `edist_t_${i}`,
            set: value => change(i, { t: value ?? t }),
          },
          {
            label: form.text("k_size"),
            value,
            unit: place === "input" ? "%" : plantQuantityUnits[plant.quantity],
            k: `edist_v_${i}`,
            set: typed => change(i, { value: typed ?? value }),
          },
        ])}
        ${labelled(
          form.text("k_acts"),
          choice(form, {
            label: form.text("k_acts"),
            k: `edist_at_${i}`,
            value: place,
            rows: [
              { value: "input", text: form.text("k_atInput") },
              { value: "output", text: form.text("k_atOutput") },
            ],
            set: at => change(i, { at }),
          }),
        )}
        ${removeButton(form, {
          run: () =>
            editor.set(
              "disturbances",
              list.filter((_, j) => j !== i),
            ),
        })}`,
      ),
    )}
    ${
      list.length < mostDisturbances
        ? addButton(form, {
            label: form.text("k_addDisturbance"),
            k: "eadd_disturbances",
            run: () => editor.set("disturbances", [...list, newDisturbance]),
          })
        : nothing
    }`,
  );
}
