/*
 * Takes the first lesson in the library for each engine and reports the median time, over 50
 * sessions, for its start and for 100 ticks. A lesson is copied with a stop rule of its own before
 * it is run, so what gets measured is the library's content over a fixed length.
 */
import type { LessonPack } from "../core/src/lesson/pack.ts";
import { loadPack } from "../core/src/packs/loadPack.ts";
import { RunSession } from "../core/src/run/session.ts";
import { type Figure, median } from "./figure.ts";
import { libraryLessons, registry } from "./library.ts";

const runs = 50;
const ticks = 100;

/** For each engine, what it takes to start a lesson and to go through 100 of its states. */
export function figures(): Figure[] {
  return [...lessonsByEngine()].flatMap(([engine, lesson]) => {
    const { experiment } = lesson;
    const seconds = ticks * experiment.determinism.fixedTimestep;
    // Replaces the lesson's own stop rules, so that one which ends early cannot shorten the loop.
    // A time step of 0.01 s gives a limit of 1 s.
    const pack = { ...lesson, experiment: { ...experiment, stop: [{ type: "time", seconds }] } };
    const starts: number[] = [];
    const strides: number[] = [];
    for (let run = 0; run < runs; run++) {
      const session = new RunSession(pack as LessonPack, registry, {}, { validateTraffic: false });
      const began = performance.now();
      session.start();
      const started = performance.now();
      // reports may be computed only when somebody reads them
      for (let tick = 0; tick < ticks; tick++) Object.values(session.step());
      strides.push(performance.now() - started);
      starts.push(started - began);
      session.reset();
    }
    const stride = median(strides);
    // The check for rigid-body below relies on the prefix being gone.
    const name = engine.replace("vornalis.", "");
    const figures = [
      { name: `${name}: start`, value: median(starts), unit: "ms" },
      { name: `${name}: ${ticks} ticks`, value: stride, unit: "ms" },
    ];
    if (name !== "rigid-body") return figures;
    return [...figures, { name, value: ticks / (stride / 1000), unit: "ticks/s" }];
  });
}

/** The library's first lesson on each engine. */
function lessonsByEngine(): Map<string, LessonPack> {
  const lessons = new Map<string, LessonPack>();
  for (const { bytes } of libraryLessons()) {
    const pack = loadPack(bytes);
    const { engine } = pack.experiment.determinism;
    // The first lesson wins, and the map keeps the order in which the engines turn up, which
    // becomes the order of the rows.
    if (!lessons.has(engine)) lessons.set(engine, pack);
  }
  return lessons;
}
