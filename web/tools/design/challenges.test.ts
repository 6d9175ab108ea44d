import { expect, test } from "vitest";
import type { DesignGoal } from "../../../core/src/lesson/designEditor.ts";
import type { DesignValueMap } from "../../../core/src/protocol/messages.ts";
import { designValueKind, specialValueText, specialValueWords } from "../texts/specialValues.ts";
import { type CheckWords, DesignChallenges } from "./challenges.ts";

const words: CheckWords = {
  lang: "en",
  valueLabel: key => `${key} (code)`,
  valueMeaning: (key, value) =>
    specialValueText(designValueKind(key), value, specialValueWords("en")),
  engineText: () => "",
};

function challenges(goals: Record<string, DesignGoal>) {
  const list = Object.entries(goals).map(([id, goal]) => {
    return { id, titleKey: id, textKey: id, goals: [goal], solution: {} };
  });
  const tasks = new DesignChallenges(list);
  const judge = (values: DesignValueMap) =>
    tasks.judge({ state: null, values, error: null, ticks: 0 });
  return { tasks, judge };
}

test("what is missing is told in words where the number is a code", () => {
  const { tasks, judge } = challenges({
    goal: { key: "goal_time", op: "gt", value: 0 },
    whole: { key: "crashed", op: "eq", value: 0 },
    home: { key: "in_state:home", op: "eq", value: 1 },
    light: { key: "mass", op: "le", value: 180 },
    warm: { key: "heat", op: "gt", value: 0 },
    wet: { key: "outflow:tap", op: "ge", value: 0.15 },
  });
  judge({
    ...{ goal_time: -1, crashed: 1, "in_state:home": 0, mass: 194.4951 },
    ...{ heat: 0, "outflow:tap": 0.14978126 },
  });
  const reasons = tasks.list.map(({ id }) => {
    tasks.ask(id);
    return tasks.reason(id, words);
  });
  expect(reasons).toEqual([
    "Not yet: goal_time: not reached.",
    "Not yet: crashed: yes.",
    "Not yet: in_state:home: no.",
    "Not yet: mass (code) 194.495 (needs ≤ 180).",
    "Not yet: heat (code) 0 (needs > 0).",
    // a missed goal never looks met
    "Not yet: outflow:tap (code) 0.1498 (needs ≥ 0.15).",
  ]);
});

test("the hint is about the latest checked task that is still open, and a solved one lacks nothing", () => {
  const { tasks, judge } = challenges({
    light: { key: "mass", op: "le", value: 180 },
    strong: { key: "safety_factor", op: "ge", value: 1 },
  });
  tasks.ask("light");
  tasks.ask("strong");
  judge({ mass: 200, safety_factor: 2 });
  expect(tasks.openReason(words)).toContain("mass");
  judge({ mass: 100, safety_factor: 0.5 });
  expect(tasks.solved).toHaveProperty("strong");
  expect(tasks.reason("strong", words)).toBeNull();
  expect(tasks.openReason(words)).toBeNull();
});
