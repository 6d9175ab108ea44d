import type { StudioDraft } from "../draft.ts";
import { newDraft } from "../kinds.ts";
import type { MechanismLesson, MechanismTarget } from "../mechanism/lesson.ts";
import { describeAbout, expectWhatIsMeasured } from "./roundTrip.ts";

/** A finished lesson about a crank that pushes a slider. */
export function mechanismDraft(change: (lesson: MechanismLesson) => void = () => {}): StudioDraft {
  const draft = describeAbout(newDraft("kinematics"));
  const lesson = draft.kin!;
  lesson.title = { en: "Crank", ru: "Кривошип" };
  lesson.objective = { en: "How far does it go?", ru: "Как далеко он ходит?" };
  lesson.params = [adjustable({ obj: "link", id: "l1", field: "length" }, 0.05, 0.2)];
  lesson.cases = [{ id: "case1", title: {}, values: {}, expected: {} }];
  change(lesson);
  expectWhatIsMeasured(draft);
  return draft;
}

export const adjustable = (
  target: MechanismTarget,
  min: number,
  max: number,
  more: Partial<MechanismLesson["params"][0]> = {},
): MechanismLesson["params"][0] => ({
  target,
  control: "slider",
  min,
  max,
  step: null,
  options: [],
  label: {},
  hint: {},
  ...more,
});

/** Gives learners a builder and one task in it, which the lesson's own mechanism solves. */
export function addMechanismBuilder({ builder, design }: MechanismLesson): void {
  builder.on = true;
  builder.challenges = [
    {
      id: "ch1",
      title: { en: "All the way round", ru: "Полный оборот" },
      text: { en: "Let the motor turn.", ru: "Пусть мотор вращается." },
      hint: { en: "A short crank", ru: "Короткий кривошип" },
      conditions: [{ metric: "full_turn", op: "eq", value: 1, ref: null, tol: 0 }],
      solution: structuredClone(design),
    },
  ];
}
