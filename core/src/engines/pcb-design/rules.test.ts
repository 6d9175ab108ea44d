import { expect, test } from "vitest";
import { DesignRun, messagesOf, refusalOf } from "../../testing/designRuns.ts";
import { emptyBoard } from "../../testing/emptyBoard.ts";
import type { PcbDesign, PcbTrace } from "./document.ts";
import type { PcbEditorOptions } from "./editing.ts";
import { PcbEngine, type PcbReport } from "./engine.ts";
import { pcbRules } from "./rules.ts";

const {
  pads: [pad],
  body,
} = emptyBoard.footprints[0]!;
const trace: PcbTrace = {
  id: "old",
  layer: "top",
  width: 0.5,
  points: [
    [5, 5],
    [10, 5],
  ],
};
const via = { id: "hole", x: 20, y: 20, drill: 0.4, diameter: 0.8 };
const lamp = { id: "lamp", footprint: "dot", x: 5, y: 5, rotation: 0 as const, label: "D1" };
const chip = { ...lamp, id: "chip", x: 10 };
const board: PcbDesign = {
  ...emptyBoard,
  components: [lamp, chip],
  nets: [{ id: "lamp", pads: ["lamp.1", "chip.1"] }],
  traces: [trace],
  vias: [via],
};

test("a faulty board is refused with its first fault", () => {
  const withRules = (change: object) => ({ rules: { ...board.rules, ...change } });
  const withPad = (change: object) => ({
    footprints: [{ id: "dot", pads: [{ ...pad, ...change }], body }],
  });
  const withTrace = (change: object) => ({ traces: [{ ...trace, ...change }] });
  const many = (length: number) => Array.from({ length }, (_, i) => i);
  const cases: [object, string][] = [
    [{ board: { width: 200, height: 200 } }, ""],
    [{ kind: "robot" }, "invalid_design | the design is not a printed circuit board | design/kind"],
    [
      { board: { width: 200.5, height: 9 } },
      "limit_exceeded | boards are at most 200 mm | design/board",
    ],
    [
      withRules({ layers: ["bottom"] }),
      "unsupported_feature | layers are 'top' and optionally 'bottom' | design/rules/layers",
    ],
    [
      withRules({ layers: ["top", "top"] }),
      "unsupported_feature | layers are 'top' and optionally 'bottom' | design/rules/layers",
    ],
    [
      withRules({ minViaDrill: 0 }),
      "invalid_design | rules.minViaDrill must be a positive number | design/rules/minViaDrill",
    ],
    [{ vias: undefined }, "invalid_design | 'vias' must be a list | design/vias"],
    [
      withPad({ h: 2 }),
      "invalid_design | a round pad has w = h (its diameter) | design/footprints/0/pads/0",
    ],
    [
      withPad({ drill: 1 }),
      "invalid_design | a drill must be positive and smaller than the pad | design/footprints/0/pads/0",
    ],
    [
      { components: [{ ...lamp, footprint: "constructor" }] },
      "invalid_design | footprint 'constructor' does not exist | design/components/0/footprint",
    ],
    [
      {
        footprints: [{ id: "dot", pads: many(64).map(i => ({ ...pad, id: `${i}` })), body }],
        components: many(9).map(i => ({ ...lamp, id: `c${i}` })),
      },
      "limit_exceeded | more than 512 pads on the board | design/components",
    ],
    [
      withTrace({ id: "chip" }),
      "invalid_design | component, trace and via ids must be unique | design/traces/0",
    ],
    [
      withTrace({ net: "gone" }),
      "invalid_design | net 'gone' does not exist | design/traces/0/net",
    ],
    [
      withTrace({ points: many(65).map(i => [i, 0]) }),
      "limit_exceeded | more than 64 points in a trace | design/traces/0/points",
    ],
    [
      { vias: [{ ...via, drill: Number.NaN }] },
      "invalid_design | a via needs finite x, y and positive drill and diameter | design/vias/0",
    ],
  ];
  for (const [change, refusal] of cases) {
    expect(refusalOf(() => pcbRules.validate({ ...board, ...change } as PcbDesign))).toBe(refusal);
  }
});

test("an edit stays within the task", () => {
  const all: PcbEditorOptions = {
    operations: ["move", "rotate", "route", "delete", "via"],
    traceWidths: [0.5],
    layers: ["top"],
    via: { drill: 0.4, diameter: 0.8 },
    locked: ["lamp"],
  };
  const none: PcbEditorOptions = { operations: [], traceWidths: [0.5] };
  const added = { ...trace, id: "new" };
  const cases: [Partial<PcbDesign>, PcbEditorOptions, string[]][] = [
    [{}, none, []],
    [{ components: [lamp, { ...chip, x: 12, rotation: 90 }], traces: [], vias: [] }, all, []],
    [{ components: [{ ...lamp, x: 6 }, chip] }, all, ["component 'lamp' is locked"]],
    [
      { components: [{ ...lamp, x: 6 }, chip] },
      { ...none, locked: ["lamp"] },
      ["component 'lamp' is locked", "moving components is not part of this task"],
    ],
    [
      { board: { width: 60, height: 40 }, components: [{ ...lamp, label: "D2" }] },
      all,
      [
        "'board' cannot be changed in the editor",
        "components cannot be added or removed",
        "component 'lamp' keeps its footprint and name",
      ],
    ],
    [{ traces: [trace, { ...added, width: 0.5 + 1e-10 }] }, all, []],
    [
      { traces: [trace, { ...added, width: 0.25, layer: "bottom" }] },
      all,
      [
        "trace 'new' has width 0.25 mm, not one the task offers",
        "trace 'new' is on the bottom layer, which this task does not use",
      ],
    ],
    [
      { traces: [added], vias: [{ ...via, id: "more" }] },
      none,
      [
        "trace 'old' cannot be removed in this task",
        "drawing traces is not part of this task",
        "via 'hole' cannot be removed in this task",
        "placing vias is not part of this task",
      ],
    ],
    [
      {
        traces: [{ ...trace, width: 1 }],
        vias: [
          { ...via, x: 21 },
          { ...via, id: "big", drill: 0.5 },
        ],
      },
      all,
      [
        "trace 'old' of the lesson cannot be changed (remove it and draw a new one)",
        "via 'hole' of the lesson cannot be changed",
        "via 'big' is not the size the task offers",
      ],
    ],
  ];
  for (const [change, task, problems] of cases) {
    expect(messagesOf(pcbRules.editProblems(board, { ...board, ...change }, task))).toEqual(
      problems,
    );
  }
});

test("the engine reports the check at every step, and each of its values has a unit", () => {
  const run = new DesignRun<PcbReport>(new PcbEngine(), board, "static");
  const { report, values } = run;
  expect(report.kind).toBe("pcb");
  expect(values["net_routed:lamp"]).toBe(1);
  expect(run.step(3)).toMatchObject({ report, values });

  for (const key of Object.keys(values)) expect(pcbRules.value(board, key), key).not.toBeNull();
  expect(pcbRules.value(board, "issues:clearance")).toEqual({ unit: "1", target: "code" });
  expect(pcbRules.value(board, "net_length:lamp")).toEqual({ unit: "mm", target: "net" });
  for (const key of ["issues:lamp", "issues", "net_routed:chip", "nets:lamp", "constructor"]) {
    expect(pcbRules.value(board, key), key).toBeNull();
  }
});
