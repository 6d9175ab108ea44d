import { mechanismMeasurements } from "../../../../core/src/builders/mechanism/labPack.ts";
import { mechanismLimits } from "../../../../core/src/builders/mechanism/offer.ts";
import type { MechanismDesign, MechanismPart } from "../../../../core/src/lesson/builderTasks.ts";
import { type LabKey, labText } from "../../../i18n/labTexts.ts";
import { numberOrLetter } from "../../../tools/builders/partNumbers.ts";
import { bilingual, inBoth, type LabelPair } from "../bilingual.ts";
import {
  type BuiltSubject,
  runBounds,
  type TiedTarget,
  type TunableValue,
  tunedValues,
} from "../builtLesson.ts";
import type { MechanismLesson, MechanismMeasure, MechanismTarget } from "./lesson.ts";

type Tunable = TunableValue<MechanismTarget>;

const { coordinate, speed, angle } = mechanismLimits;
const lengthBounds = [0.005, 10] as const; // metres
const placeBounds = [-coordinate, coordinate] as const;
const speedBounds = [-speed, speed] as const;
const angleBounds = [-angle, angle] as const;

export function mechanismSubject(
  lesson: MechanismLesson,
): BuiltSubject<MechanismTarget | TiedTarget> {
  const offered = mechanismMeasurements(lesson.design);
  return {
    lesson,
    tunables: tunedValues(mechanismTunables(lesson), lesson.params),
    measured: lesson.measures.map(measure => {
      const { key, id = key, what } = measure;
      const known = lesson.design.joints.some(joint => joint.id === what?.joint);
      const measurement = known ? what : offered.find(offer => offer.id === key);
      const label = mechanismMeasureLabel(measure, lesson.design);
      return { name: key, label, ...(measurement ? { measurement: { ...measurement, id } } : {}) };
    }),
  };
}

/** All numbers of the lesson that the learner may get to set. */
export function mechanismTunables({ design, run }: MechanismLesson): Tunable[] {
  const { parts, driver } = design;
  const motor: Tunable[] = driver
    ? [
        {
          target: { obj: "motor", id: "", field: "speed" },
          id: "motor_speed",
          unit: "deg/s",
          value: driver.speedDegPerSecond,
          label: bilingual("Motor speed", "Скорость мотора"),
          bounds: speedBounds,
        },
        {
          target: { obj: "motor", id: "", field: "start" },
          id: "motor_start",
          unit: "deg",
          value: driver.startDeg,
          label: bilingual("Motor angle at the start", "Угол мотора в начале"),
          bounds: angleBounds,
        },
      ]
    : [];
  return [
    ...parts.flatMap(part => partTunables(part, design)),
    ...motor,
    {
      target: { obj: "run", id: "", field: "seconds" },
      id: "run_time",
      unit: "s",
      value: run,
      label: bilingual("Run time", "Время работы"),
      bounds: runBounds,
    },
  ];
}

function partTunables({ id, type, x, y, length }: MechanismPart, design: MechanismDesign) {
  const name = (language: string) => mechanismPartName(design, id, language);
  if (type === "link" && length !== undefined) {
    const label = bilingual(`${name("en")}: length`, `${name("ru")}: длина`);
    const target = { obj: "link", id, field: "length" } as const;
    return [{ target, id: `len_${id}`, unit: "m", value: length, label, bounds: lengthBounds }];
  }
  if (type !== "support") return [];
  return Object.entries({ x, y }).map(
    ([field, value]): Tunable => ({
      target: { obj: "support", id, field: field as "x" | "y" },
      id: `${id}_${field}`,
      unit: "m",
      value,
      label: inBoth(language => `${name(language)}: ${field}`),
      bounds: placeBounds,
    }),
  );
}

/** "Link 2", as the editor calls it. */
export function mechanismPartName(
  { parts }: Pick<MechanismDesign, "parts">,
  id: string,
  language: string,
): string {
  const type = parts.find(part => part.id === id)?.type ?? "link";
  const alike = parts.filter(part => part.type === type);
  return `${labText(language, `m_${type}`)} ${numberOrLetter(id, alike)}`.trim();
}

const jointMeasureTexts = new Map<string, LabKey>([
  ["pos", "m_pos"],
  ["vel", "m_vel"],
  ["acc", "m_acc"],
  ["travel", "m_travel"],
  ["angle", "m_rangle"],
  ["rate", "m_rate"],
]);

/** What the quantity of a joint is called: on a slide, and where parts turn. */
const quantityTexts = new Map<string, readonly [slide: LabKey, turn: LabKey]>([
  ["joint_position", ["m_pos", "m_rangle"]],
  ["joint_velocity", ["m_vel", "m_rate"]],
  ["joint_acceleration", ["m_acc", "m_acc"]],
  ["joint_travel", ["m_travel", "m_travel"]],
]);

/** An opened pack's own measurement is known by `what` it measures, because its key may be any word. */
export function mechanismMeasureLabel(
  { key, what }: Pick<MechanismMeasure, "key" | "what">,
  { joints }: Pick<MechanismDesign, "joints">,
): LabelPair {
  if (key === "motor_angle") return inBoth(language => labText(language, "m_motorAngle"));
  if (key === "elapsed") return inBoth(language => labText(language, "m_elapsed"));
  const [, named = "", measure = ""] = /^([a-z][a-z0-9]*)_([a-z]+)$/.exec(key) ?? [];
  const turns = what?.unit.startsWith("deg") ? 1 : 0;
  const text = what ? quantityTexts.get(what.quantity)?.[turns] : jointMeasureTexts.get(measure);
  const j = `J${numberOrLetter(what?.joint ?? named, joints)}`;
  return inBoth(language => (text ? labText(language, text, { j }) : key));
}
