import { html, nothing } from "lit-html";
import type { RobotDesign, RobotSensor } from "../../../../core/src/engines/robotics/document.ts";
import type { StudioKey } from "../../../i18n/studioTexts.ts";
import { at, type FormContext } from "../../form/context.ts";
import { addButton, adder, field, labelled, removeButton } from "../../form/fields.ts";
import { valueInput } from "../../form/valueInput.ts";
import { contentLanguage } from "../../model/bilingual.ts";
import type { DesignLesson, RobotOffers } from "../../model/design/lesson.ts";
import type { DesignNames } from "../../model/design/profile.ts";
import { sensorName } from "../../model/design/robot.ts";
import { LearnersEditor } from "../learnersEditor.ts";
import { programOptions } from "../program/options.ts";

type Numbers = readonly (readonly [member: string, key: StudioKey, unit: string])[];

const offered: readonly {
  list: Exclude<keyof RobotOffers, "sensors">;
  part: "chassis" | "wheels" | "motors" | "battery";
  numbers: Numbers;
}[] = [
  {
    list: "chassis",
    part: "chassis",
    numbers: [
      ["length", "rLength", "m"],
      ["width", "rWidth", "m"],
      ["mass", "rMass", "kg"],
    ],
  },
  {
    list: "wheels",
    part: "wheels",
    numbers: [
      ["radius", "rRadius", "m"],
      ["track", "rTrack", "m"],
    ],
  },
  {
    list: "motors",
    part: "motors",
    numbers: [
      ["maxRpm", "rRpm", "1"],
      ["timeConstant", "rLag", "s"],
    ],
  },
  {
    list: "batteries",
    part: "battery",
    numbers: [
      ["voltage", "rVoltage", "1"],
      ["ratedVoltage", "rRated", "1"],
    ],
  },
];
const lineSensorNumbers: Numbers = [
  ["x", "rAlong", "m"],
  ["y", "rAcross", "m"],
];
const distanceSensorNumbers: Numbers = [
  ...lineSensorNumbers,
  ["angle", "rAngle", "deg"],
  ["range", "rRange", "m"],
];
const mostParts = 4;
const mostSensors = 8;

/** Fields for the learners' operations on the robot, and the parts among which they choose. */
export function robotOptions(form: FormContext, lesson: DesignLesson) {
  const editor = new LearnersEditor<RobotDesign>(form, lesson);
  const { settings } = editor;
  const { robot } = editor.start;
  settings.offers ??= {
    chassis: [],
    wheels: [],
    motors: [],
    batteries: [],
    sensors: [],
  };
  const { offers } = settings;
  return html`${editor.operations()}
    ${offered.map(({ list, part, numbers }) =>
      editor.allows(part)
        ? field(
            form,
            { label: form.text(`eOffer_${list}`), where: at("editor", `offer_${list}`) },
            html`${offers[list].map((choice, i) =>
              offerRow(form, offers[list], i, choice, numbers, `eo_${list}_${i}`),
            )}
            ${
              offers[list].length < mostParts
                ? addButton(form, {
                    label: form.text("eAddOffer"),
                    k: `eo_${list}_add`,
                    run: () => offers[list].push(structuredClone(robot[part])),
                  })
                : nothing
            }`,
          )
        : nothing,
    )}
    ${editor.allows("sensors") ? sensorOffers(form, offers, robot.sensors, lesson.names) : nothing}
    ${editor.allows("program") ? programOptions(form, lesson, "programOps") : nothing}`;
}

/** The numbers of one part to choose; the draft's own record is written. */
const offerRow = (
  form: FormContext,
  list: object[],
  index: number,
  part: object,
  numbers: Numbers,
  k: string,
) => {
  const values = part as Record<string, number>;
  return html`<div class="cond offer">
    ${numbers.map(([member, key, unit]) =>
      labelled(
        form.text(key),
        valueInput(form, {
          value: values[member] ?? 0,
          unit,
          k: `${k}_${member}`,
          set: value => {
            if (value !== null) values[member] = value;
          },
        }),
      ),
    )}
    ${removeButton(form, { run: () => list.splice(index, 1) })}
  </div>`;
};

function sensorOffers(
  form: FormContext,
  { sensors: list }: RobotOffers,
  mounted: readonly RobotSensor[],
  names: DesignNames = {},
) {
  const sensors = list as RobotSensor[];
  const titleOf = (sensor: RobotSensor) =>
    sensorName([...mounted, ...sensors], sensor, names)[contentLanguage(form.lang)];
  const others = mounted.filter(({ id }) => !sensors.some(one => one.id === id));
  return field(
    form,
    { label: form.text("eOffer_sensors"), where: at("editor", "offer_sensors") },
    html`${sensors.map(
      (sensor, i) => html`<b>${titleOf(sensor)}</b>
        ${offerRow(
          form,
          sensors,
          i,
          sensor,
          sensor.type === "distance" ? distanceSensorNumbers : lineSensorNumbers,
          `eo_sensor_${i}`,
        )}`,
    )}
    ${
      others.length > 0 && sensors.length < mostSensors
        ? adder(form, {
            label: form.text("eOfferSensor"),
            k: "eo_sensor_add",
            rows: others.map(sensor => ({ value: sensor.id, text: titleOf(sensor) })),
            add: id => {
              const sensor = others.find(one => one.id === id);
              if (sensor) sensors.push(structuredClone(sensor));
            },
          })
        : nothing
    }`,
  );
}
