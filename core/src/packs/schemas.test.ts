/*
 * Runs the pack schemas against one sound document per kind and against copies with a single
 * member spoiled. `documents` holds the sound samples by schema name, `altered` makes the spoiled
 * copies, and `errorsOf` validates either sort. Acceptance is tested too, since a refusal proves
 * something only if the unaltered sample has no errors. Two further tests pin down the messages
 * where a schema offers alternatives.
 */
import { describe, expect, test } from "vitest";
import { loadSchema, validateJson } from "../protocol/schema.ts";
import { samplePack, slopeParameters, slopeScene } from "../testing/loadedPack.ts";
import { packSchemas } from "./schemas.ts";

// Goes through the schema list itself, so a newly added schema is loaded here even before it has a
// sample in `documents`.
test("every schema keeps to what the validator understands", () => {
  for (const name of packSchemas.keys()) expect(() => loadSchema(name)).not.toThrow();
});

/**
 * An empty list means the document is valid. Each document is checked alone, so a parameter or
 * file it names need not exist elsewhere.
 */
const errorsOf = (name: string, document: unknown) => validateJson(document, loadSchema(name));

/** The document with one member, named by its path, replaced; undefined removes it. */
function altered(document: object, path: string, value: unknown): object {
  // The samples are shared by all tests, so the change is made on a deep copy and can't leak into
  // a later row.
  const copy = structuredClone(document);
  const keys = path.split("/");
  const last = keys.pop()!;
  // Walks to the parent of the last key; numeric keys index arrays. For "stop/0/seconds" it goes
  // through `stop` and item 0, leaving `seconds` to be set. The parents must exist in the sample,
  // or the walk throws a TypeError, but the last member may be new, as with "entry/extra".
  const owner = keys.reduce<Record<string, unknown>>(
    (node, key) => node[key] as Record<string, unknown>,
    copy as Record<string, unknown>,
  );
  // Deleting differs from storing undefined, which would leave the member present. It suits object
  // members; on an array it would leave a hole.
  if (value === undefined) delete owner[last];
  else owner[last] = value;
  return copy;
}

/**
 * The scene gets a material and a visual, and the experiment a measurement and an expected case,
 * because rows of the refusal table replace members inside them. The tolerance of 0 is accepted
 * here, while the table shows that an empty tolerance is not.
 */
const { manifest, scene, experiment } = samplePack({
  scene: {
    ...slopeScene(),
    materials: [{ id: "wood", baseColor: [1, 1, 1, 1] }],
    visuals: [
      {
        id: "cube",
        body: null,
        geometry: { kind: "primitive", shape: { type: "sphere", radius: 1 } },
        material: "wood",
      },
    ],
  },
  experiment: {
    parameters: slopeParameters(0.2, 30),
    measurements: [{ id: "t", labelKey: "m.t", quantity: "elapsed_time", unit: "s" }],
    expected: [
      {
        id: "case",
        titleKey: "case",
        parameters: { angle: 10 },
        outcomes: [{ measurement: "t", value: 1, tolerance: { abs: 0 } }],
      },
    ],
  },
});
/**
 * Only the form of these values matters, as no archive is read and no hash is compared with a
 * file.
 */
const file = { path: "a.txt", role: "doc", sha256: "0".repeat(64), size: 0 };
/**
 * The parameter reference in `position` shows that a coordinate may be computed. The table refuses
 * the same kind of reference in a collider's `eulerDeg`.
 */
const mechanism = {
  schemaVersion: "0.1",
  ground: "frame",
  frame: { position: [0, { $param: "height" }, 0] },
  links: [
    { id: "frame", points: { o: [0, 0, 0] } },
    { id: "crank", points: { o: [0, 0, 0] } },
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
};
const pcbEditor = { operations: ["move"], traceWidths: [0.3] };
/**
 * The keys are schema names, and the tests below use them to pick both sample and schema. Many
 * samples are built so that a small change crosses a rule: `area.max` is accepted at 10 and
 * refused at 10.5, and `mass` has two options where one is refused.
 */
const documents: Record<string, object> = {
  manifest: { ...manifest, contents: [file, { ...file, path: "b" }, { ...file, path: "c" }] },
  scene,
  experiment,
  locale: { locale: "ha-Arab", strings: { "pack.title": "A" } },
  circuit: {
    schemaVersion: "0.1",
    ground: "a",
    nodes: [{ id: "a" }, { id: "b" }],
    components: [
      { id: "r", type: "resistor", ports: { a: "a", b: "b" }, resistance: { $param: "r" } },
      { id: "v", type: "voltage-source", ports: { p: "a", n: "b" }, voltage: -5 },
    ],
  },
  mechanism,
  logic: {
    schemaVersion: "0.1",
    components: [{ id: "lamp", type: "output", kind: "lamp" }],
    wires: [],
    schedule: [{ at: 3600, input: "lamp", value: 1 }],
  },
  lesson: {
    schemaVersion: "0.1",
    controls: {
      angle: { type: "slider" },
      mass: { type: "choice", options: Array(2).fill({ labelKey: "l", value: 1 }) },
    },
    derived: [{ id: "d", expr: { op: "add", args: [{ param: "angle" }] } }],
    explanations: [{ id: "e", textKey: "t", phases: ["setup"], values: { v: { expr: 1 } } }],
    playback: { speed: 300 },
    builder: {
      board: { width: 6, height: 4 },
      palette: [{ type: "switch", max: 1 }],
      initial: {
        version: 1,
        parts: [{ id: "s1", type: "switch", x: 2, y: 2, rot: 90 }],
        wires: [{ id: "w1", a: { part: "s1", port: "a" }, b: { part: "s1", port: "b" } }],
      },
    },
    mechanismBuilder: {
      planes: [{ id: "front", frame: { position: [0, 0, 0] } }],
      area: { min: [-1, -1], max: [10, 10] },
      palette: [{ type: "support", max: 2 }],
      joints: ["revolute"],
      initial: { version: 1, plane: "front", parts: [], joints: [], driver: null },
    },
    logicBuilder: {
      board: { width: 8, height: 6 },
      palette: [{ id: "lamp", type: "lamp", max: 1 }],
      challenges: [
        {
          id: "c",
          titleKey: "t",
          textKey: "t",
          trials: [{ steps: [{ wait: 0.001, rises: { lamp: 100000 } }] }],
        },
      ],
    },
    designEditor: {
      kind: "pcb",
      pcb: pcbEditor,
      challenges: [
        {
          id: "c",
          titleKey: "t",
          textKey: "t",
          goals: [{ key: "net_length:led_2", op: "le", value: 1 }],
          solution: { traces: [{}] },
        },
      ],
    },
  },
  design: {
    schemaVersion: "0.1",
    kind: "structure",
    materials: [{ id: "steel", E: 210, density: 7850, yield: { $param: "yield" } }],
    nodes: [
      { id: "a", x: 0, y: 0 },
      { id: "b", x: 1, y: 0 },
    ],
    members: [],
    supports: [],
    loads: [],
  },
};

describe("pack documents", () => {
  // Comparing with an empty list, rather than testing its length, makes a failure print the
  // validator's messages.
  test.each(Object.entries(documents))("a sound %s is accepted", (name, document) => {
    expect(errorsOf(name, document)).toEqual([]);
  });

  const builder = "builder/initial";
  // A path within the lesson, unlike the "design" in the last rows, which names a document. Its
  // `driver` is accepted as null in the sample, yet removing it is refused, so the member is
  // required.
  const design = "mechanismBuilder/initial";
  // Each row gives a schema name, a path in its sample and the value to put there. Rows are
  // independent, since every one starts from the unchanged sample.
  test.each<[name: string, path: string, value: unknown]>([
    ["manifest", "formatVersion", "0.7"],
    ["manifest", "id", "vornalis"],
    ["manifest", "id", "org.1x"],
    ["manifest", "version", "01.0.0"],
    ["manifest", "version", "1.0.0+build"],
    ["manifest", "locales", ["en", "en"]],
    ["manifest", "compat/views", ["2d"]],
    ["manifest", "license/spdx", `LicenseRef-${"a".repeat(49)}`],
    ["manifest", "contents/0/path", "a/../b"],
    ["manifest", "contents/0/path", "a/b/c/d/e/f/g"],
    ["manifest", "contents/0/size", 10485761],
    ["manifest", "entry/extra", "a"],
    ["scene", "views/0", { id: "v", type: "2d", plane: "xy", center: [0, 0], extent: 1 }],
    ["scene", "visuals/0/geometry/shape", { type: "halfSpace" }],
    ["scene", "bodies/0/colliders/0/shape", { type: "plane", size: [1, 1] }],
    ["scene", "bodies/0/colliders/0/local", { rotation: { eulerDeg: [0, 0, { $param: "a" }] } }],
    ["scene", "bodies/0/colliders", []],
    ["scene", "materials/0/baseColor", [1, 1, 1, 1.2]],
    ["experiment", "determinism/fixedTimestep", 0.05],
    ["experiment", "stop/0/seconds", 3600.1],
    ["experiment", "stop/0", { type: "speed_below", body: "a", speed: { $param: "v" } }],
    ["experiment", "stop/0", { type: "distance_traveled", body: "a", distance: 0 }],
    ["experiment", "expected/0/outcomes/0/tolerance", {}],
    ["experiment", "expected/0/parameters", { Mass: 1 }],
    ["locale", "strings", {}],
    ["locale", "strings/a", "x".repeat(4001)],
    ["circuit", "components/0/ports", { p: "a", n: "b" }],
    ["circuit", "components/0/resistance/$param", 1],
    ["mechanism", "links/0/points", {}],
    ["mechanism", "drivers", [{}, {}]],
    ["logic", "schedule/0/value", 2],
    ["logic", "components/0/inputs", 9],
    ["lesson", "controls/Angle", { type: "slider" }],
    ["lesson", "controls/mass/options", [{ labelKey: "l", value: 1 }]],
    ["lesson", "derived/0/expr", { param: "a", measure: "b" }],
    ["lesson", "derived/0/expr/args", []],
    ["lesson", "explanations/0/phases", ["setup", "setup"]],
    ["lesson", "playback/speed", 5],
    ["lesson", "teacher", {}],
    ["lesson", "builder/board/width", 5],
    ["lesson", `${builder}/parts/0/id`, "s_1"],
    ["lesson", `${builder}/wires/0/a/port`, "y"],
    ["lesson", `${design}/driver`, undefined],
    ["lesson", "mechanismBuilder/area/max", [10.5, 0]],
    ["lesson", "mechanismBuilder/joints", ["revolute", "revolute"]],
    ["lesson", "logicBuilder/challenges/0/trials/0/steps/0/wait", 0],
    ["lesson", "designEditor/challenges", []],
    ["lesson", "designEditor/challenges/0/solution", {}],
    ["lesson", "designEditor/challenges/0/solution/wires", []],
    ["lesson", "designEditor/pcb/traceWidths", [0.3, 0.3]],
    ["design", "kind", "bridge"],
    ["design", "traces", []],
  ])("a %s with %s = %j is refused", (name, path, value) => {
    const document = documents[name]!;
    // Any error satisfies this, whichever rule raised it. A new row should therefore break one
    // rule only, and its path must be spelled exactly, because a mistyped last key adds a member
    // instead of replacing one.
    expect(errorsOf(name, altered(document, path, value))).not.toEqual([]);
  });

  test("too many nodes are counted, though two kinds have them", () => {
    const nodes = new Array(129).fill({});
    const long = altered(documents.lesson!, "designEditor/challenges/0/solution", { nodes });
    // Exactly one error is expected, and it must be about the count: neither the empty nodes nor
    // the choice between kinds may add a message. The pattern leaves the limit open, so the test
    // holds for any limit below 129.
    expect(errorsOf("lesson", long).map(({ message }) => message)).toEqual([
      expect.stringMatching(/^allows at most \d+ items$/),
    ]);
  });

  test("only the implicit method takes long steps", () => {
    // A step of 5 is refused with the sample's own integrator. The second check alters `long`
    // again, so the step stays at 5 and only the integrator differs, which shows that the pair
    // decides and not the step alone.
    const long = altered(documents.experiment!, "determinism/fixedTimestep", 5);
    expect(errorsOf("experiment", long)[0]?.message).toBe("no alternative of oneOf matches");
    expect(
      errorsOf("experiment", altered(long, "determinism/integrator", "implicit-euler")),
    ).toEqual([]);
  });
});
