import { afterEach, beforeEach, expect, test, vi } from "vitest";

const kept = new Map<string, string>();

beforeEach(() => {
  kept.clear();
  vi.useFakeTimers();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Another page of the same browser knows only what is stored. */
async function newPage() {
  vi.resetModules();
  return (await import("./changeTimes.ts")).timeOfChange;
}

test("a change is later than all before it, whatever the clock says and whichever page it is made in", async () => {
  const [one, other] = [await newPage(), await newPage()];
  const times: string[] = [];
  for (const [clock, change] of [
    ["2026-09-01", one],
    ["2026-09-01", other],
    ["2015-01-01", other],
    ["2015-01-02", one],
    ["2026-09-02", other],
  ] as const) {
    vi.setSystemTime(new Date(clock));
    times.push(change());
  }
  expect(times).toEqual([...new Set(times)].sort());
  expect(times.at(-1)).toMatch(/^2026-09-02/);
});

test.each([
  ["2031-01-01T00:00:00.000Z", "2031-01-01T00:00:00.001"],
  ["9999-12-31T23:59:59.999Z", "2026-09-01T00:00:00.000"],
  ["yesterday", "2026-09-01T00:00:00.000"],
])("a change that follows one of %s bears the time %s", async (before, time) => {
  const change = await newPage();
  vi.setSystemTime(new Date("2026-09-01"));
  expect(change(before).slice(0, 23)).toBe(time);
  // another device's clock counts for what comes from there only
  expect(change()).toMatch(/^2026-09-01/);
});
