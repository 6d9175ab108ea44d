import type { StudioDraft } from "../draft.ts";
import { newDraft } from "../kinds.ts";
import { logicLearnerDesign } from "../logic/builder.ts";
import type { LogicLesson, LogicStepDraft, LogicTarget } from "../logic/lesson.ts";
import { describeAbout, expectWhatIsMeasured } from "./roundTrip.ts";

/** A finished lesson about a sensor that switches a lamp. */
export function logicDraft(change: (lesson: LogicLesson) => void = () => {}): StudioDraft {
  const draft = describeAbout(newDraft("logic"));
  const lesson = draft.logic!;
  lesson.title = { en: "Alarm", ru: "Сигнализация" };
  lesson.objective = { en: "When is the lamp on?", ru: "Когда горит лампа?" };
  lesson.params = [startValue("sensor1")];
  lesson.cases = [{ id: "case1", title: {}, values: { init_sensor1: 1 }, expected: {} }];
  change(lesson);
  expectWhatIsMeasured(draft);
  return draft;
}

type Param = LogicLesson["params"][0];

const setting = { step: null, options: [], label: {}, hint: {} };

export const startValue = (id: string): Param => ({
  target: { obj: "input", id, field: "initial" },
  ...setting,
  control: "switch",
  min: 0,
  max: 1,
});

export const slider = (target: LogicTarget, min: number, max: number): Param => ({
  target,
  ...setting,
  control: "slider",
  min,
  max,
});

export const choice = (target: LogicTarget, values: readonly number[]): Param => ({
  target,
  ...setting,
  control: "choice",
  min: Math.min(...values),
  max: Math.max(...values),
  options: values.map(value => ({ value, label: {} })),
});

export const step = (changes: Partial<LogicStepDraft>): LogicStepDraft => ({
  set: {},
  wait: 0.3,
  expect: {},
  rises: {},
  hint: {},
  ...changes,
});

/** Gives learners a builder and one task in it, which the lesson's own circuit solves. */
export function addLogicBuilder({ builder, design }: LogicLesson): void {
  builder.on = true;
  const on = step({ set: { sensor1: 1 }, expect: { lamp1: 1 }, rises: { lamp1: 1 } });
  on.hint = { en: "Wire the lamp", ru: "Подключите лампу" };
  builder.challenges = [
    {
      id: "ch1",
      title: { en: "Light", ru: "Свет" },
      text: { en: "The door switches the lamp.", ru: "Дверь включает лампу." },
      hint: {},
      trials: [{ steps: [step({ set: { sensor1: 0 }, expect: { lamp1: 0 } }), on] }],
      conditions: [{ metric: "wire_count", op: "ge", value: 1, ref: null, tol: 0 }],
      solution: logicLearnerDesign(design),
    },
  ];
}
