import { existsSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { describe, expect, it } from "vitest";
import { circuitLabPack, compileCircuitDesign } from "../builders/circuit/compile.ts";
import { circuitBuilderMetrics } from "../builders/circuit/readings.ts";
import { createEngineRegistry } from "../engines/index.ts";
import type { CircuitBuilderTask, CircuitDesign } from "../lesson/builderTasks.ts";
import type { LessonPack } from "../lesson/pack.ts";
import { loadPack } from "../packs/loadPack.ts";
import { runExpectedCase } from "../run/designRuns.ts";
import { evaluateExpression } from "../run/expressions.ts";
import { RunSession } from "../run/session.ts";
import { readJson } from "./lessonSource.ts";
import { buildLesson, listLessons } from "./library.ts";

const library = fileURLToPath(new URL("../../../lessons", import.meta.url));
const registry = createEngineRegistry();
const lessons = listLessons(library).map(({ group, name }) =>
  buildLesson(library, group, name, registry),
);

describe.each(lessons.map(lesson => [lesson.entry.name, lesson] as const))("%s", (name, lesson) => {
  it("passes the pack check", () => {
    expect(lesson.report.problems).toEqual([]);
    expect(lesson.report.ok).toBe(true);
  });

  const pack = loadPack(lesson.bytes);
  it.each(pack.experiment.expected.map(({ id }) => id))("reproduces the example '%s'", id => {
    const { outcomes } = runExpectedCase(pack, registry, id);
    expect(outcomes.filter(outcome => !outcome.pass)).toEqual([]);
  });

  // the pack check plays the solutions of the other builders; those of circuits stay outside packs
  const task = pack.lesson?.builder;
  if (task) {
    it("has circuit challenges that can be solved and have not been", () => {
      const path = join(library, lesson.entry.group ?? "", name, "solutions.json");
      const solutions = (existsSync(path) ? readJson(path) : {}) as Record<string, CircuitDesign>;
      const challenges = task.challenges ?? [];
      const solved = (design: CircuitDesign | undefined) =>
        design ? solvedChallenges(pack, task, design) : [];
      for (const { id } of challenges) expect(solved(solutions[id]), id).toContain(id);
      expect(solved(task.initial)).toEqual([]);
    });
  }
});

function solvedChallenges(pack: LessonPack, task: CircuitBuilderTask, design: CircuitDesign) {
  const compiled = compileCircuitDesign(design, task);
  if (!compiled.ok) return [];
  const session = new RunSession(circuitLabPack(pack, compiled), registry);
  session.run();
  const metrics = circuitBuilderMetrics(design, compiled, session.lastState);
  session.reset();
  return (task.challenges ?? [])
    .filter(({ check }) => evaluateExpression(check, { params: {}, measures: null, metrics }) === 1)
    .map(({ id }) => id);
}

describe("the library", () => {
  const entries = lessons.map(({ entry }) => entry);

  it("tells its lessons apart", () => {
    const releases = entries.map(({ id, version }) => `${id} ${version}`);
    expect(new Set(releases).size).toBe(entries.length);
    expect(new Set(entries.map(({ name }) => name)).size).toBe(entries.length);
  });

  it.each([
    ["friction ramp", ["inclined-plane-lesson"]],
    ["heat", ["wheatstone-bridge"]], // besides the direction of that name
  ])("finds '%s'", (query, names) => {
    const found = entries.filter(({ group, title, summary }) => {
      const text = [title.en, summary?.en].join(" ").toLowerCase();
      return group !== "thermal" && query.split(" ").every(word => text.includes(word));
    });
    expect(found.map(({ name }) => name)).toEqual(names);
  });
});
