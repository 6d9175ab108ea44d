/*
 * Tests the checks of lesson tasks: builders for circuits, mechanisms and logic, and the design
 * editor. Each group first makes a change that turns a pack into a lesson with one task, and hands
 * it to `cases` with a table. A row holds a name, a further change that breaks something, and the
 * problems expected, written as code, place and message. The last test leaves lessons aside and
 * calls the option checks of each design kind directly.
 */
import { describe, expect, test } from "vitest";
import { type DesignDocument, type DesignKind, designKindRules } from "../../designs/kinds.ts";
import { type Change, cases, lessonOn } from "../../testing/lessonProblems.ts";
import { samplePack } from "../../testing/loadedPack.ts";
import { EditorOptionsReview } from "./editorOptions.ts";
import { PackReview } from "./review.ts";

/**
 * Spread into each challenge. Both members name the same text key, since the wording doesn't
 * matter here.
 */
const texts = { titleKey: "title", textKey: "title" };

describe("circuit builder", () => {
  const base = "lesson#/builder";
  // Splits "v.p" into part "v" and port "p", so that the wires below stay readable.
  const port = (text: string) => {
    const [part, port] = text.split(".");
    return { part, port };
  };
  const wire = (id: string, a: string, b: string) => ({ id, a: port(a), b: port(b) });
  // The design that a learner would build: one source across one resistor. It serves as the
  // example, and a copy of it as the start in one case.
  const design = {
    version: 1,
    parts: [
      { id: "v", type: "voltage-source", x: 3, y: 2, rot: 0, value: 9 },
      { id: "r", type: "resistor", x: 3, y: 4, rot: 0, value: 100 },
    ],
    wires: [wire("w1", "v.p", "r.a"), wire("w2", "v.n", "r.b")],
  };
  // The lesson's own circuit document, apart from the builder's design. Its two nodes and two
  // components just fill the limits that `lesson` declares.
  const circuit = {
    schemaVersion: "0.1",
    ground: "n",
    nodes: [{ id: "p" }, { id: "n" }],
    components: [
      { id: "v", type: "voltage-source", ports: { p: "p", n: "n" }, voltage: 9 },
      { id: "r", type: "resistor", ports: { a: "p", b: "n" }, resistance: 10 },
    ],
  };
  const lesson: Change = p => {
    const features = ["voltage-source", "resistor", "switch"];
    // `lessonOn` returns a change, which is applied to the pack at once; the lines after it add
    // the limits and the builder.
    lessonOn("circuit", circuit, { id: "vornalis.electrical-dc", features }, "static")(p);
    Object.assign(p.manifest.resources, { maxNodes: 2, maxComponents: 2 });
    // The clone gives each run its own builder. The cases edit palettes and designs in place, and
    // without it those edits would reach the shared `design` and the cases that follow.
    p.documents.lesson.builder = structuredClone({
      board: { width: 12, height: 8 },
      palette: [
        { type: "voltage-source", max: 2, value: { default: 9 } },
        { type: "resistor", max: 2, value: { default: 100 } },
        { type: "switch", max: 1 },
      ],
      challenges: [{ id: "c", ...texts, check: { metric: "battery_count" } }],
      examples: [{ id: "e", titleKey: "title", design }],
    });
  };
  cases(lesson, [
    [
      "a palette that contradicts itself and the engine",
      p => {
        const { palette } = p.documents.lesson.builder;
        // Drops the switch from the engine's features while the palette still offers it, which
        // gives the problem at palette/2.
        p.manifest.compat.requiredEngines[0].features = ["voltage-source", "resistor"];
        // The default of 9 lies below the new minimum of 10.
        palette[0].value = { default: 9, min: 10 };
        // One value breaks two rules: 0 is below the smallest resistance, and it isn't among the
        // options, which hold only 100.
        palette[1].value = { default: 0, options: [{ labelKey: "title", value: 100 }] };
        // Without the example, the palette alone is left to give problems.
        delete p.documents.lesson.builder.examples;
      },
      `BUILDER_PALETTE ${base}/palette/0: the default value is outside [min, max]`,
      `BUILDER_PALETTE ${base}/palette/1: resistor values must stay within [0.000001, 1000000000000]`,
      `BUILDER_PALETTE ${base}/palette/1: the default value must be one of the options`,
      `BUILDER_FEATURE ${base}/palette/2: palette offers switch but the engine requirement does not list that feature`,
    ],
    [
      "a check that names what a builder doesn't have",
      p => {
        // Three mistakes at different depths: a measure where only metrics, parameters and numbers
        // may stand, an `add` with one argument, and an unknown metric inside that `add`. Plain
        // objects inherit a member called "constructor", so a careless lookup by name would take
        // it for a known metric.
        p.documents.lesson.builder.challenges[0].check = {
          op: "and",
          args: [{ measure: "time" }, { op: "add", args: [{ metric: "constructor" }] }],
        };
      },
      `LESSON_REF ${base}/challenges/0/check/args/0: challenge checks may use metrics, parameters and numbers only`,
      `LESSON_ARITY ${base}/challenges/0/check/args/1: op 'add' takes 2 argument(s)`,
      `LESSON_REF ${base}/challenges/0/check/args/1/args/0: unknown builder metric 'constructor'`,
    ],
    [
      "an example that shorts its battery, and a start that is none",
      p => {
        const { examples } = p.documents.lesson.builder;
        // A second clone, so that moving the start's resistor leaves the example's resistor where
        // it is.
        p.documents.lesson.builder.initial = structuredClone(design);
        p.documents.lesson.builder.initial.parts[1].rot = 90;
        // The board is 12 wide, so 99 puts the resistor outside.
        p.documents.lesson.builder.initial.parts[1].x = 99;
        // Joins the two ends of the source directly, past the resistor.
        examples[0].design.wires.push(wire("w3", "v.p", "v.n"));
      },
      expect.stringMatching(/examples\/0: example does not work: short_circuit \(.*v.*\)$/),
      `BUILDER_DESIGN ${base}/initial: part outside the board`,
    ],
  ]);
});

describe("mechanism builder", () => {
  const base = "lesson#/mechanismBuilder";
  const end = (text: string) => {
    const [part, point] = text.split(".");
    return { part, point };
  };
  // `a` and `b` are written as "part.point", such as "s.pin", and are split by `end`.
  const joint = (id: string, a: string, b: string) => ({
    id,
    type: "revolute",
    a: end(a),
    b: end(b),
  });
  const support = (id: string, x: number) => ({ id, type: "support", x, y: 0, angleDeg: 0 });
  const link = (id: string, x: number, y: number, angleDeg: number, length: number) => ({
    id,
    type: "link",
    x,
    y,
    angleDeg,
    length,
  });
  // The start of the task: one link on one support, driven at 90 degrees per second, so a full
  // turn takes 4 seconds. It has a single moving link.
  const crank = {
    version: 1,
    plane: "front",
    parts: [support("s", 0), link("c", 0, 0, 30, 0.1)],
    joints: [joint("j", "s.pin", "c.a")],
    driver: { joint: "j", startDeg: 0, speedDegPerSecond: 90 },
  };
  // Adds to the crank without changing it, so as a solution it differs from the start by new parts
  // and joints only. The lengths are 0.1 for the crank, 0.4 and 0.3 for the other links, and 0.4
  // between the supports. Shortest plus longest is 0.5, less than the other two together, 0.7, so
  // the crank can turn all the way round. Three links move: c, r and k.
  const fourBar = {
    ...crank,
    parts: [
      ...crank.parts,
      support("t", 0.4),
      link("r", 0.1, 0, 45, 0.4),
      link("k", 0.4, 0, 90, 0.3),
    ],
    joints: [
      ...crank.joints,
      joint("p", "c.b", "r.a"),
      joint("q", "r.b", "k.b"),
      joint("o", "k.a", "t.pin"),
    ],
  };
  // Both links of the document below have just this one point, at their origin, where the pivot
  // joins them.
  const point = { points: { o: [0, 0, 0] } };
  // The lesson's own mechanism document, a single driven pivot. The builder's designs don't use
  // it.
  const mechanism = {
    schemaVersion: "0.1",
    ground: "frame",
    frame: { position: [0, 0, 0] },
    links: [
      { id: "frame", ...point },
      { id: "crank", ...point },
    ],
    joints: [
      {
        id: "pivot",
        type: "revolute",
        a: { link: "frame", point: "o" },
        b: { link: "crank", point: "o" },
        axis: [0, 0, 1],
      },
    ],
    drivers: [
      { id: "drive", type: "rotation", joint: "pivot", startDeg: 0, speedDegPerSecond: 90 },
    ],
  };
  const lesson: Change = p => {
    const features = ["kinematics", "planar", "revolute", "rotation-driver"];
    lessonOn("mechanism", mechanism, { id: "vornalis.kinematics", features }, "kinematic")(p);
    // Six joints are declared, the same number as the builder's `maxJoints`, so raising the latter
    // by one is enough to break the limit.
    Object.assign(p.manifest.resources, { maxLinks: 9, maxMechanismJoints: 6 });
    // `structuredClone` keeps references that are shared within the value. The example and the
    // solution are therefore one object after cloning, and they share their first parts with the
    // start. A case that edits a part of one in place changes the others too; replace the whole
    // design to keep them apart.
    p.documents.lesson.mechanismBuilder = structuredClone({
      planes: [{ id: "front", frame: { position: [0, 0, 0] } }],
      area: { min: [-1, -1], max: [1, 1] },
      palette: [
        { type: "support", max: 4 },
        { type: "link", max: 4, length: { default: 0.2, min: 0.1, max: 0.5 } },
      ],
      joints: ["revolute"],
      maxJoints: 6,
      initial: crank,
      examples: [{ id: "e", titleKey: "title", design: fourBar }],
      challenges: [
        {
          id: "swing",
          ...texts,
          check: {
            op: "and",
            args: [{ metric: "full_turn" }, { op: "gt", args: [{ metric: "moving_links" }, 2] }],
          },
          solution: fourBar,
        },
      ],
    });
  };
  cases(lesson, [
    [
      "more than the engine and the manifest allow",
      p => {
        const { palette, joints } = p.documents.lesson.mechanismBuilder;
        // A slider breaks two rules: the engine requirement lacks its feature, and the builder
        // offers no prismatic joint to use it with.
        palette.push({ type: "slider", max: 8 });
        // The working area ends at 1 in both directions, so a y of 2 lies outside.
        palette[0].spots = [[0, 2]];
        // Just above the longest length allowed, 0.5.
        palette[1].length.defaults = [0.6];
        joints.push("fixed");
      },
      `BUILDER_PALETTE ${base}/palette/0/spots/0: a placement spot lies outside the working area`,
      `BUILDER_PALETTE ${base}/palette/1: every default length must lie within [min, max]`,
      `BUILDER_FEATURE ${base}/palette/2: palette entry slider needs the engine feature(s) prismatic in the engine requirement`,
      `BUILDER_FEATURE ${base}/joints/1: joint type fixed needs the engine feature(s) fixed in the engine requirement`,
      `BUILDER_PALETTE ${base}/palette: the palette offers a slider but no prismatic joint`,
    ],
    [
      "places and speeds that can't be",
      p => {
        // Both values are one step too far: 721 against a top speed of 720, and 7 joints against
        // the 6 declared.
        Object.assign(p.documents.lesson.mechanismBuilder, {
          driver: { speed: { min: 0, default: 90, max: 721 } },
          maxJoints: 7,
        });
        // Repeats the id of the first plane, and has a quaternion of length 0.999. That is at the
        // very edge: in floating point 1 - 0.999 comes out slightly above 0.001, so `isUnit` with
        // its default tolerance would refuse it.
        p.documents.lesson.mechanismBuilder.planes.push({
          id: "front",
          frame: { position: [0, 0, 0], rotation: { quaternion: [0, 0, 0, 0.999] } },
        });
      },
      `ID_DUPLICATE ${base}/planes/1: duplicate plane id 'front'`,
      `BUILDER_PLANE ${base}/planes/1: the plane rotation must be a unit quaternion`,
      `BUILDER_DRIVER ${base}/driver: motor speeds need min <= default <= max within ±720 deg/s`,
      "RESOURCE_UNDERDECLARED manifest.json#/resources: the builder allows 7 joints but manifest.resources declares 6",
    ],
    [
      "a solution that doesn't solve its challenge, and needs forbidden edits",
      p => {
        const task = p.documents.lesson.mechanismBuilder;
        // With connecting as the only edit allowed, the solution can't add the parts that the
        // start lacks.
        task.operations = ["connect"];
        // The solution has exactly three moving links, and 3 > 3 is false. Both problems are
        // expected, so a forbidden edit must not keep the solution from being run.
        task.challenges[0].check = { op: "gt", args: [{ metric: "moving_links" }, 3] };
      },
      `BUILDER_SOLUTION ${base}/challenges/0/solution: the solution needs an edit the builder does not allow: parts cannot be added in this task`,
      `BUILDER_SOLUTION ${base}/challenges/0/solution: the solution does not solve the challenge (engine: moving_links = 3)`,
    ],
    [
      "a challenge that the start meets",
      p => {
        // The lone crank of the start has nothing to block it and already makes a full turn. The
        // lesson's usual check also asks for more than two moving links, which the start, with
        // one, doesn't meet.
        p.documents.lesson.mechanismBuilder.challenges[0].check = { metric: "full_turn" };
      },
      `BUILDER_ALREADY_SOLVED ${base}/challenges/0: the start already solves the challenge: the task has nothing to do`,
    ],
  ]);
});

describe("logic builder", () => {
  const base = "lesson#/logicBuilder";
  // A logic wire has a direction, `from` an output port `to` an input port, unlike the circuit
  // wires above with their ends `a` and `b`.
  const wire = (id: string, from: string, to: string) => {
    const end = (text: string) => {
      const [part, port] = text.split(".");
      return { part, port };
    };
    return { id, from: end(from), to: end(to) };
  };
  // `item` is the id of a palette entry, such as "toggle", and not a part type, such as "switch".
  // All parts lie in one row at y 4.
  const part = (id: string, item: string, x: number) => ({ id, item, x, y: 4, rot: 0 });
  // A switch, a NOT gate and a lamp in line. The lamp is 1 while the switch is 0 and the reverse,
  // which is what the two steps of the trial expect.
  const inverter = {
    version: 1,
    parts: [part("s", "toggle", 3), part("n", "invert", 8), part("l", "bulb", 13)],
    wires: [wire("w1", "s.y", "n.a"), wire("w2", "n.y", "l.a")],
  };
  // The lesson's own logic document: an input wired straight to an output, with no inversion.
  const logic = {
    schemaVersion: "0.1",
    components: [
      { id: "s", type: "input" },
      { id: "l", type: "output" },
    ],
    wires: [{ id: "w", from: { component: "s", port: "y" }, to: { component: "l", port: "a" } }],
  };
  const lesson: Change = p => {
    // Covers the part types of the palette, among them the clock, which the solution doesn't use.
    const features = ["input", "output", "not", "clock", "live-inputs"];
    lessonOn("logic", logic, { id: "vornalis.digital-logic", features }, "discrete")(p);
    Object.assign(p.manifest.resources, { maxLogicComponents: 8, maxLogicWires: 10 });
    p.documents.lesson.logicBuilder = structuredClone({
      board: { width: 20, height: 10 },
      palette: [
        { id: "toggle", type: "switch", max: 2 },
        { id: "invert", type: "not", max: 2 },
        { id: "bulb", type: "lamp", max: 2 },
        { id: "beat", type: "clock", max: 1, period: { default: 0.02 } },
      ],
      maxWires: 10,
      challenges: [
        {
          id: "c",
          ...texts,
          trials: [
            {
              steps: [
                { set: { toggle: 0 }, wait: 0.1, expect: { bulb: 1 } },
                { set: { toggle: 1 }, wait: 0.1, expect: { bulb: 0 } },
              ],
            },
          ],
          solution: inverter,
        },
      ],
    });
  };
  cases(lesson, [
    [
      "settings on parts that don't have them, and periods that the time steps don't fill",
      p => {
        const { palette } = p.documents.lesson.logicBuilder;
        // The first three edits put a setting on an entry of the wrong type: inputs on a switch, a
        // start value on a NOT gate and a period on a lamp.
        palette[0].inputs = { default: 2 };
        palette[1].initial = 1;
        palette[2].period = { default: 0.02 };
        // The default of 0.04 is missing from the options, and the one option is wrong itself:
        // 0.05 s is 5 steps of 0.01 s, an odd number.
        palette[3].period = { default: 0.04, options: [0.05] };
      },
      `BUILDER_PALETTE ${base}/palette/0/inputs: only AND, OR and XOR gates have a number of inputs`,
      `BUILDER_PALETTE ${base}/palette/1/initial: only switches and sensors have a start value`,
      `BUILDER_PALETTE ${base}/palette/2: only clocks have a period`,
      `BUILDER_PALETTE ${base}/palette/3/period: the default period must be one of the options`,
      `LOGIC_CLOCK ${base}/palette/3/period: clock period 0.05 s is not an even number of time steps of 0.01 s`,
    ],
    [
      "a trial that names the wrong parts and waits between time steps",
      p => {
        const [challenge] = p.documents.lesson.logicBuilder.challenges;
        // A lamp can't be set, 0.015 s is one and a half time steps, and "constructor" must not
        // pass for a palette entry just because plain objects inherit that name.
        challenge.trials[0].steps = [{ set: { bulb: 1 }, wait: 0.015, rises: { constructor: 1 } }];
        // Leaves no solution to be played against the broken trial.
        delete challenge.solution;
        // A challenge with neither trials nor a check could never be judged.
        p.documents.lesson.logicBuilder.challenges.push({ id: "d", ...texts });
      },
      `BUILDER_CHALLENGE ${base}/challenges/0/trials/0/steps/0/set: 'bulb' is not a switch, button or sensor of the palette`,
      `BUILDER_CHALLENGE ${base}/challenges/0/trials/0/steps/0/rises: 'constructor' is not a lamp or siren of the palette`,
      `BUILDER_CHALLENGE ${base}/challenges/0/trials/0/steps/0/wait: wait 0.015 s is not a whole number of time steps of 0.01 s`,
      `BUILDER_CHALLENGE ${base}/challenges/1: a challenge needs trials, a check, or both`,
    ],
    [
      "trials that wait for hours",
      p => {
        const [trial] = p.documents.lesson.logicBuilder.challenges[0].trials;
        // `fill` puts the same object in all 32 places, which is fine as long as no case edits a
        // single step.
        trial.steps = new Array(32).fill({ set: {}, wait: 30 });
        // The waits add up to 32 times 30 s, or 960 s, which makes 960000 steps of 0.001 s. With
        // the usual step of 0.01 s they would take 96000 and stay below the limit.
        p.documents.experiment.determinism.fixedTimestep = 0.001;
      },
      `LIMIT_EXCEEDED ${base}/challenges/0/trials: the trials take 960000 time steps, more than 360000: they need shorter waits`,
    ],
    [
      "a solution that fails, and one that is no circuit",
      p => {
        const { challenges } = p.documents.lesson.logicBuilder;
        const [first] = challenges;
        // In the second step the switch is 1, so the inverter gives 0 and the new expectation
        // fails. The message counts trials and steps from 1.
        first.trials[0].steps[1].expect.bulb = 1;
        // The copy is shallow and shares its trials with the first challenge, failing step
        // included. Its solution lacks the wire into the gate, though, and only that is expected
        // to be reported, not a failed trial.
        challenges.push({
          ...first,
          id: "d",
          solution: { ...inverter, wires: [inverter.wires[1]] },
        });
      },
      `BUILDER_SOLUTION ${base}/challenges/0/solution: the solution does not solve the challenge: trial 1, step 2: bulb is 0, expected 1`,
      `BUILDER_DESIGN ${base}/challenges/1/solution: does not work: unconnected_input (n, a)`,
    ],
  ]);
});

describe("design editor", () => {
  const base = "lesson#/designEditor";
  // The id joins the two nodes, so the bar from "a" to "b" is "ab".
  const bar = (a: string, b: string, area = 100) => ({
    id: a + b,
    a,
    b,
    material: "steel",
    area,
  });
  // A triangle with its load of 1000 at the top node c. The two sloping bars stand at 45 degrees
  // and carry 707 each; the bottom bar carries 500. With an area of 100 the largest stress is
  // 7.07.
  const truss = {
    schemaVersion: "0.1",
    kind: "structure",
    materials: [{ id: "steel", E: 210, density: 7850, yield: 235 }],
    nodes: [
      { id: "a", x: 0, y: 0 },
      { id: "b", x: 2, y: 0 },
      { id: "c", x: 1, y: 1 },
    ],
    members: [bar("a", "b"), bar("b", "c"), bar("c", "a")],
    supports: [
      { node: "a", type: "pin" },
      { node: "b", type: "roller" },
    ],
    loads: [{ node: "c", fx: 0, fy: -1000 }],
  };
  // Doubling the sloping bars brings them to about 3.54. The bottom bar then has the largest
  // stress, 5, which meets the goal of less than 6.
  const stronger = [bar("a", "b"), bar("b", "c", 200), bar("c", "a", 200)];
  const lesson: Change = p => {
    lessonOn("design", truss, { id: "vornalis.structures" }, "static")(p);
    p.documents.lesson.designEditor = structuredClone({
      kind: "structure",
      structure: { operations: ["area"], areas: [100, 200] },
      challenges: [
        {
          id: "c",
          ...texts,
          goals: [{ key: "max_stress", op: "lt", value: 6 }],
          solution: { members: stronger },
        },
      ],
    });
  };
  const solution = `${base}/challenges/0/solution`;
  cases(lesson, [
    [
      "a run that nothing ends, which is reported but not played",
      p => {
        // Replaces the time condition, so nothing is sure to end a run. The signal is unknown as
        // well, since this lesson is about a design and not about logic.
        p.documents.experiment.stop = [{ type: "signal", signal: "x", value: 1 }];
      },
      "STOP_NO_TIME_CAP experiment#/stop: a 'time' stop condition is required so every run terminates",
      "REF_UNKNOWN experiment#/stop/0/signal: logic signal 'x' does not exist",
    ],
    [
      "a run of millions of time steps, which isn't played either",
      p => {
        // 3600 s in steps of 0.0001 s makes 36000000 steps, a hundred times the limit.
        p.documents.experiment.determinism.fixedTimestep = 0.0001;
        p.documents.experiment.stop[0].seconds = 3600;
      },
      "LIMIT_EXCEEDED experiment#/determinism/fixedTimestep: a run of the editor's design takes 36000000 time steps, more than 360000: it needs a longer step or a shorter run",
    ],
    [
      "another kind's editor",
      p => {
        p.documents.lesson.designEditor.kind = "pcb";
      },
      `EDITOR_KIND ${base}/kind: the editor is for 'pcb' but the design is a 'structure'`,
    ],
    [
      "options that the editor can't use",
      p => {
        const task = p.documents.lesson.designEditor;
        // The options are in order for a pcb, but the editor is for a structure.
        task.pcb = { operations: ["move"], traceWidths: [1] };
        // Each new operation needs something to offer. The `areas` already there are those of the
        // bars and don't replace the building `area` that new nodes need.
        task.structure.operations.push("add_node", "load");
        // Node a exists; "constructor" is again a name that a careless lookup would find.
        task.structure.fixedNodes = ["a", "constructor"];
      },
      `EDITOR_OPTIONS ${base}/pcb: options for 'pcb' do not belong to a 'structure' editor`,
      `REF_UNKNOWN ${base}/structure/fixedNodes/1: node 'constructor' does not exist`,
      `EDITOR_OPTIONS ${base}/structure: hanging loads needs the loads offered ('loads')`,
      `EDITOR_OPTIONS ${base}/structure: adding nodes needs the building area ('area')`,
    ],
    [
      "a start that replaces too much and is no truss",
      p => {
        // Two separate mistakes: `links` is no part of a structure's design, and an empty member
        // makes the design invalid.
        p.documents.lesson.designEditor.start = { links: [], members: [{}] };
      },
      `EDITOR_START ${base}/start/links: the start may replace nodes, members, supports, loads, not 'links'`,
      expect.stringMatching(
        /start: the editor's start is not a valid structure design: .*\[start#/,
      ),
    ],
    [
      "a solution that misses its goal, by an edit that isn't allowed",
      p => {
        const [challenge] = p.documents.lesson.designEditor.challenges;
        // An unknown key is reported twice: once for the goal itself, and once as a goal that the
        // solution misses, because the engine gives no value for it.
        challenge.goals.push({ key: "colour", op: "eq", value: 1 });
        // An area of 150 isn't among those offered, 100 and 200, so the edit is forbidden. The bar
        // from c to a keeps its 100, so the largest stress stays at 7.07.
        challenge.solution.members = [bar("a", "b"), bar("b", "c", 150), bar("c", "a")];
      },
      `EDITOR_GOAL ${base}/challenges/0/goals/1/key: a structure design reports no value 'colour'`,
      expect.stringMatching(
        `^EDITOR_SOLUTION ${solution}: the solution needs an edit the editor does not allow: `,
      ),
      expect.stringMatching(
        `^EDITOR_SOLUTION ${solution}: the solution does not meet: max_stress lt 6 \\(engine: 7\\.07\\d*\\); colour eq 1 \\(engine: no value\\)$`,
      ),
    ],
    [
      "a solution that can't stand",
      p => {
        // Only areas may be edited, so removing the supports is forbidden. The engine still gets
        // the design and refuses it, as nothing holds the truss.
        p.documents.lesson.designEditor.challenges[0].solution = { supports: [] };
      },
      expect.stringMatching("the solution needs an edit the editor does not allow"),
      expect.stringMatching(
        `^EDITOR_SOLUTION ${solution}: the engine refuses the solution: ENGINE_`,
      ),
    ],
    [
      "a goal that the start meets",
      p => {
        // The start's 7.07 is already below 8.
        p.documents.lesson.designEditor.challenges[0].goals[0].value = 8;
      },
      `EDITOR_ALREADY_SOLVED ${base}/challenges/0: the starting design already meets every goal: the task has nothing to do`,
    ],
  ]);

  const pipe = { id: "p", a: "top", b: "end", length: 10, diameter: 10 };
  // One pipe leads from a tank to an outlet. Start and solution differ only in its diameter, 10
  // against 20.
  const network = {
    schemaVersion: "0.1",
    kind: "fluid",
    fluid: { density: 1000, viscosity: 100 },
    nodes: [
      { id: "top", x: 0, y: 0, z: 0 },
      { id: "end", x: 10, y: 0, z: 0 },
    ],
    pipes: [pipe],
    tanks: [{ id: "tank", node: "top", level: 10 }],
    outlets: [{ id: "tap", node: "end" }],
  };
  cases(
    p => {
      lessonOn("design", network, { id: "vornalis.fluid-networks" }, "static")(p);
      // Needs no clone: the literal is built anew on each call, and the solution holds a copy of
      // `pipe`, so changing its diameter leaves the network alone.
      p.documents.lesson.designEditor = {
        kind: "fluid",
        fluid: { operations: ["diameter"], diameters: [10, 20, 100] },
        challenges: [
          {
            id: "c",
            ...texts,
            goals: [{ key: "flow:p", op: "gt", value: 100 }],
            solution: { pipes: [{ ...pipe, diameter: 20 }] },
          },
        ],
      };
    },
    [
      [
        "a solution for which the engine's model doesn't hold",
        p => {
          // 100 is among the diameters offered, so the edit is allowed and only the model objects.
          // In laminar flow under a fixed pressure the Reynolds number grows with the cube of the
          // diameter, so 100 instead of 20 gives 125 times as much.
          p.documents.lesson.designEditor.challenges[0].solution.pipes[0].diameter = 100;
        },
        expect.stringMatching(
          `^EDITOR_SOLUTION ${solution}: the solution leaves the engine's model: pipe 'p' has the Reynolds number`,
        ),
      ],
    ],
  );

  // Each row gives a kind, a start, the options and then the problems in order. A problem that
  // begins with a space concerns the options as a whole and not one member. The options mix good
  // entries with bad ones: `go` is a real state while `stop` isn't, an empty list of pressures
  // counts as none offered, and an area that reaches 51 leaves a bench of height 50.
  test.each<[DesignKind, start: object, options: object, ...problems: string[]]>([
    [
      "pcb",
      { components: [], rules: { layers: ["top"] } },
      { operations: ["via"], layers: ["bottom"], locked: ["r"] },
      "/locked/0 component 'r' does not exist",
      "/layers/0 the board has no bottom layer",
      " placing vias needs the via size ('via')",
    ],
    [
      "robot",
      { program: { states: [{ id: "go" }], transitions: [], outputs: [] } },
      {
        operations: ["battery", "sensors"],
        sensors: [{ id: "eye" }, { id: "eye" }],
        program: { operations: ["rename"], fixedStates: ["go", "stop"] },
      },
      " changing the battery needs the choices offered ('batteries')",
      "/sensors offered sensors need different ids",
      "/program/fixedStates/1 state 'stop' does not exist",
    ],
    [
      "thermal",
      { materials: [{ id: "wood" }], links: [] },
      { operations: ["layers", "link", "sensor"], materials: ["wood"], areas: [1] },
      " the operation 'layers' needs the materials and thicknesses offered",
      " new links need a surface coefficient or a layer offered",
      " moving sensors needs a sensor in the design",
    ],
    [
      "optics",
      { bench: { width: 100, height: 50 }, sources: [{ id: "lamp" }] },
      { operations: ["add_lens"], lensLengths: [5], fixed: ["lamp", "wall"], area: [0, 0, 9, 51] },
      "/fixed/1 'wall' does not exist",
      " the operation 'add_lens' needs the lens lengths and focal lengths offered",
      "/area the working area must be a rectangle on the bench",
    ],
    [
      "fluid",
      { nodes: [], pipes: [] },
      { operations: ["pump", "valve", "delete"], pressures: [] },
      " the operation 'pump' needs the pump pressures offered",
    ],
    [
      "control",
      {},
      { operations: ["limits", "kp", "disturbance"], ranges: { umax: [5, 1, 0.5] } },
      " the operation 'kp' needs a range for kp ('ranges')",
      " switching disturbances needs a disturbance offered or in the design",
      "/ranges/umax the range of 'umax' needs lowest <= highest and a step above 0",
    ],
  ])("options for a %s design must offer what they allow", (kind, start, options, ...problems) => {
    // A new review for each row, so the problems of one kind don't run into those of the next.
    const review = new PackReview(samplePack({}));
    const { editing } = designKindRules(kind);
    // The cast is needed because the starts are only fragments of designs. A rule that comes to
    // read another member needs it added to the rows.
    editing.checkOptions(options, start as DesignDocument, new EditorOptionsReview(review, ""));
    // Compares the whole list, so an extra problem or another order of the checks fails the test.
    // The codes are not compared.
    expect(review.problems.map(({ where, message }) => `${where} ${message}`)).toEqual(problems);
  });
});
