import { describe, expect, it } from "vitest";
import { FrameStats, SlowFrameGovernor } from "./frameStats.ts";

function statsOf(lengths: number[]): FrameStats {
  const stats = new FrameStats();
  let now = 1000;
  stats.frame(now);
  for (const ms of lengths) {
    now += ms;
    stats.frame(now);
  }
  return stats;
}

const repeat = (ms: number, times: number): number[] => Array(times).fill(ms);

describe("frame statistics", () => {
  it.each([
    ["no frames", [], { frames: 0, fpsMean: 0, frameMsP50: 0, refreshMs: 16.67, slow: 0 }],
    [
      "one long frame in a steady 60 per second",
      [...repeat(16.7, 60), 50, ...repeat(16.7, 60)],
      { frames: 121, slow: 1, droppedEstimate: 2, frameMsP50: 16.75, over33: 1 },
    ],
    [
      "frames beyond the histogram, and a pause that is no frame",
      [200, 2000, 300, 1999],
      { frames: 3, frameMsP50: 300, frameMsMax: 1999, over100: 3, seconds: 4.499 },
    ],
  ])("sum up %s", (_, lengths, expected) => {
    expect(statsOf(lengths).summary()).toMatchObject(expected);
  });

  it("begin anew after a reset", () => {
    const stats = statsOf([16, 250]);
    stats.noteRender(5);
    stats.reset();
    stats.frame(9000);
    stats.frame(9020);
    expect(stats.summary()).toMatchObject({ frames: 1, frameMsMax: 20, renders: 0, seconds: 0.02 });
  });
});

describe("slow drawing", () => {
  it.each([
    ["is seen when the 90th frame completes a block", repeat(50, 90), [90]],
    ["is seen when half of the frames are slow", [...repeat(50, 45), ...repeat(30, 45)], [90]],
    ["isn't seen in fewer", [...repeat(50, 44), ...repeat(30, 46)], []],
    ["is judged block by block", [...repeat(30, 90), ...repeat(50, 90)], [180]],
    ["doesn't count pauses", [...repeat(1500, 90), ...repeat(0, 90), ...repeat(50, 89)], []],
  ])("%s", (_, lengths, verdicts) => {
    const governor = new SlowFrameGovernor();
    const seen = lengths.flatMap((ms, i) => (governor.push(ms) ? [i + 1] : []));
    expect(seen).toEqual(verdicts);
  });
});
