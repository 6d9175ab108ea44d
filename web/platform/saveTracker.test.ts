import { expect, test } from "vitest";
import { SaveTracker } from "./saveTracker.ts";

test("only the latest work decides the save state, in whatever order saves end", () => {
  const saves = new SaveTracker();
  const states = [saves.state];
  const after = (action: () => void) => {
    action();
    states.push(saves.state);
  };
  after(() => saves.change());
  const first = saves.begin();
  after(() => saves.change());
  after(() => saves.done(first));
  const second = saves.begin();
  after(() => saves.fail(second, "full"));
  expect(saves.error).toBe("full");
  after(() => saves.change());
  const third = saves.begin();
  saves.change();
  const fourth = saves.begin();
  after(() => saves.done(fourth));
  after(() => saves.fail(third, "late"));
  expect(states).toEqual([
    "clean",
    "dirty",
    "saving",
    "dirty",
    "error",
    "dirty",
    "saving",
    "saved",
  ]);

  // work that a fresh page restores is safe as well
  const fresh = new SaveTracker();
  fresh.stored();
  expect(fresh.state).toBe("saved");
});
