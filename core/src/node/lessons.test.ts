import { fileURLToPath } from "node:url";
import { describe, expect, it } from "vitest";
import { createEngineRegistry } from "../engines/index.ts";
import { loadPack } from "../packs/loadPack.ts";
import { runExpectedCase } from "../run/designRuns.ts";
import { buildLesson, listLessons } from "./library.ts";

const library = fileURLToPath(new URL("../../../lessons", import.meta.url));
const registry = createEngineRegistry();
const lessons = listLessons(library).map(({ group, name }) =>
  buildLesson(library, group, name, registry),
);

describe.each(lessons.map(lesson => [lesson.entry.name, lesson] as const))("%s", (_, lesson) => {
  it("passes the pack check", () => {
    expect(lesson.report.problems).toEqual([]);
    expect(lesson.report.ok).toBe(true);
  });

  const pack = loadPack(lesson.bytes);
  it.each(pack.experiment.expected.map(({ id }) => id))("reproduces the example '%s'", id => {
    const { outcomes } = runExpectedCase(pack, registry, id);
    expect(outcomes.filter(outcome => !outcome.pass)).toEqual([]);
  });
});
