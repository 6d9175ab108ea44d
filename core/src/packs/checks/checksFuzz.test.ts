/*
 * Edits lesson packs in one or two places and lists the problems that should come out, each as a
 * code, a place and a message. An entry given to `cases` holds a title, a change to the pack `p`
 * and the expected problems; an entry without any expects none. The first two suites start from
 * `newest`, the others from a `lesson` change that puts a small working document of their own kind
 * into the pack. Edits therefore build on that base, and indices in the expected places count what
 * it already holds.
 */
import { describe, expect } from "vitest";
import { type Change, cases, lessonOn, newest, parameter } from "../../testing/fuzzTmp.ts";

describe("scene and experiment", () => {
  cases(newest, [
    [
      "an older pack without a physical part",
      p => {
        // Both edits are needed: the message ties a scene without `environment` to formatVersion
        // 0.3, so the version has to be older than that.
        p.manifest.formatVersion = "0.2";
        delete p.documents.scene.environment;
      },
      "EXTENSION_REQUIRES_0_3 scene#: a scene without 'environment' needs formatVersion 0.3",
    ],
    [
      "a parameter without a range",
      p => {
        // Equal bounds are the edge of the rule: 5 is not lower than 5, so a range with a single
        // value is refused.
        Object.assign(p.documents.experiment.parameters[0], { min: 5, max: 5 });
      },
      "PARAM_RANGE experiment#/parameters/0: min must be lower than max",
    ],
    [
      "a parameter that reaches too low",
      p => {
        // `mass` runs from 1 to 5, so -1 * 1 + 2 = 1 and -1 * 5 + 2 = -3. The negative scale swaps
        // the ends, and the reach is [-3, 1].
        p.documents.scene.bodies[0].mass = { $param: "mass", scale: -1, offset: 2 };
      },
      "RANGE_VIOLATION scene#/bodies/0/mass: mass must stay within [0.000001, inf] but can reach [-3, 1]",
    ],
    [
      "a parameter of another unit, and one that isn't there",
      p => {
        // The two bad coordinates fail for different reasons. An undeclared `x` has no unit to
        // compare, so it gets no unit message as well.
        p.documents.scene.bodies[0].transform.position = [{ $param: "mass" }, { $param: "x" }, 0];
      },
      "PARAM_UNDECLARED scene#/bodies/0/transform/position/1: parameter 'x' is not declared",
      "UNIT_MISMATCH scene#/bodies/0/transform/position/0: parameter 'mass' has unit 'kg' but this field needs 'm'",
    ],
    [
      "bodies that carry each other, and one that carries itself",
      p => {
        const { scene } = p.documents;
        // Each copy gives its collider the body's own id, so that no duplicate ids add messages to
        // the expected ones.
        const body = (id: string, parent: string) => ({
          ...scene.bodies[0],
          id,
          colliders: [{ ...scene.bodies[0].colliders[0], id }],
          transform: { parent },
        });
        // The new bodies take indices 1 to 3. `c` names itself and is reported at its own index,
        // while `a` and `b` only loop through each other and are reported once each for the whole
        // list.
        scene.bodies.push(body("a", "b"), body("b", "a"), body("c", "c"));
        // One body was there and three are added. Limits of 4 keep resource messages out of this
        // case.
        Object.assign(p.manifest.resources, { maxBodies: 4, maxColliders: 4 });
      },
      "PARENT_CYCLE scene#/bodies/3: body is its own parent",
      "PARENT_CYCLE scene#/bodies: parent chain of 'a' loops",
      "PARENT_CYCLE scene#/bodies: parent chain of 'b' loops",
    ],
    [
      "a run that might not end",
      p => {
        // Replacing the whole list also removes any time limit, so one edit breaks two rules: the
        // run has no sure end, and `ball` is not a body of the scene.
        p.documents.experiment.stop = [{ type: "distance_traveled", body: "ball", distance: 1 }];
      },
      "STOP_NO_TIME_CAP experiment#/stop: a 'time' stop condition is required so every run terminates",
      "REF_UNKNOWN experiment#/stop/0/body: body 'ball' does not exist",
    ],
    [
      "a view that the manifest doesn't announce",
      p => {
        const view = { id: "flat", type: "2d", plane: "xy", center: [0, 0], extent: 1 };
        p.documents.scene.views.push(view);
      },
      "VIEW_UNDECLARED scene#/views: scene has a 2d view not listed in compat.views",
    ],
    [
      "quantities whose documents are missing",
      p => {
        const [measurement] = p.documents.experiment.measurements;
        // The copies become measurements 1 to 5. `h` earns two messages, for the missing signal
        // and for the unit. `k` keeps the copied quantity `final_speed`, where a `key` has no
        // place.
        p.documents.experiment.measurements.push(
          { ...measurement, id: "u", quantity: "node_voltage", unit: "V" },
          { ...measurement, id: "h", quantity: "logic_high_time", unit: "1" },
          { ...measurement, id: "j", quantity: "joint_travel", unit: "m", joint: "slide" },
          { ...measurement, id: "d", quantity: "design_value", unit: "kg", key: "mass" },
          { ...measurement, id: "k", key: "mass" },
        );
      },
      "MEASUREMENT_TARGET experiment#/measurements/1: quantity node_voltage needs a 'node'",
      "MEASUREMENT_TARGET experiment#/measurements/2: quantity logic_high_time needs a 'signal'",
      "UNIT_MISMATCH experiment#/measurements/2/unit: logic_high_time is measured in 's', not '1'",
      "REF_UNKNOWN experiment#/measurements/3/joint: mechanism joint 'slide' does not exist",
      "REF_UNKNOWN experiment#/measurements/4/key: design_value needs a design document (entry.design)",
      "MEASUREMENT_TARGET experiment#/measurements/5/key: 'key' belongs to design_value, not final_speed",
    ],
    [
      "an expected case out of range",
      p => {
        // Every plain object inherits a `constructor` property, so a careless lookup by name would
        // take it for a declared parameter. Other cases use the same name for controls, link
        // points and design nodes.
        p.documents.experiment.expected[0].parameters = { mass: 6, constructor: 1 };
      },
      "PARAM_RANGE experiment#/expected/0/parameters/mass: value 6 of 'mass' is outside [1, 5]",
      "PARAM_UNDECLARED experiment#/expected/0/parameters/constructor: case sets undeclared parameter 'constructor'",
    ],
    [
      "a text that no language has",
      p => {
        p.documents.scene.bodies[0].nameKey = "box.name";
      },
      "LOCALE_KEY_MISSING scene#/bodies/0/nameKey: key 'box.name' is missing from the default locale",
    ],
    [
      "more than the manifest declares, or the device can show",
      p => {
        const { scene } = p.documents;
        const ball = { kind: "primitive", shape: { type: "sphere", radius: 1 } };
        // 105 is just enough: 100812 is 105 * 960 + 12, and one sphere fewer would give 99852,
        // below the ceiling of 100000.
        const balls = Array.from({ length: 105 }, (_, i) => ({
          ...scene.visuals[0],
          id: `ball_${i}`,
          geometry: ball,
        }));
        scene.visuals.push(...balls);
        // The scene still has its one body, so a limit of 0 is the smallest way to declare too
        // little.
        p.manifest.resources.maxBodies = 0;
      },
      "RESOURCE_UNDERDECLARED manifest.json#/resources: bodies: scene uses 1 but manifest.resources declares 0",
      "LIMIT_EXCEEDED scene: triangles: 100812 exceeds the Android 2 GB profile ceiling of 100000",
      "RESOURCE_UNDERDECLARED manifest.json#/resources/estimatedPeakMemoryMB: computed peak memory 9.62 MB exceeds declared 1",
    ],
  ]);
});

describe("lesson", () => {
  // Builds a change that replaces the lesson's derived values and explanations. The fields of
  // `explanation` are spread last, so they override the default `textKey`, and a case names only
  // what it tests.
  const explain = (explanation: object, derived: object[] = []): Change => {
    return p => {
      // `{v}` appears twice and `{t}` once. The placeholder case supplies only `v`, so just `t` is
      // reported.
      p.documents["locales/en"].strings.speed = "{v} m/s after {t} s, so {v}";
      Object.assign(p.documents.lesson, {
        derived,
        explanations: [{ id: "e", textKey: "title", ...explanation }],
      });
    };
  };
  // The measurement is hidden inside a derived value. An explanation that mentions only `fast`
  // must still count as using results.
  const speed = { id: "fast", expr: { op: "mul", args: [{ measure: "speed" }, 2] } };

  // Derived values are read in list order: `b` names `a` too early and fails, while `c` comes
  // after `a` and passes. The two cases with `fast` differ only in `phases`: limited to
  // `finished`, the explanation is accepted. In the operator case `if` has two arguments instead
  // of three, and its arguments are still checked, which brings the second message.
  cases(newest, [
    [
      "a derived value that comes too late, and one that is there",
      explain({}, [
        { id: "b", expr: { derived: "a" } },
        { id: "a", expr: 1 },
        { id: "c", expr: { derived: "a" } },
      ]),
      "LESSON_REF lesson#/derived/0/expr: derived value 'a' is not defined before this point",
    ],
    [
      "results shown before the run",
      explain({ when: { derived: "fast" } }, [speed]),
      "LESSON_PHASE lesson#/explanations/0: explanation uses measurements but may be shown in phase 'setup'; restrict 'phases'",
    ],
    [
      "results shown after the run",
      explain({ when: { derived: "fast" }, phases: ["finished"] }, [speed]),
    ],
    [
      "a placeholder without a value",
      explain({ textKey: "speed", values: { v: { expr: { param: "mass" } } } }),
      "LESSON_PLACEHOLDER lesson#/explanations/0: text 'speed' uses {t} but the explanation defines no such value",
    ],
    [
      "operators without their arguments",
      explain({ when: { op: "if", args: [1, { metric: "dof" }] } }),
      "LESSON_ARITY lesson#/explanations/0/when: op 'if' takes 3 argument(s)",
      "LESSON_REF lesson#/explanations/0/when/args/1: 'metric' values exist only in builder challenges",
    ],
    [
      "controls that can't show the parameter",
      p => {
        const option = (value: number) => ({ labelKey: "title", value });
        p.documents.experiment.parameters.push(parameter("size", "m", 0, 1, 0.5));
        // For `mass`, 9 lies outside [1, 5] and the default 1 is not among 2 and 9, so one control
        // gives two messages. The default 0.5 of `size` matches neither end of its switch.
        p.documents.lesson.controls = {
          mass: { type: "choice", options: [option(2), option(9)] },
          size: { type: "switch", offValue: 0, onValue: 1 },
          constructor: { type: "slider" },
        };
      },
      "LESSON_CONTROL lesson#/controls/mass/options/1: option value 9 is outside the parameter range",
      "LESSON_CONTROL lesson#/controls/mass: the default 1 must be one of the options",
      "LESSON_CONTROL lesson#/controls/size: the default 0.5 must be the offValue or the onValue",
      "LESSON_REF lesson#/controls/constructor: control for unknown parameter 'constructor'",
    ],
    [
      "tools on bodies that they can't move",
      p => {
        // The second tool breaks two separate rules, the kind of body it needs and a range whose
        // ends are equal, and both are reported.
        p.documents.lesson.tools = [
          { type: "rotate-handle", body: "box", parameter: "mass", axis: "z", handle: [0, 0, 0] },
          { type: "slide-start", body: "box", min: 1, max: 1 },
        ];
      },
      "LESSON_TOOL lesson#/tools/0: rotate-handle needs a static body whose Euler Z rotation is bound to parameter 'mass'",
      "LESSON_TOOL lesson#/tools/1: slide-start needs a dynamic body with a parent and a literal x position",
      "LESSON_TOOL lesson#/tools/1: min must be lower than max",
    ],
  ]);
});

describe("circuit", () => {
  // Lamp and coil are in series across the 9 V battery: 20 ohm in all, so 0.45 A flows. The switch
  // lies directly across the battery, so closing it makes a loop without resistance.
  const circuit = {
    schemaVersion: "0.1",
    ground: "minus",
    nodes: [{ id: "plus" }, { id: "minus" }, { id: "middle" }],
    components: [
      { id: "battery", type: "voltage-source", ports: { p: "plus", n: "minus" }, voltage: 9 },
      { id: "lamp", type: "resistor", ports: { a: "plus", b: "middle" }, resistance: 10 },
      { id: "coil", type: "resistor", ports: { a: "middle", b: "minus" }, resistance: 10 },
      {
        id: "bypass",
        type: "switch",
        ports: { a: "plus", b: "minus" },
        closed: { $param: "closed" },
      },
    ],
  };
  const lesson: Change = p => {
    lessonOn("circuit", circuit, { id: "vornalis.electrical-dc" }, "static")(p);
    p.documents.experiment.parameters.push(parameter("closed", "1", 0, 1));
    // The limits equal the counts in the base circuit, so a case that adds parts must raise them
    // to avoid a resource message.
    Object.assign(p.manifest.resources, { maxNodes: 3, maxComponents: 4 });
  };
  cases(lesson, [
    [
      "a switch that shorts the battery in one case only",
      p => {
        // Only this case closes the switch. The defaults leave it open, so no message is expected
        // for them.
        p.documents.experiment.expected[0].parameters = { closed: 1 };
      },
      "CIRCUIT_FAULT circuit#: in expected case 'half_second': short_circuit (loop through battery, bypass)",
    ],
    [
      "batteries that disagree, and a part without a way to ground",
      p => {
        const { components } = p.documents.circuit;
        // These two lines only turn the lamp around. It joins the same nodes as before, and the
        // expected messages show no fault from it.
        components[1].ports.a = "middle";
        components[1].ports.b = "plus";
        // The copy keeps the battery's ports, so 9 V and 4.5 V are asked for between the same two
        // nodes.
        components.push({ ...components[0], id: "other", voltage: 4.5 });
        p.documents.circuit.nodes.push({ id: "x" }, { id: "y" });
        // `loose` touches both new nodes, so they count as connected, and the fault is the missing
        // path to ground. Both faults exist whatever the parameters are, so they are expected for
        // the defaults and again for the expected case.
        components.push({ ...components[1], id: "loose", ports: { a: "x", b: "y" } });
        Object.assign(p.manifest.resources, { maxNodes: 5, maxComponents: 6 });
      },
      ...["with the default parameters", "in expected case 'half_second'"].flatMap(when => [
        `CIRCUIT_FAULT circuit#: ${when}: incompatible_sources (loop through battery, other)`,
        `CIRCUIT_FAULT circuit#: ${when}: floating_node (no path to ground from x, y)`,
      ]),
    ],
    [
      "values that the engine doesn't take, and an idle node",
      p => {
        const { components, nodes } = p.documents.circuit;
        // This fourth node exceeds the limit of 3, yet no resource message is expected: the
        // circuit check returns before it compares counts once it has found other problems.
        nodes.push({ id: "idle" });
        // The range 1 to 5 of `mass` brings no range message here, only the unit is wrong.
        components[0].voltage = { $param: "mass" };
        components[1].resistance = 0;
      },
      "UNIT_MISMATCH circuit#/components/0/voltage: parameter 'mass' has unit 'kg' but voltage needs 'V'",
      "RANGE_VIOLATION circuit#/components/1/resistance: resistance 0 is outside [0.000001, 1000000000000]",
      "CIRCUIT_UNCONNECTED_NODE circuit#/nodes: node 'idle' is not connected to any component",
    ],
  ]);
});

describe("mechanism", () => {
  // `a` and `b` are pairs of a link's id and the name of a point on it. The axis is the plane's
  // normal, as a revolute joint requires.
  const pivot = (id: string, a: [string, string], b: [string, string]) => ({
    id,
    type: "revolute",
    a: { link: a[0], point: a[1] },
    b: { link: b[0], point: b[1] },
    axis: [0, 0, 1],
  });
  const bar = (id: string, length: number) => ({
    id,
    points: { a: [0, 0, 0], b: [length, 0, 0] },
  });
  // A four-bar linkage closed through the frame. Its freedom is 3 * (4 - 1) - 2 * 4 = 1, which the
  // single driver uses up. The crank can turn fully, since 0.1 + 0.4 is less than 0.4 + 0.3.
  const mechanism = {
    schemaVersion: "0.1",
    ground: "frame",
    frame: { position: [0, 0, 0] },
    links: [bar("frame", 0.4), bar("crank", 0.1), bar("rod", 0.4), bar("rocker", 0.3)],
    joints: [
      pivot("motor", ["frame", "a"], ["crank", "a"]),
      pivot("p", ["crank", "b"], ["rod", "a"]),
      pivot("q", ["rod", "b"], ["rocker", "b"]),
      pivot("r", ["rocker", "a"], ["frame", "b"]),
    ],
    drivers: [
      { id: "drive", type: "rotation", joint: "motor", startDeg: 0, speedDegPerSecond: 90 },
    ],
  };
  const lesson: Change = p => {
    lessonOn("mechanism", mechanism, { id: "vornalis.kinematics" }, "kinematic")(p);
    Object.assign(p.manifest.resources, { maxLinks: 4, maxMechanismJoints: 4 });
  };
  cases(lesson, [
    [
      "no motor",
      p => {
        // A missing list counts as 0 drivers, which leaves the one degree of freedom undetermined.
        delete p.documents.mechanism.drivers;
      },
      "MECHANISM_MOBILITY mechanism#/joints: the mechanism has 1 degree(s) of freedom but 0 driver(s): its motion is not determined",
    ],
    [
      "joints that leave the plane, or have no direction",
      p => {
        const { joints } = p.documents.mechanism;
        joints[1].axis = [0, 1, 1];
        // The zero axis has no direction at all, so it gets its own code instead of the one for
        // leaving the plane.
        Object.assign(joints[2], { type: "prismatic", axis: [0, 0, 0] });
        // The same axis is right for a revolute joint and wrong for a prismatic one, which must
        // slide within the plane.
        Object.assign(joints[3], { type: "prismatic", axis: [0, 0, 1] });
      },
      "MECHANISM_NOT_PLANAR mechanism#/joints/1/axis: a revolute axis must be the normal of the plane of motion (local z): spatial mechanisms are not supported yet",
      "JOINT_AXIS mechanism#/joints/2/axis: a prismatic joint needs a non-zero axis",
      "MECHANISM_NOT_PLANAR mechanism#/joints/3/axis: a prismatic axis must lie in the plane of motion (local z = 0): spatial mechanisms are not supported yet",
    ],
    [
      "a link on its own",
      p => {
        const { links, joints } = p.documents.mechanism;
        // A link without joints adds three degrees of freedom, 1 + 3 = 4. The joint with the
        // unknown point still counts as a joint in that sum.
        links.push(bar("loose", 1));
        joints[1].a.point = "constructor";
      },
      "REF_UNKNOWN mechanism#/joints/1/a/point: link 'crank' has no point 'constructor'",
      "MECHANISM_MOBILITY mechanism#/joints: the mechanism has 4 degree(s) of freedom but 1 driver(s): its motion is not determined",
      "MECHANISM_DISCONNECTED mechanism#/links: not connected to the ground by joints: loose",
      "RESOURCE_UNDERDECLARED manifest.json#/resources: links: the mechanism has 5 but manifest.resources declares 4",
    ],
  ]);
});

describe("logic", () => {
  // Turns text such as "beat.y" into a component and a port.
  const wire = (id: string, from: string, to: string) => {
    const end = (text: string) => {
      const [component, port] = text.split(".");
      return { component, port };
    };
    return { id, from: end(from), to: end(to) };
  };
  // The flip-flop stores the inverse of its own output, so the lamp changes once per clock period
  // and repeats every 0.04 s. This feedback is allowed because it passes through `bit`.
  const logic = {
    schemaVersion: "0.1",
    components: [
      { id: "beat", type: "clock", periodSeconds: 0.02 },
      { id: "bit", type: "dff" },
      { id: "flip", type: "not" },
      { id: "lamp", type: "output", kind: "lamp" },
    ],
    wires: [
      wire("w1", "beat.y", "bit.clk"),
      wire("w2", "flip.y", "bit.d"),
      wire("w3", "bit.q", "flip.a"),
      wire("w4", "bit.q", "lamp.a"),
    ],
  };
  // `and` is not used by the base circuit; the case with the loop needs it.
  const features = ["clock", "d-flip-flop", "not", "output", "and"];
  const lesson: Change = p => {
    lessonOn("logic", logic, { id: "vornalis.digital-logic", features }, "discrete")(p);
    // The base has 4 components and 4 wires. The spare room lets the loop case reach 6 and 7
    // without a resource message.
    Object.assign(p.manifest.resources, { maxLogicComponents: 6, maxLogicWires: 8 });
  };
  cases(lesson, [
    [
      "a period of one and a half double steps",
      p => {
        // A double step is 0.02 s, so 0.03 s is three single steps, an odd number that can't be
        // split into equal halves.
        p.documents.logic.components[0].periodSeconds = 0.03;
      },
      "LOGIC_CLOCK logic#/components/0/periodSeconds: a clock period must be an even number of time steps (multiples of 0.02 s) for every value it can take",
    ],
    [
      "gates that drive each other, behind one that doesn't",
      p => {
        const { components, wires } = p.documents.logic;
        components.push({ id: "a", type: "and" }, { id: "b", type: "not" });
        // `flip` feeds `a` but nothing leads back to it, so the message must name only `a` and
        // `b`.
        wires.push(wire("w5", "flip.y", "a.a"), wire("w6", "b.y", "a.b"), wire("w7", "a.y", "b.a"));
      },
      "LOGIC_LOOP logic#/wires: combinational loop a -> b -> a: feedback needs a flip-flop",
    ],
    [
      "wires that end in the wrong places",
      p => {
        p.documents.logic.wires[1] = wire("w2", "lamp.y", "bit.d");
        // Moving `w3` has two effects: `lamp.a` now has a second wire beside `w4`, and `flip.a`
        // has lost its only one.
        p.documents.logic.wires[2] = wire("w3", "bit.nq", "lamp.a");
      },
      "LOGIC_PORT logic#/wires/1/from: 'lamp.y' is not an output port of a output (outputs: none)",
      "LOGIC_DRIVER logic#/wires/3: input lamp.a has two wires (w3 and w4): two outputs would fight",
      "LOGIC_UNCONNECTED logic#/wires: input flip.a has no wire",
    ],
    [
      "changes on a schedule without the engine's help",
      p => {
        // `lamp` is an output, and `features` lacks `timed-inputs`, so the entry and the schedule
        // as a whole are both refused.
        p.documents.logic.schedule = [{ at: 1, input: "lamp", value: 1 }];
      },
      "LOGIC_SCHEDULE logic#/schedule/0/input: 'lamp' is a output; only inputs change on a schedule",
      "LOGIC_FEATURE logic#/schedule: timed input changes need the engine feature 'timed-inputs' in the engine requirement",
    ],
  ]);
});

describe("design", () => {
  // Three members and three support reactions match the two equations at each of three nodes, 3 +
  // 3 = 2 * 3, so the triangle is just stable while `c` lies off the line from `a` to `b`.
  const truss = {
    schemaVersion: "0.1",
    kind: "structure",
    materials: [{ id: "steel", E: 210, density: 7850, yield: 235 }],
    nodes: [
      { id: "a", x: 0, y: 0 },
      { id: "b", x: 2, y: 0 },
      { id: "c", x: 1, y: { $param: "height" } },
    ],
    members: ["ab", "bc", "ca"].map(([a, b]) => ({
      id: `${a}${b}`,
      a,
      b,
      material: "steel",
      area: 100,
    })),
    supports: [
      { node: "a", type: "pin" },
      { node: "b", type: "roller" },
    ],
    loads: [{ node: "c", fx: 0, fy: -1000 }],
  };
  const lesson: Change = p => {
    lessonOn("design", truss, { id: "vornalis.structures" }, "static")(p);
    p.documents.experiment.parameters.push(parameter("height", "m", 0, 2, 1));
  };
  cases(lesson, [
    [
      "a truss that one case flattens",
      p => {
        // At height 0 all three nodes lie on one line and can't carry the vertical load. The value
        // is within the parameter's range, so only the design is at fault. The pattern leaves the
        // end of the message open.
        p.documents.experiment.expected[0].parameters = { height: 0 };
      },
      expect.stringMatching(/^DESIGN_INVALID design#.*: with the case 'half_second': /),
    ],
    [
      "references to nothing, and a parameter of another unit",
      p => {
        const { design } = p.documents;
        // Unlike a circuit, a design with a broken reference is still evaluated, so the same
        // member is also reported for the defaults and for the case.
        design.members[0].a = "constructor";
        design.nodes[2].y = { $param: "mass" };
      },
      "UNIT_MISMATCH design#/nodes/2/y: parameter 'mass' has unit 'kg' but 'y' of a structure needs 'm'",
      "REF_UNKNOWN design#/members/0/a: node 'constructor' does not exist",
      expect.stringMatching(/^DESIGN_INVALID design#\/members\/0.*: with the defaults: /),
      expect.stringMatching(/^DESIGN_INVALID design#\/members\/0.*: with the case 'half_second': /),
    ],
    [
      "another kind's engine, and a value that the kind doesn't know",
      p => {
        const requirement = { id: "vornalis.rigid-body", min: "0.0.1", maxExclusive: "9.0.0" };
        // The engine is added to the requirements as well, so that the mismatch with the design's
        // kind is what gets reported.
        p.manifest.compat.requiredEngines.push(requirement);
        p.documents.experiment.determinism.engine = "vornalis.rigid-body";
        p.documents.experiment.measurements.push(
          { id: "a", labelKey: "title", quantity: "design_value", unit: "kg", key: "colour" },
          { id: "b", labelKey: "title", quantity: "design_value", unit: "m", key: "mass" },
        );
      },
      "REF_UNKNOWN experiment#/measurements/1/key: a structure design reports no value 'colour'",
      "UNIT_MISMATCH experiment#/measurements/2/unit: mass is measured in 'kg', not 'm'",
      "DESIGN_ENGINE experiment#/determinism/engine: a structure design is read by vornalis.structures, not vornalis.rigid-body",
    ],
  ]);
});

