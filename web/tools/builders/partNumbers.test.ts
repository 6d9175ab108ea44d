import { expect, test } from "vitest";
import { numberIfNeeded, numberOrLetter } from "./partNumbers.ts";

const parts = (...ids: string[]) => ids.map(id => ({ id }));

test.each([
  ["r12", parts("r12", "lamp"), "12", "12"],
  ["lamp", parts("r12", "lamp"), "A", ""],
  ["right_lamp", parts("left_lamp", "r1", "right_lamp"), "B", "B"],
])("the id %s is no word that a learner reads", (id, alike, always, ifNeeded) => {
  expect([numberOrLetter(id, alike), numberIfNeeded(id, alike)]).toEqual([always, ifNeeded]);
});
