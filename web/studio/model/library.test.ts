import { expect, test } from "vitest";
import { buildLesson, listLessons } from "../../../core/src/node/library.ts";
import { compileLesson, describeEngines } from "./compiler.ts";
import type { StudioDraft } from "./draft.ts";
import { exportDraft, openDraft, registry } from "./testing/roundTrip.ts";

const lessons = listLessons("lessons").map(({ group, name }) => {
  const { bytes } = buildLesson("lessons", group, name, registry);
  const opened = openDraft(bytes);
  return { name, ...opened, opens: opened.draft.passthrough ? "experiment kept" : "editable" };
});

test.each(lessons)("a teacher can change $name ($opens)", ({ draft, assets }) => {
  draft.info.title = { ...draft.info.title, en: "My own lesson" };
  const bytes = exportDraft(draft, assets);
  const again = openDraft(bytes);
  expect(again.draft.info.title.en).toBe("My own lesson");
  expect(exportDraft(again.draft, again.assets)).toEqual(bytes);
});

const copyOf = (name: string) =>
  structuredClone(lessons.find(lesson => lesson.name === name)!.draft);
const compile = (draft: StudioDraft) => compileLesson(draft, describeEngines(registry));

type Change = (draft: StudioDraft) => void;

test.each<[string, value: Change, subject: Change]>([
  [
    "logic-staircase",
    ({ logic }) => Object.assign(logic!, { run: 8 }),
    ({ logic }) => Object.assign(logic!.design.parts[2]!, { item: "or" }),
  ],
  [
    "four-bar",
    ({ kin }) =>
      Object.assign(kin!.design.parts.find(({ id }) => id === "crank")!, { length: 0.06 }),
    ({ kin }) => Object.assign(kin!.design.parts.find(({ id }) => id === "rod")!, { length: 0.3 }),
  ],
  [
    "inclined-plane",
    ({ mech }) => Object.assign(mech!.q.mass, { value: 2 }),
    ({ mech }) => Object.assign(mech!, { length: 3 }),
  ],
])("%s keeps its own picture until that would be wrong", (name, changeValue, changeSubject) => {
  const draft = copyOf(name);
  const own = draft.backdrop?.scene.visuals;
  changeValue(draft);
  expect(compile(draft).scene?.visuals).toEqual(own);
  changeSubject(draft);
  const { scene, problems } = compile(draft);
  expect(problems).toEqual([]);
  expect(scene?.visuals.length).toBeGreaterThan(2);
  expect(scene?.visuals).not.toEqual(own);
});

test("numbers that follow one parameter do so until the author changes them", () => {
  const draft = copyOf("logic-quiz");
  const pressed = () => compile(draft).logic?.schedule?.map(({ at }) => at);
  const [anna, ben] = [{ $param: "anna" }, { $param: "ben" }];
  expect(pressed()).toEqual([anna, ben, { ...anna, offset: 0.5 }, { ...ben, offset: 0.5 }]);
  draft.logic!.schedule[2]!.at = 3;
  expect(pressed()).toEqual([anna, ben, 3, { ...ben, offset: 0.5 }]);
});
