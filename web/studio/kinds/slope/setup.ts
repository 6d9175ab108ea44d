import { html, nothing } from "lit-html";
import type { StudioKey } from "../../../i18n/studioTexts.ts";
import { at, type FormContext } from "../../form/context.ts";
import { checkbox, choice, field, labelled } from "../../form/fields.ts";
import { valueInput } from "../../form/valueInput.ts";
import type { SlopeSetup } from "../../model/slope/setup.ts";
import { SlopePreview } from "../../panels/slopePreview.ts";
import { quantityCard } from "./quantity.ts";

/** The slope, the block and their physics, with a 3D view that follows. */
export function setup(form: FormContext, slope: SlopeSetup) {
  const { frictionMode, stopAtDistance } = slope;
  return html`${form.panels.place({
    key: "preview",
    design: null,
    set: () => {},
    make: () => new SlopePreview(form),
  })}
    <h3>${form.text("mScene")}</h3>
    <div class="card"><div class="row3">
      ${size(form, slope, "length", "mLength")}
      ${size(form, slope, "block", "mBlock")}
      ${size(form, slope, "start", "mStart")}
    </div></div>
    ${field(
      form,
      { where: at("setup", "params"), className: "section" },
      html`<h3>${form.text("mPhysics")}</h3>
        <p class="note">${form.text("mPhysicsNote")}</p>
        ${quantityCard(form, slope, "angle")}
        ${quantityCard(form, slope, "mass")}
        ${field(
          form,
          { label: form.text("frictionMode"), where: at("setup", "frictionMode") },
          choice(form, {
            id: "frictionMode",
            label: form.text("frictionMode"),
            value: frictionMode,
            rows: (["one", "separate"] as const).map(value => ({
              value,
              text: form.text(`fm_${value}`),
            })),
            set: mode => (slope.frictionMode = mode),
          }),
        )}
        ${
          frictionMode === "one"
            ? quantityCard(form, slope, "friction")
            : html`${quantityCard(form, slope, "static_friction")}
              ${quantityCard(form, slope, "kinetic_friction")}`
        }
        ${quantityCard(form, slope, "gravity")}
        ${quantityCard(form, slope, "initial_speed")}`,
    )}
    <h3>${form.text("mStop")}</h3>
    <div class="card">
      ${field(
        form,
        { where: at("setup", "stop"), className: "checks" },
        html`${checkbox(form, {
          id: "stopDist",
          label: form.text("stopDistance"),
          checked: stopAtDistance,
          set: on => (slope.stopAtDistance = on),
        })}
        ${checkbox(form, {
          id: "stopStopped",
          label: form.text("stopStopped"),
          checked: slope.stopWhenStopped,
          set: on => (slope.stopWhenStopped = on),
        })}`,
      )}
      ${field(
        form,
        { label: form.text("maxTime"), where: at("setup", "maxTime") },
        valueInput(form, {
          value: slope.maxTime,
          unit: "s",
          aria: form.text("maxTime"),
          k: "maxTime",
          set: seconds => (slope.maxTime = seconds ?? slope.maxTime),
        }),
      )}
    </div>
    ${stopAtDistance ? quantityCard(form, slope, "travel_distance") : nothing}`;
}

function size(
  form: FormContext,
  slope: SlopeSetup,
  member: "length" | "block" | "start",
  label: StudioKey,
) {
  return field(
    form,
    { where: at("setup", member), className: "mini" },
    labelled(
      form.text(label),
      valueInput(form, {
        value: slope[member],
        unit: "m",
        k: member,
        set: metres => (slope[member] = metres ?? slope[member]),
      }),
    ),
  );
}
