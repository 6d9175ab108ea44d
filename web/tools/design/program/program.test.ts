import { describe, expect, it, test } from "vitest";
import {
  type ProgramAction,
  type ProgramCondition,
  type ProgramDesign,
  programLists,
} from "../../../../core/src/engines/automation/document.ts";
import {
  type ProgramEditorOptions,
  programOperations,
} from "../../../../core/src/engines/automation/editing.ts";
import { programSignals } from "../../../../core/src/engines/automation/signals.ts";
import { seededRandom } from "../../../../core/src/testing/designRuns.ts";
import { samplePack } from "../../../../core/src/testing/loadedPack.ts";
import { DesignModel } from "../designModel.ts";
import { clausesOf, conditionOf } from "./conditions.ts";
import { ProgramPanel } from "./programPanel.ts";
import { labelPlaces, pointOn, routes, type StateBox } from "./stateChart.ts";
import { actionText, conditionText, programWords } from "./texts.ts";

/** A lamp that a button switches on for a while; an input has the name of a state to come. */
const design: ProgramDesign = {
  schemaVersion: "0.1",
  kind: "program",
  inputs: [
    { id: "button", type: "event" },
    { id: "s3", type: "bool" },
    { id: "heat", type: "number", min: 0, max: 50 },
  ],
  outputs: [
    { id: "lamp", type: "bool" },
    { id: "fan", type: "number", min: -10, max: 10 },
  ],
  variables: [{ id: "n", min: 0, max: 5, initial: 0 }],
  states: [
    { id: "s1", x: 0, y: 0, label: "Off" },
    { id: "s2", x: 9, y: 0, entry: [{ set: "lamp", to: 1 }] },
  ],
  initial: "s1",
  transitions: [
    { id: "t1", from: "s1", to: "s2", when: { input: "button" } },
    { id: "t2", from: "s2", to: "s1", when: { after: 3 } },
  ],
};

function edit(options: Partial<ProgramEditorOptions> = {}, author = false) {
  const said: string[] = [];
  const model = new DesignModel<ProgramDesign, ProgramEditorOptions>(
    { operations: [...programOperations], ...options },
    design,
    undefined,
    { author },
  );
  const panel = new ProgramPanel({
    model,
    pack: samplePack({ design }),
    lang: "en",
    say: (_key, vars) => said.push(String(vars?.why)),
    translate() {},
  });
  return { panel, ed: panel.ed, model, said };
}

describe("a condition", () => {
  const words = programWords(samplePack({ design }), design, "en");
  const after: ProgramCondition = { after: 2 };
  const on: ProgramCondition = { input: "s3" };

  it.each<[ProgramCondition, string]>([
    [on, "s3"],
    [{ not: on }, "NOT s3"],
    [{ any: [{ all: [on, after] }, { fell: "s3" }] }, "(s3 AND after 2 s) OR s3 ↓"],
    [{ not: { cmp: "ge", a: { var: "n" }, b: 2.5 } }, "NOT n ≥ 2.5"],
    [{ all: [{ cmp: "eq", a: { output: "lamp" }, b: 1 }, { rose: "s3" }] }, "lamp = 1 AND s3 ↑"],
  ])("%o is taken apart, put together and told", (condition, text) => {
    const clauses = clausesOf(condition);
    expect(clauses && conditionOf(clauses, programSignals(design))).toEqual(condition);
    expect(conditionText(condition, words)).toBe(text);
  });

  it.each<[ProgramCondition, string]>([
    [{ not: { not: on } }, "NOT NOT s3"],
    [{ all: [on, { any: [after, on] }] }, "s3 AND (after 2 s OR s3)"],
    [{ all: [on, { any: [after] }] }, "s3 AND after 2 s"],
    [{ cmp: "gt", a: 5, b: { input: "heat" } }, "5 > heat"],
  ])("%o is only told", (condition, text) => {
    expect(clausesOf(condition)).toBeNull();
    expect(conditionText(condition, words)).toBe(text);
  });

  it("that isn't off is on", () => {
    const clause = { signal: "s3", test: "off", value: 0 } as const;
    const built = [true, false].map(not => conditionOf([[{ ...clause, not }]], new Map()));
    expect(built).toEqual([on, { not: on }]);
  });

  it.each<[ProgramAction, string]>([
    [{ set: "lamp", to: 0 }, "lamp off"],
    [{ set: "lamp", to: { var: "n" } }, "lamp = n"],
    [{ set: "fan", to: 0.12345 }, "fan = 0.123"],
    [{ dec: "n" }, "n − 1"],
  ])("and its action %o are told", (action, text) => {
    expect(actionText(action, words, new Set(["lamp"]))).toBe(text);
  });
});

test("every edit that the task refuses is refused in the learner's words", () => {
  const refused = (
    attempt: (ed: ReturnType<typeof edit>["ed"]) => unknown,
    options?: Partial<ProgramEditorOptions>,
  ) => {
    const { panel, ed, model, said } = edit(options);
    panel.attempt(() => attempt(ed));
    expect(model.design).toEqual(design);
    return said;
  };
  const remove = (kind: string, id: string) => (ed: ReturnType<typeof edit>["ed"]) => {
    ed.select({ kind, id });
    return ed.removeSelected();
  };
  const many = { any: Array(8).fill({ all: Array(3).fill({ after: 1 }) }) };
  expect([
    refused(remove("state", "s1")),
    refused(remove("state", "s2"), { fixedStates: ["s2"] }),
    refused(remove("transition", "t1"), { operations: [] }),
    refused(ed => ed.setCondition("t1", { rose: "s3" }), { blocks: ["input"] }),
    refused(ed => ed.setCondition("t1", { after: 1 }), { lockedTransitions: ["t1"] }),
    refused(ed => ed.setCondition("t1", many)),
    refused(ed => ed.setEntry("s1", [{ set: "fan", to: 1 }]), { outputs: ["lamp"] }),
    refused(ed => ed.setEntry("s1", [{ set: "fan", to: 1e9 }])),
    refused(ed => ed.setEntry("s1", [{ let: "n", to: 1.5 }])),
    refused(ed => ed.addState(0, 5), { maxStates: 2 }),
    refused(ed => ed.addState(0, 5), { operations: [] }),
    refused(ed => ed.rename("s1", " <> ")),
  ]).toEqual([
    ["the program starts in this state - make another state the start first"],
    ["this part of the program has to stay"],
    ["this part of the program has to stay"],
    ["this block is not part of this task"],
    ["this part of the program is fixed in this task"],
    ["there can be at most 24"],
    ["fan cannot be changed in this task"],
    ["the value must be -10..10"],
    ["the value must be a whole number, 0..5"],
    ["no more of these in this task"],
    ["this task doesn't offer that"],
    [],
  ]);
});

test("a design that is full is refused in the learner's words too", () => {
  const { panel, ed, model, said } = edit();
  const add = (x: number) => panel.attempt(() => ed.addState(x, 0));
  for (let x = 20; model.design.states.length < programLists.states.most; x += 10) add(x);
  expect(said).toEqual([]);
  add(-20);
  expect(said).toEqual(["there can be at most 16"]);
});

test("new parts get names that nothing has or had, and places of their own", () => {
  const { ed, model } = edit();
  ed.select({ kind: "state", id: "s2" });
  ed.removeSelected();
  expect(model.design.transitions).toEqual([]);
  expect(ed.addState(0.3, 0.2)).toBe("s4");
  const { x = 0, y = 0, ...state } = ed.state("s4") ?? {};
  expect(state).toEqual({ id: "s4", label: "S4", entry: [] });
  expect(Math.abs(x) >= 6 || Math.abs(y) >= 2.5).toBe(true);
  model.undo();
  expect(ed.selected).toBeNull();

  const { ed: author } = edit({}, true);
  author.addState(0, 5);
  expect(author.state("s4")).toMatchObject({ nameKey: "st.s4" });
});

test("a transition is begun at one state and led to another, however often it is refused", () => {
  const { ed, model } = edit({ maxTransitions: 3 });
  ed.setTool("transition");
  expect(["s1", "s1", "s1", "s2"].map(id => ed.tapForTransition(id))).toEqual([
    ...["first", "added", "first", "refused"],
  ]);
  expect(ed.pendingFrom).toBe("s1");
  // the button leads out of the state already
  expect(ed.transition("t3")).toMatchObject({ from: "s1", to: "s1", when: { after: 1 } });

  model.undo();
  ed.setTool("state");
  const id = ed.addState(0, 5) ?? "";
  ed.setTool("transition");
  ed.tapForTransition(id);
  model.undo();
  expect(ed.pendingFrom).toBeNull();
});

test("a dragged state lies on the grid and never on another", () => {
  const { ed, model } = edit();
  ed.beginMove("s1");
  for (const x of [1.3, 3.1, 8]) ed.dragMove("s1", x, 0.1);
  expect(model.endDrag()).toBe(true);
  expect(ed.state("s1")).toMatchObject({ x: 3, y: 0 });
});

test("transitions between the same states keep apart, and go around a third one", () => {
  const box = (x: number) => ({ x, y: 0, w: 4, h: 2 });
  const boxes = new Map([
    ["a", box(0)],
    ["b", box(8)],
    ["c", box(16)],
  ]);
  const when = { after: 1 };
  const ways = routes(
    {
      ...design,
      transitions: [
        { id: "ab", from: "a", to: "b", when },
        { id: "ab2", from: "a", to: "b", when },
        { id: "ba", from: "b", to: "a", when },
        { id: "ac", from: "a", to: "c", when },
        { id: "gone", from: "a", to: "d", when },
      ],
    },
    boxes,
  );
  expect([...ways.keys()]).toEqual(["ab", "ab2", "ba", "ac"]);
  const [ab = 0, ab2 = 0, ba = 0, ac = 0] = [...ways.values()].map(({ middle }) => middle[1]);
  expect(ab * ba).toBeLessThan(0);
  expect(Math.abs(ab2 - ab)).toBeGreaterThan(0.5);
  expect(Math.abs(ac)).toBeGreaterThan(1);

  const sizes = new Map([...ways.keys()].map(id => [id, [2, 0.5] as const]));
  const frame = { x0: -5, y0: -9, x1: 21, y1: 9 };
  const places = [...labelPlaces(ways, sizes, boxes.values(), 0.1, frame).values()];
  for (const [i, [x, y]] of places.entries()) {
    const others = places.slice(i + 1);
    expect(others.every(([ox, oy]) => Math.abs(ox - x) >= 2 || Math.abs(oy - y) >= 0.5)).toBe(true);
  }
});

test("a label that has no room between two states stands clear of both", () => {
  const boxes = new Map([
    ["s1", { x: 0, y: 0, w: 7, h: 3 }],
    ["s2", { x: 9, y: 0, w: 7, h: 3 }],
  ]);
  const only = { ...design, transitions: design.transitions.slice(0, 1) };
  const frame = { x0: -5, y0: -5, x1: 14, y1: 5 };
  const size = new Map([["t1", [5, 1] as const]]);
  const places = labelPlaces(routes(only, boxes), size, boxes.values(), 0.1, frame);
  expect(Math.abs(places.get("t1")?.[1] ?? 0)).toBeGreaterThanOrEqual(2);
});

test("a label whose arrow was moved out of view stays at it", () => {
  const only = { ...design, transitions: design.transitions.slice(0, 1) };
  const size = new Map([["t1", [2, 0.7] as const]]);
  for (const y of [0, 0.1]) {
    const boxes = new Map([
      ["s1", { x: 0, y, w: 4.4, h: 1.6 }],
      ["s2", { x: 6, y, w: 4.4, h: 1.6 }],
    ]);
    const frame = { x0: 2, y0: -15, x1: 18, y1: -5 };
    const [x] = labelPlaces(routes(only, boxes), size, boxes.values(), 0.2, frame).get("t1")!;
    expect(Math.abs(x - 3)).toBeLessThan(1);
  }
});

test("a long label keeps to its slanting arrow between the states around it", () => {
  const boxes = new Map([
    ["wash", { x: 9, y: 4.5, w: 5.2, h: 2 }],
    ["drain", { x: 0, y: 4.5, w: 4.6, h: 2 }],
    ["wait", { x: 0, y: 9, w: 4.4, h: 1.6 }],
  ]);
  const transitions = [
    { id: "opened", from: "wash", to: "wait", when: { after: 1 } },
    { id: "closed", from: "wait", to: "wash", when: { after: 1 } },
  ];
  const ways = routes({ ...design, transitions }, boxes);
  const [w, h] = [6.1, 0.8];
  const sizes = new Map(transitions.map(({ id }) => [id, [w, h] as const]));
  const frame = { x0: -5, y0: -2, x1: 13.4, y1: 11.2 };
  const places = labelPlaces(ways, sizes, boxes.values(), 0.2, frame);
  for (const [id, [x, y]] of places) {
    const curve = ways.get(id)!.curve;
    const gaps = Array.from({ length: 50 }, (_, i) => {
      const [px, py] = pointOn(curve, i / 49);
      return Math.hypot(
        Math.max(Math.abs(px - x) - w / 2, 0),
        Math.max(Math.abs(py - y) - h / 2, 0),
      );
    });
    expect(Math.min(...gaps), id).toBeLessThan(0.8);
  }
});

/** The state on whose edge a point lies. */
function edgeOf(boxes: ReadonlyMap<string, StateBox>, [px, py]: readonly [number, number]) {
  const on = [...boxes].filter(([, { x, y, w, h }]) => {
    const reach = Math.max(Math.abs(px - x) / (w / 2), Math.abs(py - y) / (h / 2));
    return Math.abs(reach - 1) < 1e-9;
  });
  return on.map(([id]) => id).join();
}

test("in random diagrams arrows lead from state to state, and no condition lies on another's", () => {
  const random = seededRandom(7);
  for (let round = 0; round < 200; round++) {
    const ids = ["a", "b", "c", "d"].slice(0, 2 + Math.floor(random() * 3));
    const boxes = new Map(
      ids.map((id, i) => {
        const x = 9 * (i % 2) + Math.round(2 * random());
        const y = 6 * Math.floor(i / 2) + Math.round(random());
        return [id, { x, y, w: 4.4, h: 1.9 }] as const;
      }),
    );
    const ends = ids.flatMap(from => ids.map(to => ({ from, to, order: random() })));
    const transitions = ends
      .sort((a, b) => a.order - b.order)
      .slice(0, ids.length + 1)
      .map(({ from, to }, i) => ({ id: `t${i}`, from, to, when: { after: 1 } }));
    const ways = routes({ ...design, transitions }, boxes);
    for (const { id, from, to } of transitions) {
      const [start, , , end] = ways.get(id)!.curve;
      expect([edgeOf(boxes, start), edgeOf(boxes, end)]).toEqual([from, to]);
    }
    const [w, h] = [1 + 1.5 * random(), 0.5];
    const sizes = new Map(transitions.map(({ id }) => [id, [w, h] as const]));
    const frame = { x0: -9, y0: -7, x1: 22, y1: 14 };
    const places = labelPlaces(ways, sizes, boxes.values(), 0.15, frame);
    const astray = [...places].flatMap(([id, [x, y]]) =>
      [...ways]
        .filter(([other, { curve }]) => {
          const points = Array.from({ length: 100 }, (_, i) => pointOn(curve, i / 99));
          const on = points.some(
            ([px, py]) => Math.abs(px - x) < w / 2 && Math.abs(py - y) < h / 2,
          );
          return other !== id && on;
        })
        .map(([other]) => `${id} on ${other}`),
    );
    expect(astray, JSON.stringify({ round, transitions })).toEqual([]);
  }
});

test("in 3D each lamp and control has its name", () => {
  const { panel, model } = edit();
  const { materials, visuals } = panel.scene(model.design, true);
  const { inputs = [], outputs } = model.design;
  for (const { id } of [...inputs, ...outputs]) {
    const sign = visuals.find(visual => visual.id === `v_name_${id}`);
    const written = materials.find(material => material.id === sign?.material)?.text;
    expect(written).toBe(panel.words().name(id));
  }
});

test("the names of the program's values are in words", () => {
  const { panel } = edit();
  const keys = ["transitions", "output_on_time:lamp", "time_in:s1", "fired:t1", "fired:t9", "x:y"];
  expect(keys.map(key => panel.valueLabel(key, "en"))).toEqual([
    "Transitions fired",
    "Time lamp was on (s)",
    "Time in state Off (s)",
    "Times the transition Off → s2 fired",
    "Times the transition t9 fired",
    "x:y",
  ]);
});
