/*
 * Tests the logic builder from a drawn design through validation, compilation, metrics and wire
 * routing to runs in the real engine. Most tests write their circuit as a few lines of text, which
 * draw turns into a design for the shared task and offer. That design is compiled, and the result
 * goes on to a preview, a challenge or a lesson pack. Expected times and positions follow from the
 * palette's clock period of 0.2 s and from the size of the parts.
 */
import { describe, expect, test } from "vitest";
import type {
  LogicBuilderTask,
  LogicChallenge,
  LogicDesign,
  LogicPart,
  LogicPortRef,
} from "../../lesson/builderTasks.ts";
import { createEngineRegistry } from "../../run/engines.ts";
import { RunSession } from "../../run/session.ts";
import { samplePack } from "../../testing/loadedPack.ts";
import { runLogicChallenge, runLogicSteps } from "./challenge.ts";
import { compileLogicDesign } from "./compile.ts";
import { snapLogicPart } from "./geometry.ts";
import { logicLabPack } from "./labPack.ts";
import { logicBuilderMetrics } from "./metrics.ts";
import { logicOffer, logicPartPorts } from "./offer.ts";
import { previewLogicDesign } from "./preview.ts";
import { routeLogicWire } from "./route.ts";
import { traceLogicFault } from "./trace.ts";
import { validateLogicDesign } from "./validate.ts";

const task: LogicBuilderTask = {
  board: { width: 40, height: 30 },
  palette: [
    { id: "toggle", type: "switch", max: 4 },
    { id: "push", type: "button", max: 2 },
    { id: "beat", type: "clock", max: 2, period: { default: 0.2, options: [0.2, 0.4] } },
    { id: "both", type: "and", max: 4 },
    { id: "wide", type: "and", max: 1, inputs: { default: 3, min: 3, max: 4 } },
    { id: "either", type: "or", max: 4 },
    { id: "invert", type: "not", max: 4 },
    { id: "store", type: "dff", max: 2 },
    { id: "lamp", type: "lamp", max: 4 },
  ],
};
const offer = logicOffer(task, [
  "input",
  "clock",
  "and",
  "or",
  "not",
  "d-flip-flop",
  "output",
  "live-inputs",
]);
const pack = samplePack({
  determinism: {
    engine: "vornalis.digital-logic",
    integrator: "discrete",
  },
});
const context = { pack, registry: createEngineRegistry() };

/**
 * A design from one line a part, "id: item source source …" in the order of the input ports; a dot
 * leaves a port without a wire.
 */
function draw(text: string, settings: Record<string, Partial<LogicPart>> = {}): LogicDesign {
  const design: LogicDesign = { version: 1, parts: [], wires: [] };
  const lines = text
    .trim()
    .split("\n")
    .map(line => line.trim().split(/[: ]+/));
  lines.forEach(([id = "", item = ""], i) => {
    // Seven parts to a row, 5 units apart: the first is at (3, 3) and the eighth at (3, 8). The
    // settings are spread last, so a test can override the place too.
    const place = { x: 3 + 5 * (i % 7), y: 3 + 5 * Math.floor(i / 7), rot: 0 } as const;
    design.parts.push({ id, item, ...place, ...settings[id] });
  });
  for (const [i, [id = "", item = "", ...sources]] of lines.entries()) {
    // The part's own settings count here: a wide gate needs its inputs set to 3 before it has a
    // port for a third source.
    const ports = logicPartPorts(offer.byId.get(item)!.type, design.parts[i]!).in;
    sources.forEach((source, k) => {
      if (source === ".") return;
      // A source without a port means y; a flip-flop has to be written as m.q or m.nq.
      const [part = "", port = "y"] = source.split(".");
      design.wires.push({
        id: `w${design.wires.length}`,
        from: { part, port } as LogicPortRef,
        to: { part: id, port: ports[k] } as LogicPortRef,
      });
    });
  }
  return design;
}

const compile = (design: LogicDesign) => compileLogicDesign(design, task, offer);
const codes = (design: LogicDesign) => compile(design).issues.map(({ code }) => code);

describe("a learner's circuit", () => {
  const wired = draw("s: toggle\nl: lamp s");

  // Each row has a text that the issue must contain and the fields that replace those of the wired
  // design. 'constructor' must not be found just because plain objects inherit it. The part at x
  // 1.4 is outside because its port lies 1.5 from its centre, which puts its edge at -0.1.
  test.each<[string, object]>([
    ["not a logic design (version 1)", { version: 2 }],
    ["unknown field 'notes'", { notes: "" }],
    ['bad or duplicate part id "s"', { parts: [wired.parts[0], wired.parts[0]] }],
    ["bad or duplicate part id undefined", { parts: [null] }],
    ["'constructor' is not offered by this lesson or engine", part({ item: "constructor" })],
    ["'{\"toString\":1}' is not offered", part({ item: { toString: 1 } })],
    ["rotation must be 0, 90, 180 or 270", part({ rot: 45 })],
    ["only AND, OR and XOR gates have a number of inputs", part({ inputs: 2 })],
    ["the number of inputs is missing", part({ item: "wide" })],
    ["this gate has 3 to 4 inputs", part({ item: "wide", inputs: 2 })],
    ["only switches and sensors have a start value", part({ item: "push", initial: 1 })],
    ["clock period 0.3 s is not offered", part({ item: "beat", period: 0.3 })],
    ["part outside the board", part({ x: 1.4 })],
    ["at most 2 part(s) 'push'", { parts: ["a", "b", "c"].map(id => place(id, "push")) }],
    ['wire "w" ends at an unknown part', wire({ from: { part: "x", port: "y" } })],
    ["must start at an output port (l.a is not one)", wire({ from: { part: "l", port: "a" } })],
    ["must end at an input port (s.y is not one)", wire({ to: { part: "s", port: "y" } })],
    [
      "input l.a has more than one wire (two outputs would fight)",
      { wires: [...wired.wires, { ...wired.wires[0], id: "w9" }] },
    ],
  ])("is refused: %s", (detail, change) => {
    const issues = validateLogicDesign({ ...wired, ...change } as LogicDesign, task, offer);
    // Matching an array also compares its length, so each of these faults must give one issue and
    // no follow-ups.
    expect(issues).toMatchObject([{ code: "invalid_design", severity: "error" }]);
    expect(issues[0]?.detail).toContain(detail);
  });

  // The helpers are function declarations because the table above calls them before this point;
  // only hoisting makes that work.
  function place(id: string, item: string) {
    return { id, item, x: 5, y: 5, rot: 0 };
  }
  // The wires go as well, since the old one joins s and l, which this design no longer has.
  function part(change: object) {
    return { parts: [{ ...place("p", "toggle"), ...change }], wires: [] };
  }
  function wire(change: object) {
    return { wires: [{ ...wired.wires[0], id: "w", ...change }] };
  }

  test("compiles into the engine's document", () => {
    const { issues, logic } = compile(
      draw("s: toggle\nb: push\nc: beat\ng: wide s b c\nl: lamp g", {
        s: { initial: 1 },
        g: { inputs: 3 },
      }),
    );
    expect(issues).toEqual([]);
    expect(logic?.components).toEqual([
      { id: "s", type: "input", kind: "switch", initial: 1 },
      { id: "b", type: "input", kind: "button", initial: 0 },
      { id: "c", type: "clock", periodSeconds: 0.2 },
      { id: "g", type: "and", inputs: 3 },
      { id: "l", type: "output", kind: "lamp" },
    ]);
    // The three wires into the gate come first, so the one to the lamp is w3.
    expect(logic?.wires[3]).toEqual({
      id: "w3",
      from: { component: "g", port: "y" },
      to: { component: "l", port: "a" },
    });
  });

  // The codes are compared in order. A ring through a flip-flop is mere feedback, while a ring
  // made of gates alone is a combinational loop.
  test.each([
    ["nothing", { version: 1, parts: [], wires: [] } as LogicDesign, ["no_parts"]],
    ["loose parts", draw("s: toggle\nl: lamp"), ["unused_parts", "no_wires"]],
    [
      "a switch that leads nowhere",
      draw("s: toggle\nn: invert s"),
      ["no_output", "dangling_output"],
    ],
    ["memory", draw("c: beat\nm: store m.nq c\nl: lamp m.q"), ["feedback"]],
    ["a ring of gates", draw("a: invert b\nb: invert a\nl: lamp b"), ["combinational_loop"]],
  ])("says what is worth saying of %s", (_, design, expected) => {
    expect(codes(design)).toEqual(expected);
  });

  // Only s and l work here. g lacks a source for its second input, a and b drive each other, and
  // dark and far depend on those without getting an issue of their own.
  test("keeps the parts that can work beside those that can't", () => {
    const { ok, issues, complete, partial, signature } = compile(
      draw(`
        s: toggle
        l: lamp s
        g: both s .
        dark: lamp g
        a: invert b
        b: invert a
        ring: either a s
        far: lamp ring`),
    );
    expect(ok).toBe(false);
    expect(issues).toMatchObject([
      { code: "unconnected_input", parts: ["g"], ports: ["b"] },
      { code: "combinational_loop", parts: ["b", "a"] },
    ]);
    expect(complete).toEqual(["s", "l"]);
    expect(partial?.wires).toHaveLength(1);
    // The signature also names parts that the partial circuit leaves out.
    expect(signature).toContain('"far"');
  });

  test("has figures for the challenges' checks", () => {
    const design = draw("c: beat\nm: store m.nq c\nl: lamp m.q\nk: lamp m.q\nx: toggle");
    // The switch x has no wire, so it is missing from both part_count and input_count. The fan-out
    // is 2 because m.q feeds two lamps; the wire from m.nq belongs to another port.
    expect(logicBuilderMetrics(design, compile(design), offer)).toMatchObject({
      part_count: 4,
      wire_count: 4,
      output_count: 2,
      input_count: 0,
      feedback_count: 1,
      clock_period: 0.2,
      max_fanout: 2,
    });
  });

  test("runs like a lesson's own", () => {
    const design = draw("c: beat\nm: store m.nq c\nl: lamp m.q");
    const lab = logicLabPack(pack, compile(design), { run: { seconds: 1 } });
    const run = new RunSession(lab, context.registry);
    run.run();
    // The clock rises at 0.1, 0.3, 0.5, 0.7 and 0.9 s, which makes five edges. The memory flips at
    // each of them, so it goes on at the first, third and fifth: three rises, and a lamp that is
    // lit at the end.
    expect(run.measurements()).toEqual({
      elapsed: 1,
      out_l: 1,
      high_l: expect.closeTo(0.51),
      rises_l: 3,
      mem_m: 1,
      edges_m: 5,
      ticks_c: 5,
    });
    const broken = compile(draw("l: lamp"));
    expect(() => logicLabPack(pack, broken, task)).toThrow("the design does not compile");
  });
});

describe("on the board", () => {
  // The switch stays at (10, 10), so each route starts at its output port, 1.5 further along x.
  // Only the lamp moves and turns.
  const route = (x: number, y: number, rot: 0 | 90 | 180 | 270) => {
    const design = draw("s: toggle\nl: lamp s", { s: { x: 10, y: 10 }, l: { x, y, rot } });
    return routeLogicWire(design, offer, design.wires[0]!);
  };

  test("wires keep to right angles, out of the parts' way", () => {
    expect(route(20, 10, 0)).toEqual([
      [11.5, 10],
      [18.5, 10],
    ]);
    // The wire runs on to 0.25 before the lamp's port and changes height there.
    expect(route(20, 15, 0)).toEqual([
      [11.5, 10],
      [18.25, 10],
      [18.25, 15],
      [18.5, 15],
    ]);
    // the input lies behind: between the parts, whose boxes end at 10.7 and begin at 14.3
    expect(route(5, 15, 0)).toEqual([
      [11.5, 10],
      [11.75, 10],
      [11.75, 12.5],
      [3.25, 12.5],
      [3.25, 15],
      [3.5, 15],
    ]);
    // beside each other and back to back: beyond both
    expect(route(5, 10, 0)[2]).toEqual([11.75, 11.2]);
    // the input looks the same way as the output
    expect(route(20, 15, 180)).toEqual([
      [11.5, 10],
      [21.75, 10],
      [21.75, 15],
      [21.5, 15],
    ]);
    // A quarter turn takes the lamp's port from (-1.5, 0) to (0, -1.5), that is to (20, 18.5), and
    // one corner is enough to enter it.
    expect(route(20, 20, 90)).toEqual([
      [11.5, 10],
      [20, 10],
      [20, 18.5],
    ]);
  });

  test("parts snap to the grid and stay on the board", () => {
    const snap = (x: number, y: number, width = 40) =>
      snapLogicPart({ board: { width, height: 30 } }, "lamp", { rot: 0 }, x, y);
    // Places are rounded to halves: 10.3 doubles to 20.6, rounds to 21 and gives 10.5.
    expect(snap(10.3, 10.2)).toEqual({ x: 10.5, y: 10 });
    // A lamp reaches 1.5 along x and 0.7 along y. The lowest x is therefore 1.5, and the highest y
    // is 29.3 rounded down to the grid, 29.
    expect(snap(0, 99)).toEqual({ x: 1.5, y: 29 });
    // On a board 2 wide the lowest place, 1.5, exceeds the highest, 0.5, so the part goes midway
    // between them.
    expect(snap(0, 10, 2)).toEqual({ x: 1, y: 10 });
  });
});

describe("in the engine", () => {
  const preview = (design: LogicDesign) => previewLogicDesign(context, design, task, offer);

  test("a circuit shows its signals before any run, as far as it works", () => {
    const whole = preview(draw("s: toggle\nn: invert s\nl: lamp n"));
    expect(whole).toMatchObject({ verdict: { ok: true }, preview: { outputs: { l: 1 } } });
    // The open input of g spoils the compilation, yet the lamp still shows its signal because the
    // partial circuit is what runs.
    const half = preview(draw("s: toggle\nn: invert s\nl: lamp n\ng: both s ."));
    expect(half).toMatchObject({ compiled: { ok: false }, preview: { outputs: { l: 1 } } });
    expect(half.previewDoc).toBe(half.compiled.partial);
    expect(preview(draw("l: lamp"))).toMatchObject({ verdict: null, preview: null });
  });

  test("a refusal becomes an issue", () => {
    // The map is copied so that the changed clock doesn't leak into the offer that the other tests
    // share.
    const odd = { ...offer, byId: new Map(offer.byId) };
    odd.byId.set("beat", { id: "beat", type: "clock", max: 1, period: { default: 0.03 } });
    const design = draw("c: beat\nl: lamp c");
    const refused = previewLogicDesign(context, design, task, odd);
    expect(refused).toMatchObject({ compiled: { ok: false, logic: null }, previewDoc: null });
    expect(refused.issues).toMatchObject([{ code: "engine_refused" }]);
    // A pack that doesn't list its engine is the lesson's fault and not the learner's, so this
    // throws instead of becoming an issue.
    const elsewhere = samplePack({ determinism: { engine: "vornalis.digital-logic" } });
    elsewhere.manifest.compat.requiredEngines = [];
    expect(() => previewLogicDesign({ ...context, pack: elsewhere }, design, task, offer)).toThrow(
      "that the manifest does not require",
    );
  });

  const play = (design: LogicDesign, challenge: Pick<LogicChallenge, "trials" | "check">) =>
    runLogicChallenge(context, design, compile(design), offer, challenge);
  const both = draw("a: toggle\nb: push\ng: both a b\nl: lamp g");

  test("a challenge is solved by what the circuit does", () => {
    const trials = [
      {
        steps: [
          { set: { toggle: 1, push: 0 }, wait: 0.1, expect: { lamp: 0 } },
          { set: { push: 1 }, wait: 0.004, expect: { lamp: 1 }, rises: { lamp: 1 } },
        ],
      },
    ] as const satisfies LogicChallenge["trials"];
    // Holds for a circuit without gates, so the next design passes the check and can fail only in
    // its trial.
    const noGates = { op: "eq", args: [{ metric: "gate_count" }, 0] } as const;
    expect(play(both, { trials: [...trials] })).toMatchObject({ solved: true });
    // This check is false whatever the circuit does: the trials pass, so there is no failure to
    // report, only checkFailed.
    expect(play(both, { trials: [...trials], check: { op: "not", args: [1] } })).toMatchObject({
      solved: false,
      failure: null,
      checkFailed: true,
    });
    // Both lamps are held to what the trial expects of the item lamp. In the first step l is dark
    // as it should be, but k follows the toggle and is lit, so the failure names k.
    const wire = draw("b: push\na: toggle\nl: lamp b\nk: lamp a");
    expect(
      play(wire, { trials: [...trials], check: { ...noGates, args: [...noGates.args] } }),
    ).toMatchObject({
      solved: false,
      checkFailed: false,
      failure: {
        trial: 0,
        step: 0,
        item: "lamp",
        part: "k",
        expected: 0,
        got: 1,
        time: 0.1,
        inputs: { toggle: 1, push: 0 },
      },
    });
    // A trial that sets an item the design has no part for reports it as missing.
    expect(play(draw("a: toggle\nl: lamp a"), { trials: [...trials] }).missing).toEqual(["push"]);
  });

  test("a failure says when memory is what the circuit lacks", () => {
    // With the button released, the lamp must be lit in the second step and dark in the fourth. No
    // circuit without memory can do both, as its output depends on the present inputs alone.
    const trials: LogicChallenge["trials"] = [
      {
        steps: [
          { set: { push: 1 }, wait: 0.3, expect: { lamp: 1 } },
          { set: { push: 0 }, wait: 0.3, expect: { lamp: 1 }, hintKey: "hint" },
          { set: { push: 1 }, wait: 0.3 },
          { set: { push: 0 }, wait: 0.3, expect: { lamp: 0 } },
        ],
      },
    ];
    const result = play(draw("b: push\nl: lamp b"), { trials });
    expect(result).toMatchObject({ needsMemory: true, failure: { step: 1, hintKey: "hint" } });
  });

  test("a failure says when a press fell between two clock edges", () => {
    // the clock rises after 0.1 s, 0.3 s, …
    const clocked = draw("b: push\nc: beat\nm: store b c\nl: lamp m.q");
    // With a first wait of 0.1 s the press lasts from 0.1 to 0.2 s, after one edge and before the
    // next at 0.3 s. With 0.2 s it lasts until that edge, and the memory stores it.
    const press = (first: number) => [
      {
        steps: [
          { wait: first },
          { set: { push: 1 as const }, wait: 0.1 },
          { set: { push: 0 as const }, wait: 0.1, expect: { lamp: 1 as const } },
        ],
      },
    ];
    expect(play(clocked, { trials: press(0.1) }).failure).toMatchObject({
      missedPulse: { item: "push", width: 0.1, period: 0.2 },
    });
    expect(play(clocked, { trials: press(0.2) }).solved).toBe(true);

    // a memory that lets no press through once it is on has seen the first one
    const locked = draw("b: push\ng: both b m.nq\nm: store b g\nl: lamp m.q\nk: lamp b");
    const { failure } = play(locked, { trials: press(0.1) });
    // Lamp l stays lit, but k follows the button and goes dark on release, so a press missed by
    // the clock is not the reason.
    expect(failure).toMatchObject({ part: "k", got: 0 });
    expect(failure).not.toHaveProperty("missedPulse");
  });

  test("a trial's steps tell what to expect", () => {
    // The second step doesn't set the toggle, which keeps its 1 from the first; that is why the
    // lamp goes on.
    const steps = [
      { set: { toggle: 1 as const }, wait: 0.1 },
      { set: { push: 1 as const }, wait: 1 },
    ];
    expect(runLogicSteps(context, both, compile(both), offer, { steps })).toEqual([
      { values: { lamp: 0 }, rises: { lamp: 0 } },
      { values: { lamp: 1 }, rises: { lamp: 1 } },
    ]);
    const lamp = draw("l: lamp");
    // A design that doesn't compile yields a refusal in place of the list of steps.
    expect(runLogicSteps(context, lamp, compile(lamp), offer, { steps })).toMatchObject({
      code: "invalid_design",
    });
  });

  // Each step reads as a part and the input ports to blame; a switch has none, hence the trailing
  // space. In the first row s is on, so the gate's port b and the switch t are the cause. The
  // third row stops at clk, because the data is already 1 and only an edge is lacking. A lit lamp
  // gives no steps.
  test.each([
    ["s: toggle\nt: toggle\ng: both s t\nl: lamp g", ["l a", "g b", "t "], { s: { initial: 1 } }],
    ["s: toggle\nn: invert s\nl: lamp n", ["l a", "n a", "s "], { s: { initial: 1 } }],
    ["c: beat\ns: toggle\nm: store s c\nl: lamp m.q", ["l a", "m clk"], { s: { initial: 1 } }],
    ["c: beat\ns: toggle\nm: store s c\nl: lamp m.q", ["l a", "m d", "s "], {}],
    ["s: toggle\nl: lamp s", [], { s: { initial: 1 } }],
  ] as const)("a dark lamp is traced back to its cause: %j", (text, expected, settings) => {
    const { previewDoc, preview: signals } = preview(draw(text, settings));
    const steps = traceLogicFault(previewDoc!, signals, "l");
    expect(steps.map(({ part, ports }) => `${part} ${ports}`)).toEqual(expected);
  });
});
