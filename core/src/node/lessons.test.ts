import { existsSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { describe, expect, it } from "vitest";
import { circuitLabPack, compileCircuitDesign } from "../builders/circuit/compile.ts";
import { circuitBuilderMetrics } from "../builders/circuit/readings.ts";
import type { ProgramDesign } from "../engines/automation/document.ts";
import { createEngineRegistry } from "../engines/index.ts";
import type { StructureDesign } from "../engines/structures/document.ts";
import type {
  CircuitBuilderTask,
  CircuitDesign,
  CircuitPart,
  CircuitPortRef,
} from "../lesson/builderTasks.ts";
import type { LessonPack } from "../lesson/pack.ts";
import { loadPack } from "../packs/loadPack.ts";
import { checkDesignGoals, initialDesign, runExpectedCase } from "../run/designRuns.ts";
import { evaluateExpression } from "../run/expressions.ts";
import { RunSession } from "../run/session.ts";
import { readJson } from "./lessonSource.ts";
import { buildLesson, listLessons } from "./library.ts";
import { findLooseUnits } from "./looseUnits.ts";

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

describe("a challenge isn't solved by", () => {
  const packOf = (name: string) => {
    const lesson = lessons.find(({ entry }) => entry.name === name);
    if (!lesson) throw new Error(`no lesson '${name}'`);
    return loadPack(lesson.bytes);
  };

  /** Wires are written "part.port part.port". */
  const wired = (pack: LessonPack, added: CircuitPart[], ...wires: string[]): CircuitDesign => {
    const end = (text: string) => {
      const [part, port] = text.split(".");
      return { part, port } as CircuitPortRef;
    };
    const parts = [...(pack.lesson?.builder?.initial?.parts ?? []), ...added];
    const ends = wires.map(wire => wire.split(" ").map(end) as [CircuitPortRef, CircuitPortRef]);
    return { version: 1, parts, wires: ends.map(([a, b], i) => ({ id: `w${i}`, a, b })) };
  };
  const lamp = (id: string, x: number): CircuitPart => {
    return { id, type: "resistor", x, y: 6, rot: 0, value: 30 };
  };
  const contact = (id: string, closed: boolean): CircuitPart => {
    return { id, type: "switch", x: 11, y: 1.5, rot: 0, closed };
  };

  it.each<[string, string, CircuitPart[], string[]]>([
    [
      "two batteries that hang on one wire",
      "circuits-torch",
      [],
      ["b1.n b2.p", "b2.n r1.a", "r1.b b1.p", "b1.p b3.p", "b1.p b4.p"],
    ],
    [
      "a resistor beside the way of the current",
      "circuits-night-light",
      [contact("s2", true)],
      ["b1.p s2.a", "s2.b r1.a", "r1.b b1.n", "b1.p r2.a"],
    ],
    [
      "switches that lead nowhere",
      "circuits-night-light",
      [lamp("r3", 3), lamp("r4", 7), contact("s2", false)],
      ["b1.p r1.a", "r1.b r2.a", "r2.b r3.a", "r3.b r4.a", "r4.b b1.n", "r1.a s1.a", "r2.a s2.a"],
    ],
  ])("%s", (_, name, added, wires) => {
    const pack = packOf(name);
    const task = pack.lesson?.builder;
    const design = wired(pack, added, ...wires);
    expect(task && compileCircuitDesign(design, task)).toMatchObject({ ok: true });
    expect(task && solvedChallenges(pack, task, design)).toEqual([]);
  });

  const solvedDesigns = (name: string, change: (design: never) => void) => {
    const pack = packOf(name);
    const design = initialDesign(pack);
    change(design as never);
    return (pack.lesson?.designEditor?.challenges ?? [])
      .filter(challenge => checkDesignGoals(pack, registry, design, challenge).solved)
      .map(({ id }) => id);
  };

  it.each([
    [-1, 10],
    [-1, 8],
    [-2, 6],
    [-4, 6],
    [-1.5, 0.5],
  ])("a tower's foot lifted to %d, %d", (x, y) => {
    const lift = ({ nodes }: StructureDesign) =>
      nodes.forEach(node => {
        if (node.id === "left") Object.assign(node, { x, y });
      });
    expect(solvedDesigns("structures-wind-tower", lift)).toEqual([]);
  });

  it("a door that never shuts", () => {
    const jam = (design: ProgramDesign) => {
      design.transitions = design.transitions.filter(({ id }) => id !== "close");
    };
    expect(solvedDesigns("automation-door", jam)).toEqual([]);
  });
});

describe("the library", () => {
  const entries = lessons.map(({ entry }) => entry);

  it("tells its lessons apart", () => {
    const releases = entries.map(({ id, version }) => `${id} ${version}`);
    expect(new Set(releases).size).toBe(entries.length);
    expect(new Set(entries.map(({ name }) => name)).size).toBe(entries.length);
  });

  it("keeps numbers and their units on one line", () => {
    const loose = lessons.flatMap(({ entry, report }) =>
      (report.pack ? findLooseUnits(report.pack) : []).map(place => `${entry.name} ${place}`),
    );
    expect(loose).toEqual([]);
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
