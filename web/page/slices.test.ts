import { expect, test } from "vitest";
import { inSlices } from "./slices.ts";

function* work(ms: number): Generator<void, string> {
  for (const end = performance.now() + ms; performance.now() < end; ) yield;
  return "done";
}

test("long work leaves the page its turns, short work needs none", async () => {
  let turns = 0;
  const timer = setInterval(() => turns++);
  expect(await inSlices(work(0))).toBe("done");
  expect(turns).toBe(0);
  expect(await inSlices(work(300))).toBe("done");
  expect(turns).toBeGreaterThan(1);
  clearInterval(timer);
});
