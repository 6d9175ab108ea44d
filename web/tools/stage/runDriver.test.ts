import { expect, test } from "vitest";
import { type DrivenRun, RunDriver } from "./runDriver.ts";

function runOf(timeStep: number, stopsAfter = Number.POSITIVE_INFINITY) {
  const run = {
    state: "idle" as DrivenRun["state"],
    timeStep,
    ticks: 0,
    starts: 0,
    start() {
      run.starts++;
      run.state = "running";
    },
    step() {
      if (++run.ticks >= stopsAfter) run.state = "stopped";
      return { tick: run.ticks, time: run.ticks * timeStep };
    },
    reset() {
      run.state = "idle";
      run.ticks = 0;
    },
  };
  return run;
}

test.each([
  // time step, speed, the frames' seconds, the ticks that each does
  ["rounding below a whole tick", 0.01, 10, [0.09], [90]],
  ["a negative and a long frame", 0.01, 1, [-1, 5], [0, 10]],
  ["fractions add up", 0.02, 1, [0.015, 0.015, 0.015], [0, 1, 1]],
  ["a backlog within a frame's work is carried", 0.001, 2, [0.1, 0, 0], [100, 100, 0]],
  ["a longer backlog is dropped", 0.001, 300, [0.1, 0], [100, 0]],
])("%s", (_, timeStep, speed, frames, ticks) => {
  const driver = new RunDriver(runOf(timeStep));
  driver.speed = speed;
  driver.play();
  expect(frames.map(seconds => driver.frame(seconds))).toEqual(ticks);
});

test("a run that ends by itself can be played again only after a reset", () => {
  const run = runOf(0.01, 3);
  const driver = new RunDriver(run);
  expect(driver.frame(0.1)).toBe(0);
  driver.play();
  driver.pause();
  driver.play();
  expect(run.starts).toBe(1);
  expect(driver.frame(0.1)).toBe(3);
  expect(driver.playing).toBe(false);
  expect(() => driver.play()).toThrow("the run has finished; reset first");
  driver.reset();
  driver.play();
  expect(driver.frame(0.01)).toBe(1);
});
