/*
 * Builds small boards whose geometry can be worked out by hand and compares what `checkBoard`
 * returns with the expected issues, airwires and values. The cases start from `board`, which turns
 * coordinates into components with one round pad each, adds nets and traces and has the design
 * validated before the check sees it. Issues come back sorted by code and then by objects, and the
 * expected lists follow that order. The last case calls the placement functions directly.
 */
import { expect, test } from "vitest";
import { emptyBoard } from "../../testing/emptyBoard.ts";
import { checkBoard } from "./check.ts";
import type { PcbDesign, PcbTrace } from "./document.ts";
import { boardPads, componentBounds } from "./placement.ts";
import { validatePcbDesign } from "./validate.ts";

/** Single round pads of 1 mm, by id and place, on nets that are given by their pads. */
function board(
  pads: Record<string, [number, number]>,
  nets: Record<string, string[]>,
  changes: Partial<PcbDesign> = {},
): PcbDesign {
  // `changes` is spread last, so a key given there replaces the whole value built before it.
  const design: PcbDesign = {
    ...emptyBoard,
    components: Object.entries(pads).map(([id, [x, y]]) => ({
      id,
      footprint: "dot",
      x,
      y,
      rotation: 0,
    })),
    nets: Object.entries(nets).map(([id, refs]) => ({ id, pads: refs.map(ref => `${ref}.1`) })),
    ...changes,
  };
  // What a test assigns to the design after this call is not validated again. Pads listed twice or
  // missing from the board must get through here, as a case below depends on them.
  validatePcbDesign(design);
  return design;
}

const trace = (id: string, points: [number, number][], more: Partial<PcbTrace> = {}): PcbTrace => ({
  id,
  layer: "top",
  width: 0.5,
  points,
  ...more,
});

test("a half routed net reports its lone pad and one airwire by the shortest way", () => {
  const design = board(
    { a: [5, 5], b: [15, 5], c: [15, 20], d: [30, 30] },
    { vcc: ["c", "a", "b"], lone: ["d"], empty: [] },
    {
      traces: [
        trace("t", [
          [5, 5],
          [15, 5],
        ]),
      ],
    },
  );
  const { issues, airwires, itemNets, values } = checkBoard(design);
  // The copper forms two groups, a with b and c alone. b is 15 mm from c and a about 18 mm, so the
  // airwire starts at b.
  expect(airwires).toEqual([{ net: "vcc", from: "b.1", to: "c.1", x1: 15, y1: 5, x2: 15, y2: 20 }]);
  // The net gets one issue halfway along its shortest link, at (5 + 20) / 2 = 12.5, with the
  // number of missing links as value. c is also reported as it shares copper with no other pad of
  // its net.
  expect(issues).toEqual([
    {
      code: "unrouted_net",
      severity: "error",
      x: 15,
      y: 12.5,
      objects: ["b.1", "c.1"],
      nets: ["vcc"],
      value: 1,
    },
    { code: "unconnected_pad", severity: "error", x: 15, y: 20, objects: ["c.1"], nets: ["vcc"] },
  ]);
  expect(itemNets).toEqual({ "a.1": "vcc", "b.1": "vcc", "c.1": "vcc", "d.1": "lone", t: "vcc" });
  // `nets` counts nets of two pads or more, which leaves out `lone` and `empty`. Still, one group
  // of pads makes `lone` routed, while `empty` has no group. The smallest gap is from c to d,
  // since c and b share a net.
  expect(values).toMatchObject({
    nets: 1,
    routed_nets: 0,
    airwires: 1,
    "net_routed:vcc": 0,
    "net_routed:lone": 1,
    "net_routed:empty": 0,
    "net_length:vcc": 10,
    trace_length: 10,
    min_clearance: Math.round((Math.sqrt(15 ** 2 + 10 ** 2) - 1) * 1e9) / 1e9,
  });
});

test("a trace across two nets is a short circuit where their copper met first", () => {
  const across = (more: Partial<PcbTrace>) =>
    board(
      { a: [5, 5], b: [15, 5] },
      { red: ["a"], blue: ["b"] },
      {
        traces: [
          trace(
            "t",
            [
              [5, 5],
              [10, 5],
              [15, 5],
            ],
            more,
          ),
        ],
      },
    );
  // The contact with a.1 comes first and gives the trace net red, so blue joins at b.1. The nets
  // of a short circuit are sorted, those of a conflict start with the trace's.
  const { issues, itemNets, values } = checkBoard(across({}));
  expect(issues.map(({ code, objects, nets }) => ({ code, objects, nets }))).toEqual([
    { code: "short_circuit", objects: ["b.1", "t"], nets: ["blue", "red"] },
    { code: "trace_pad_conflict", objects: ["t", "b.1"], nets: ["red", "blue"] },
  ]);
  expect(itemNets.t).toBe("*");
  // All the copper is one group, so there is no gap to measure, which is given as -1.
  expect(values.min_clearance).toBe(-1);
  expect(checkBoard(across({ net: "blue" })).issues[1]).toMatchObject({
    objects: ["t", "a.1"],
    nets: ["blue", "red"],
  });
});

test("a short circuit is where a trace meets another net, not where it begins or goes on", () => {
  const traces = [
    trace("red", [
      [5, 5],
      [25, 15],
    ]),
    trace("blue", [
      [5, 15],
      [10, 15],
    ]),
    trace("on", [
      [10, 15],
      [20, 5],
    ]),
    trace("over", [
      [5, 25],
      [25, 25],
    ]),
  ];
  // `pin` is listed first so that its contact with `over` sorts before those at e and f. The
  // contacts at trace ends must still be joined first, or the short circuit would be found at e.
  const { issues } = checkBoard(
    board(
      { pin: [15, 25], a: [5, 5], b: [25, 15], c: [5, 15], d: [20, 5], e: [5, 25], f: [25, 25] },
      { one: ["a", "b"], two: ["c", "d"], three: ["e", "f"], four: ["pin"] },
      { traces },
    ),
  );
  expect(issues).toMatchObject([
    { code: "short_circuit", objects: ["pin.1", "over"], x: 15, y: 25 },
    { code: "short_circuit", objects: ["red", "on"], x: 15, y: 10 },
    { code: "trace_pad_conflict", objects: ["over", "pin.1"], nets: ["three", "four"] },
  ]);
});

test("a trace drawn for a net conflicts with a foreign pad though nothing is shorted", () => {
  const stub = trace(
    "t",
    [
      [15, 5],
      [20, 5],
    ],
    { net: "red" },
  );
  // Only pads bring nets into a group of copper, so this one has blue alone and no short circuit.
  // The conflict comes from the net that the trace was drawn for.
  const design = board({ a: [5, 5], b: [15, 5] }, { red: ["a"], blue: ["b"] }, { traces: [stub] });
  expect(checkBoard(design).issues).toMatchObject([
    { code: "trace_pad_conflict", objects: ["t", "b.1"], nets: ["red", "blue"] },
  ]);
});

test("copper too close is one issue per pair of items, and none on a shared net", () => {
  const passing = (net?: string) =>
    board(
      { a: [10, 10] },
      { red: ["a"], blue: [] },
      {
        traces: [
          trace(
            "t",
            [
              [5, 9.02],
              [10, 9.02],
              [10, 9.05],
              [15, 9.05],
            ],
            net === undefined ? {} : { net },
          ),
        ],
      },
    );
  const { issues, values } = checkBoard(passing("blue"));
  // The trace's edge is 0.25 above its line and the pad begins at y = 9.5, so the two runs leave
  // gaps of 0.23 and 0.2. Both break the limit, and the smaller one is kept.
  expect(issues).toMatchObject([
    { code: "clearance", objects: ["a.1", "t"], nets: ["blue", "red"], value: 0.2, limit: 0.25 },
  ]);
  expect(values.min_clearance).toBe(0.2);
  expect(checkBoard(passing()).issues).toHaveLength(1);
  expect(checkBoard(passing("red")).issues).toEqual([]);
});

test("touching copper is connected, and a via joins the layers", () => {
  // a and b are 1 mm apart with a radius of 0.5 each, so a gap of 0 has to count as contact. From
  // b the net goes through t1, v1, t2 and v2 to c.
  const design = board(
    { a: [5, 5], b: [6, 5], c: [20, 5] },
    { vcc: ["a", "b", "c"] },
    {
      traces: [
        trace("t1", [
          [6, 5],
          [10, 5],
        ]),
        trace(
          "t2",
          [
            [10, 5],
            [20, 5],
          ],
          { layer: "bottom" },
        ),
        trace("t3", [
          [20, 5],
          [20, 9],
        ]),
      ],
      vias: [
        { id: "v1", x: 10, y: 5, drill: 0.4, diameter: 0.8 },
        { id: "v2", x: 20, y: 5, drill: 0.4, diameter: 0.8 },
        { id: "thin", x: 40, y: 30, drill: 0.2, diameter: 0.3 },
        { id: "free", x: 20, y: 9, drill: 0.4, diameter: 0.8 },
      ],
    },
  );
  const { issues, values } = checkBoard(design);
  expect(values).toMatchObject({ "net_routed:vcc": 1, drc_errors: 2, drc_warnings: 2 });
  // The entries of `thin` tie on code, object and place, so the stable sort leaves them in the
  // order of reporting.
  expect(issues.map(({ objects, detail }) => [objects[0], detail])).toEqual([
    ["free", "dangling"],
    ["thin", "drill_too_small"],
    ["thin", "annular_ring_too_small"],
    ["thin", "dangling"],
  ]);

  design.rules.layers = ["top"];
  const single = checkBoard(design);
  expect(single.values["net_routed:vcc"]).toBe(0);
  // Length counts t2 although its layer is unsupported: 4 + 10 + 4.
  expect(single.values.trace_length).toBe(18);
  expect(single.issues).toContainEqual(
    expect.objectContaining({ code: "layer_unsupported", objects: ["t2"], detail: "bottom" }),
  );
  expect(new Set(single.issues.filter(i => i.code === "via_invalid").map(i => i.detail))).toEqual(
    new Set(["single_layer_board"]),
  );
});

test("board edges, overlapping bodies and wrongly listed pads", () => {
  const design = board(
    { edge: [0.8, 20], out: [49.75, 20], p: [20, 20], q: [20.75, 20] },
    { one: ["p", "p", "ghost"], two: ["p", "q"] },
  );
  const { issues } = checkBoard(design);
  // The pad of `edge` starts at 0.8 - 0.5 = 0.3, that of `out` ends at 50.25 on a board 50 wide,
  // and p and q overlap by 1 - 0.75. Listing p twice in one net gives `two_nets` as well.
  expect(
    issues.map(({ code, objects, value, detail }) => [code, objects.join(), value ?? detail]),
  ).toEqual([
    ["short_circuit", "p.1,q.1", undefined],
    ["pad_net_conflict", "", "unknown_pad"],
    ["pad_net_conflict", "p.1", "two_nets"],
    ["pad_net_conflict", "p.1", "two_nets"],
    ["outside_board", "out", 0.25],
    ["outside_board", "out.1", 0.25],
    ["edge_clearance", "edge.1", 0.3],
    ["component_overlap", "p,q", 0.25],
  ]);
  expect(issues.find(issue => issue.code === "outside_board")).toMatchObject({ x: 50.25, y: 20 });
});

test("counts go on when the lists are full", () => {
  const pads = Object.fromEntries(
    Array.from({ length: 64 }, (_, i) => [`p${i}`, [5 + (i % 8) * 5, 2 + Math.floor(i / 8) * 4]]),
  ) as Record<string, [number, number]>;
  const design = board(pads, {});
  // six pads on each component, a quarter of them too close to another
  design.footprints[0]!.pads = Array.from({ length: 6 }, (_, i) => ({
    id: `${i}`,
    x: i * 0.6,
    y: 0,
    shape: "rect",
    w: 0.5,
    h: 0.5,
  }));
  const { issues, values } = checkBoard(design);
  expect(issues).toHaveLength(256);
  expect(values["issues:clearance"]).toBe(64 * 5);
  expect(values.drc_errors).toBe(64 * 5);
});

test("pads and bodies turn with their component", () => {
  const design = board({ a: [10, 10] }, {});
  design.footprints[0]!.pads[0] = {
    id: "1",
    x: 2,
    y: 0,
    shape: "rect",
    w: 1.5,
    h: 0.8,
    drill: 0.5,
  };
  design.footprints[0]!.body = { w: 6, h: 2, height: 1 };
  // A quarter turn takes the offset (2, 0) to (0, 2) and swaps width and height. The loop leaves
  // the rotation at 270, on which the bounds expected at the end depend.
  const copper = [0, 90, 180, 270].map(rotation => {
    design.components[0]!.rotation = rotation as 90;
    return boardPads(design)[0]!;
  });
  expect(copper.map(({ x, y, w, h }) => [x, y, w, h])).toEqual([
    [12, 10, 1.5, 0.8],
    [10, 12, 0.8, 1.5],
    [8, 10, 1.5, 0.8],
    [10, 8, 0.8, 1.5],
  ]);
  expect(copper[0]!.layers).toEqual(["top", "bottom"]);
  expect(componentBounds(design, design.components[0]!)).toEqual({ cx: 10, cy: 10, hw: 1, hh: 3 });
});
