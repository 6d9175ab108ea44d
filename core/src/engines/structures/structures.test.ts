/*
 * Checks the truss analysis, the editing rules and the engine behind its client, mostly on one
 * small triangle whose forces can be worked out by hand. Analysis results are compared with closed
 * formulas, with the balance of forces at the nodes, or with the refusal expected for a truss that
 * can move. The rule tests are tables: each row changes part of a good design and names the exact
 * messages it must cause. The engine tests go through a registry and a client, so they also cover
 * how answers and refusals travel.
 */
import { describe, expect, test } from "vitest";
import { documentSchema, ref, shared } from "../../documents/common.ts";
import type { EngineError } from "../../protocol/engine.ts";
import type { VornError } from "../../protocol/error.ts";
import { EngineRegistry } from "../../protocol/registry.ts";
import { validateJson } from "../../protocol/schema.ts";
import { messagesOf, reasonOf } from "../../testing/designRuns.ts";
import { analyzeTruss } from "./analysis.ts";
import { type StructureDesign, structureDefinitions } from "./document.ts";
import type { StructureEditorOptions } from "./editing.ts";
import { StructuresEngine } from "./engine.ts";
import { structureRules } from "./rules.ts";

/**
 * Together with the usual area of 100 mm² this gives E·A = 200e9 Pa × 1e-4 m² = 2e7 N, the
 * stiffness behind the expected displacements below.
 */
const steel = { id: "steel", E: 200, density: 7850, yield: 250 };
const bar = (id: string, a: string, b: string, area = 100) => ({
  id,
  a,
  b,
  material: "steel",
  area,
});
/**
 * A list passed in replaces the empty one as a whole. Nothing is validated here, so faulty designs
 * can be built as well.
 */
const designOf = (members: Partial<StructureDesign>): StructureDesign => ({
  schemaVersion: "0.1",
  kind: "structure",
  materials: [steel],
  nodes: [],
  members: [],
  supports: [],
  loads: [],
  ...members,
});

/** A 3-4-5 triangle: 8 m base, apex 3 m above its middle, 1200 N hanging from the apex. */
const triangle = designOf({
  nodes: [
    { id: "left", x: 0, y: 0 },
    { id: "right", x: 8, y: 0 },
    { id: "top", x: 4, y: 3 },
  ],
  members: [bar("base", "left", "right"), bar("rise", "left", "top"), bar("fall", "top", "right")],
  supports: [
    { node: "left", type: "pin" },
    { node: "right", type: "roller" },
  ],
  loads: [{ node: "top", fx: 0, fy: -1200 }],
});

/** One bar along x, held at one end and pulled or pushed at the other. */
const strut = (fx: number, area = 100, length = 2) =>
  designOf({
    nodes: [
      { id: "wall", x: 0, y: 0 },
      { id: "tip", x: length, y: 0 },
    ],
    members: [bar("strut", "wall", "tip", area)],
    supports: [
      { node: "wall", type: "pin" },
      { node: "tip", type: "roller" },
    ],
    loads: [{ node: "tip", fx, fy: 0 }],
  });

/** Multiplies and shifts a small integer into the next number of a repeatable sequence in [0, 1). */
function randomFrom(seed: number): () => number {
  let state = seed;
  return () => {
    // The product stays below 2^53, so the remainder is exact and a seed gives the same sequence
    // on every machine. The seed must not be 0, or the state would stay 0.
    state = (state * 48271) % 2147483647;
    return state / 2147483647;
  };
}

/** A truss grown by two bars a node from a held pair, so it stands and statics alone solve it. */
function grownTruss(seed: number): StructureDesign {
  // The order of the draws is part of the result: an added or moved call of `random` changes the
  // trusses that the seeds stand for.
  const random = randomFrom(seed);
  const design = designOf({
    nodes: [
      { id: "n0", x: 0, y: 0 },
      { id: "n1", x: 0, y: 2 },
    ],
    supports: [
      { node: "n0", type: "pin" },
      { node: "n1", type: "pin" },
    ],
  });
  const count = 4 + Math.floor(random() * 20);
  for (let i = 2; i < count; i++) {
    // Nodes advance by about 1 m and alternate between a height near 0 and one near 2. The two
    // nodes before a new one are thus at different heights, and the bars to them never lie in one
    // line, which would let the node move.
    design.nodes.push({ id: `n${i}`, x: i + random() * 0.4, y: (i % 2) * 2 + random() * 0.4 });
    for (const earlier of [i - 2, i - 1]) {
      // Areas run from 10 to 10000 mm², spread evenly over the powers of ten. In a truss that
      // statics alone solve, areas do not affect the forces, so this strains the solver without
      // changing what is right.
      design.members.push(
        bar(`m${i}_${earlier}`, `n${earlier}`, `n${i}`, 10 ** (1 + 3 * random())),
      );
    }
    // Both components lie between -1000 and 1000 N.
    design.loads.push({ node: `n${i}`, fx: random() * 2e3 - 1e3, fy: random() * 2e3 - 1e3 });
  }
  return design;
}

/**
 * Turns the outcome into one string, so that a single comparison covers code, message and path. It
 * catches whatever is thrown, a failed `expect` inside the action included.
 */
const refusal = (action: () => unknown) => {
  try {
    action();
  } catch (thrown) {
    const { code, message, path } = thrown as EngineError;
    return `${code}: ${message} [${path}]`;
  }
  return "accepted";
};

describe("truss analysis", () => {
  test("a triangle carries its load as the method of joints says", () => {
    const { values, report } = analyzeTruss(triangle);
    // each rafter pushes with 600 N × 5/3, and the base holds the feet together with 600 N × 4/3
    expect(values["force:rise"]).toBeCloseTo(-1000, 6);
    expect(values["force:fall"]).toBeCloseTo(-1000, 6);
    // Negative is compression and positive is tension: the rafters push, the base pulls.
    expect(values["force:base"]).toBeCloseTo(800, 6);
    // The load stands over the middle, so each foot takes half of the 1200 N. No sideways force is
    // applied, so the pin has none to hold either.
    expect(report.reactions).toEqual({ left: { rx: 0, ry: 600 }, right: { rx: 0, ry: 600 } });
    expect(values.equilibrium_error).toBeLessThan(1e-6);
    // 8 m of base and two rafters of 5 m.
    expect(values.total_length).toBe(18);
    // 100 mm² is 1e-4 m², so the 18 m of bar weigh 14.13 kg.
    expect(values.mass).toBeCloseTo(7850 * 1e-4 * 18, 9);
    // the foot moves by what the base stretches: F·L / (E·A)
    expect(values["dx:right"]).toBeCloseTo((800 * 8 * 1000) / (200e9 * 1e-4), 9);
    // The order of the keys is checked too: two counts first, then the values of one node after
    // another in the design's order.
    expect(Object.keys(values).slice(0, 6)).toEqual([
      "node_count",
      "member_count",
      "dx:left",
      "dy:left",
      "displacement:left",
      "dx:right",
    ]);
  });

  test("a bar fails by stress when pulled and by buckling when pushed", () => {
    // 100 mm² of this steel yields at 25 kN; a 2 m rod that thin buckles under π²·E·A² / (4π·L²)
    const euler = (Math.PI * 200e9 * 1e-8) / 16;
    // Positive `fx` pulls the bar and negative pushes it. The rows sit just below and just above
    // each limit, so a limit that is slightly off shows. A factor with nothing to limit it, such
    // as buckling in a pulled bar, is reported as 1000.
    const cases: [number, string[], { yield_factor?: number; buckling_factor?: number }][] = [
      [24_999, [], { yield_factor: 25_000 / 24_999, buckling_factor: 1000 }],
      [25_001, ["yield"], { yield_factor: 25_000 / 25_001 }],
      [-euler * 0.999, [], { buckling_factor: 1 / 0.999 }],
      [-euler * 1.001, ["buckling"], { buckling_factor: 1 / 1.001 }],
      [-26_000, ["yield", "buckling"], {}],
      [0, [], { yield_factor: 1000, buckling_factor: 1000 }],
    ];
    for (const [fx, codes, factors] of cases) {
      const { values, report } = analyzeTruss(strut(fx));
      expect(report.issues.map(issue => issue.code)).toEqual(codes);
      // Counts bars and not issues: under -26000 N the one bar both yields and buckles, and still
      // counts once.
      expect(values.failed_members).toBe(codes.length > 0 ? 1 : 0);
      expect(values.zero_force_members).toBe(fx === 0 ? 1 : 0);
      for (const [key, factor] of Object.entries(factors))
        expect(values[key]).toBeCloseTo(factor, 8);
      // The safety factor follows whichever limit is nearer. At 99.9 % of the buckling load that
      // is 1 / 0.999, although yielding is more than sixty times away.
      expect(values.safety_factor).toBe(Math.min(values.yield_factor!, values.buckling_factor!));
    }
  });

  test("self weight hangs half of each bar on its ends", () => {
    // The lesson load is taken away, so the supports carry nothing but the bars.
    const { values } = analyzeTruss({ ...triangle, loads: [], selfWeight: true, gravity: 10 });
    // 14.13 kg × 10 m/s² = 141.3 N. The triangle is symmetric, so each foot carries 70.65 N.
    const weight = 7850 * 1e-4 * 18 * 10;
    expect(values["reaction_y:left"]).toBeCloseTo(weight / 2, 6);
    expect(values["reaction_y:right"]).toBeCloseTo(weight / 2, 6);
  });

  test("a drawing enlarges the displacements to a round factor", () => {
    // a 2 m bar shows 0.1 m: the factor is that over the tip's move F·L / (E·A)
    const scaleFor = (raw: number) =>
      analyzeTruss(strut(((0.1 / raw) * 200e9 * 1e-4) / 2)).report.deformationScale;
    // Factors go down to the next 1, 2 or 5 times a power of ten: 37 becomes 20 and 1999 becomes
    // 1000. The row 5.0001 keeps clear of the step at 5, where a rounding error could give 2. Zero
    // skips the helper, which would divide by it.
    expect([37, 0.37, 5.0001, 1999, 0].map(raw => (raw ? scaleFor(raw) : 0))).toEqual([
      20, 0.2, 5, 1000, 0,
    ]);
    // Without a load nothing moves, and no factor could make that visible, so the scale is 0 and
    // not infinite.
    expect(analyzeTruss(strut(0)).report.deformationScale).toBe(0);
  });

  test("every node of a random truss is in balance", () => {
    // The seeds are fixed, so a failure can be repeated, and the message below names its seed.
    for (let seed = 1; seed <= 60; seed++) {
      const design = grownTruss(seed);
      const { values } = analyzeTruss(design);
      const places = new Map(design.nodes.map(node => [node.id, node]));
      // Each sum starts with the reaction at its node. Loads and bar forces are added after that,
      // and a node in balance ends near zero.
      const sums = new Map(
        design.nodes.map(({ id }) => [
          id,
          [values[`reaction_x:${id}`]!, values[`reaction_y:${id}`]!],
        ]),
      );
      const push = (node: string, fx: number, fy: number) => {
        const sum = sums.get(node)!;
        sum[0]! += fx;
        sum[1]! += fy;
      };
      for (const { node, fx, fy } of design.loads) push(node, fx, fy);
      for (const { id, a, b } of design.members) {
        const [from, to] = [places.get(a)!, places.get(b)!];
        // The force per metre of bar, so that multiplying by the difference in x or y gives the
        // component. For 1000 N in a bar that runs 3 m across and 4 m up, it is 200, giving 600 N
        // and 800 N.
        const pull = values[`force:${id}`]! / Math.hypot(to.x - from.x, to.y - from.y);
        // A pulled bar draws its first node towards the second and the second towards the first.
        // For a pushed bar `pull` is negative and both directions turn round.
        push(a, pull * (to.x - from.x), pull * (to.y - from.y));
        push(b, pull * (from.x - to.x), pull * (from.y - to.y));
      }
      // The largest leftover component at a node, in newtons. Absolute values are needed, or a
      // large negative error would pass.
      const worst = Math.max(...[...sums.values()].flat().map(Math.abs));
      expect(worst, `seed ${seed}`).toBeLessThan(1e-4);
    }
  });

  test("a truss that can move is refused by node and direction", () => {
    const [left, right] = triangle.supports;
    // Rollers hold their nodes only up and down, so on two of them the whole triangle can slide
    // sideways.
    const rollers = [{ ...left!, type: "roller" as const }, right!];
    // Each row names the node and the axis that the refusal must give. In the straight line the
    // middle node can move up at first without stretching either bar. The steep legs have 4 × 2 =
    // 8 possible movements against 3 bars and 4 held directions. There the top bar moves three
    // times as far sideways as up or down, so the reason must say x. The stray node belongs to no
    // bar and needs no axis.
    const cases: [string, StructureDesign, object][] = [
      ["on two rollers", { ...triangle, supports: rollers }, { node: "top", dir: "x" }],
      ["not held at all", { ...triangle, supports: [] }, { node: "right", dir: "y" }],
      [
        "hanging from a straight line",
        designOf({
          nodes: [0, 1, 2].map(x => ({ id: `n${x}`, x, y: 0 })),
          members: [bar("a", "n0", "n1"), bar("b", "n1", "n2")],
          supports: [
            { node: "n0", type: "pin" },
            { node: "n2", type: "pin" },
          ],
        }),
        { node: "n1", dir: "y" },
      ],
      [
        "leaning over on steep legs",
        designOf({
          nodes: [
            { id: "a", x: 0, y: 0 },
            { id: "b", x: 4, y: 0 },
            { id: "c", x: 1, y: 3 },
            { id: "d", x: 3, y: 3 },
          ],
          members: [bar("l", "a", "c"), bar("top", "c", "d"), bar("r", "d", "b")],
          supports: [
            { node: "a", type: "pin" },
            { node: "b", type: "pin" },
          ],
        }),
        { node: "d", dir: "x" },
      ],
      [
        "with a stray node",
        { ...triangle, nodes: [...triangle.nodes, { id: "stray", x: 1, y: 1 }] },
        { node: "stray" },
      ],
    ];
    for (const [name, design, instability] of cases) {
      // The path must carry the node's place in the design, which is looked up here by id: the
      // stray node, added last, gives 3.
      const index = design.nodes.findIndex(
        ({ id }) => id === (instability as { node: string }).node,
      );
      const message = refusal(() => structureRules.solvable(design));
      expect(message, name).toMatch(/^unstable_structure: /);
      expect(message, name).toContain(`[design/nodes/${index}]`);
      expect(
        reasonOf(() => structureRules.solvable(design)),
        name,
      ).toMatchObject(instability);
    }
  });

  test("a truss close to a mechanism is right or refused", () => {
    // two bars that meet at a shallow angle hold P with P / (2·sin) each
    for (let sag = 1; sag > 1e-8; sag /= 4) {
      const design = designOf({
        nodes: [
          { id: "a", x: -1, y: 0 },
          { id: "b", x: 1, y: 0 },
          { id: "low", x: 0, y: -sag },
        ],
        members: [bar("l", "a", "low"), bar("r", "low", "b", 5000)],
        supports: [
          { node: "a", type: "pin" },
          { node: "b", type: "pin" },
        ],
        loads: [{ node: "low", fx: 0, fy: -100 }],
      });
      // Half the load divided by the sine of the bar's angle, sag / hypot(1, sag). A sag of 1
      // gives 70.7 N and a sag of 1/4 gives 206 N. The bars' areas differ fifty times, yet both
      // carry this same force.
      const force = (100 * Math.hypot(1, sag)) / (2 * sag);
      const result = refusal(() => {
        const { values } = analyzeTruss(design);
        expect(Math.abs(values["force:l"]! / force - 1), `sag ${sag}`).toBeLessThan(1e-4);
        expect(Math.abs(values["force:r"]! / force - 1), `sag ${sag}`).toBeLessThan(1e-4);
      });
      // Either outcome is right, but a wrong force is not. If an `expect` above fails, `refusal`
      // returns its text, which matches neither pattern, so the test still fails.
      expect(result).toMatch(/^accepted|^unstable_structure: .*'low' can move up and down/);
    }
    // These loads are still finite numbers, but the analysis must answer with a numerical failure
    // instead of handing back unusable values.
    for (const fy of [-1e300, -1e308]) {
      const endless = { ...triangle, loads: [{ node: "top", fx: 0, fy }] };
      expect(refusal(() => analyzeTruss(endless))).toMatch(/^numerical_failure: /);
    }
  });
});

describe("structure rules", () => {
  test("a faulty design is refused with its first fault", () => {
    const { nodes, members, supports } = triangle;
    // A row often breaks more than it names. Replacing the nodes by one faulty node also leaves
    // the members without their ends, but nodes are checked before members, so the node is
    // reported. The id `constructor` makes sure that a name every object inherits does not pass
    // for an existing node. The bar from `right` to `left` repeats the base in reverse, which
    // counts as the same pair.
    const cases: [string, object][] = [
      ["invalid_design: the design is not a structure [design/kind]", { kind: "pcb" }],
      ["invalid_design: 'loads' must be a list [design/loads]", { loads: undefined }],
      [
        "limit_exceeded: more than 8 materials [design/materials]",
        { materials: Array(9).fill(steel) },
      ],
      ["invalid_design: gravity must be a number >= 0 [design/gravity]", { gravity: -1 }],
      [
        "invalid_design: material ids must be unique [design/materials/1]",
        { materials: [steel, steel] },
      ],
      [
        "invalid_design: material 'steel' needs positive E, density and yield [design/materials/0]",
        { materials: [{ ...steel, yield: 0 }] },
      ],
      ["invalid_design: node ids must be unique [design/nodes/0]", { nodes: [null] }],
      [
        "invalid_design: node 'left' needs finite x and y [design/nodes/0]",
        { nodes: [{ id: "left", x: 0 }] },
      ],
      [
        "limit_exceeded: node 'left' is more than 1000 m away [design/nodes/0]",
        { nodes: [{ id: "left", x: 0, y: 1001 }] },
      ],
      [
        "invalid_design: member 'm' must join two different existing nodes [design/members/0]",
        { members: [bar("m", "left", "left")] },
      ],
      [
        "invalid_design: member 'm' must join two different existing nodes [design/members/0]",
        { members: [bar("m", "left", "constructor")] },
      ],
      [
        "invalid_design: member 'm': material 'wood' does not exist [design/members/0/material]",
        { members: [{ ...bar("m", "left", "top"), material: "wood" }] },
      ],
      [
        "invalid_design: member 'm' needs a positive area [design/members/0/area]",
        { members: [bar("m", "left", "top", 0)] },
      ],
      [
        "invalid_design: member 'm' has zero length [design/members/0]",
        { nodes: [...nodes, { id: "twin", x: 0, y: 0 }], members: [bar("m", "left", "twin")] },
      ],
      [
        "invalid_design: two members join nodes 'right' and 'left' [design/members/3]",
        { members: [...members, bar("m", "right", "left")] },
      ],
      [
        "invalid_design: a support names node 'up' that does not exist [design/supports/0]",
        { supports: [{ node: "up", type: "pin" }] },
      ],
      [
        "invalid_design: node 'left' has two supports [design/supports/2]",
        { supports: [...supports, supports[0]] },
      ],
      [
        "invalid_design: a support is a pin, a roller or a guide [design/supports/0/type]",
        { supports: [{ node: "left", type: "glue" }] },
      ],
      [
        "invalid_design: a load names node 'up' that does not exist [design/loads/0]",
        { loads: [{ node: "up", fx: 0, fy: 0 }] },
      ],
      [
        "invalid_design: a load needs finite fx and fy (N) [design/loads/0]",
        { loads: [{ node: "top", fx: 0 }] },
      ],
    ];
    for (const [message, change] of cases) {
      // The change replaces whole members of the good triangle, and the cast lets through values
      // that the type forbids.
      const design = { ...triangle, ...change } as StructureDesign;
      expect(refusal(() => structureRules.validate(design))).toBe(message);
    }
  });

  test("a value has a unit only where the design has what it names", () => {
    const unit = (key: string) => structureRules.value(triangle, key)?.unit ?? null;
    // `mass:top` has no unit because mass belongs to the whole design, and `force:top` has none
    // because `top` is a node. `dx` lacks the id it needs, and `constructor` must not be found
    // among inherited names.
    const cases = {
      max_stress: "MPa",
      "dx:top": "mm",
      "elongation:base": "mm",
      "mass:top": null,
      "dx:base": null,
      "force:top": null,
      dx: null,
      "mass:": null,
      constructor: null,
    };
    for (const [key, expected] of Object.entries(cases)) expect(unit(key), key).toBe(expected);
    // every value that the engine reports has a unit
    for (const key of Object.keys(analyzeTruss(triangle).values))
      expect(unit(key), key).not.toBeNull();
  });

  test("an edit stays within the task", () => {
    const wood = { ...steel, id: "wood" };
    // The second material is used by no bar. It is there so that a change to it can be offered or
    // refused.
    const lesson = { ...triangle, materials: [steel, wood] };
    const [base, rise, fall] = triangle.members as [
      ReturnType<typeof bar>,
      ReturnType<typeof bar>,
      ReturnType<typeof bar>,
    ];
    const [left, right, top] = triangle.nodes as [
      { id: string; x: number; y: number },
      object,
      { id: string; x: number; y: number },
    ];
    // The height stays at 1, so only `x` decides whether the new node is inside an area that ends
    // at 2.
    const withNode = (x: number) => ({ nodes: [...lesson.nodes, { id: "new", x, y: 1 }] });
    // Each row holds the learner's change, the task's options and the messages expected in order.
    // 2 + 1e-10 still counts as inside the area, and 2 + 1e-8 does not. The bars `x` and `y`
    // double an existing one without a message about it, since that is left to validation.
    // Supports in reverse order are no change at all.
    const cases: [Partial<StructureDesign>, Partial<StructureEditorOptions>, string[]][] = [
      [
        { gravity: 5, materials: [steel] },
        {},
        [
          "'materials' cannot be changed in the editor",
          "'gravity' cannot be changed in the editor",
        ],
      ],
      [{ nodes: [left, right, { ...top, y: 4 }] as never }, { operations: ["move_node"] }, []],
      [
        { nodes: [left, right, { ...top, y: 4 }] as never },
        { operations: ["move_node"], fixedNodes: ["top"] },
        ["node 'top' cannot be moved"],
      ],
      [{ nodes: [left, right] as never }, {}, ["node 'top' cannot be removed"]],
      [
        { nodes: [...withNode(1).nodes, { id: "newer", x: 2, y: 2 }] },
        {},
        ["adding nodes is not part of this task"],
      ],
      [withNode(2 + 1e-10), { operations: ["add_node"], area: [0, 0, 2, 2] }, []],
      [
        withNode(2 + 1e-8),
        { operations: ["add_node"], area: [0, 0, 2, 2], maxNodes: 3 },
        ["node 'new' is outside the building area", "more nodes than the task allows"],
      ],
      [{ members: [{ ...base, a: base.b, b: base.a }, rise, fall] }, {}, []],
      [
        { members: [{ ...base, b: "top" }, rise] },
        {},
        ["member 'base' keeps its nodes", "member 'fall' cannot be removed"],
      ],
      [
        { members: [{ ...base, material: "wood", area: 50 }, rise, fall] },
        {},
        [
          "member 'base': this material change is not allowed",
          "member 'base': this area change is not allowed",
        ],
      ],
      [
        { members: [{ ...base, material: "wood", area: 50 + 1e-10 }, rise, fall] },
        { operations: ["material", "area"], areas: [50] },
        [],
      ],
      [
        { members: [{ ...base, material: "wood" }, rise, fall] },
        { operations: ["material"], materials: ["steel"] },
        ["member 'base': this material change is not allowed"],
      ],
      [
        { members: [base, rise, fall, bar("x", "left", "top"), bar("y", "left", "top")] },
        {},
        Array(2).fill("adding members is not part of this task"),
      ],
      [
        { members: [base, rise, fall, bar("x", "left", "top")] },
        { operations: ["add_member"], materials: [], areas: [50], maxMembers: 3 },
        [
          "member 'x' uses a material the task does not offer",
          "member 'x' has an area the task does not offer",
          "more members than the task allows",
        ],
      ],
      [{ supports: [...lesson.supports].reverse() }, {}, []],
      [
        { supports: [{ node: "top", type: "pin" }] },
        { operations: ["support"], supportTypes: ["roller"] },
        ["supports cannot be changed this way in this task"],
      ],
      [
        { supports: [{ node: "top", type: "pin" }] },
        { operations: ["support"], supportTypes: ["pin"] },
        [],
      ],
      [
        { loads: [{ node: "left", fx: 0, fy: -1200 }] },
        { operations: ["load"], loads: [{ fx: 0, fy: -1200 }] },
        [],
      ],
      [
        { loads: [{ node: "left", fx: 0, fy: -1300 }] },
        { operations: ["load"], loads: [{ fx: 0, fy: -1200 }] },
        ["loads cannot be changed this way in this task"],
      ],
    ];
    // Without options in the row no operation is allowed, so a row that expects no problems shows
    // either a permission at work or a change that does not count as one.
    for (const [change, task, problems] of cases) {
      expect(
        messagesOf(
          structureRules.editProblems(
            lesson,
            { ...lesson, ...change },
            { operations: [], ...task },
          ),
        ),
      ).toEqual(problems);
    }
  });

  test("the schema takes references where numbers may follow a parameter", () => {
    const schema = documentSchema("test", "test", ref("structure"), {
      ...shared,
      ...structureDefinitions,
    });
    const errors = (design: object) => validateJson(design, schema).length;
    // Stands for a number that is worked out later from a parameter, so the schema has to accept
    // this object where a coordinate is expected.
    const height = { $param: "height", scale: 2 };
    // The members still name the triangle's nodes, which are gone here, and the schema does not
    // mind. Whether references exist is checked elsewhere, by `checkReferences` and `validate`.
    expect(
      errors({
        ...triangle,
        nodes: [
          { id: "a", x: height, y: 0 },
          { id: "b", x: 0, y: 1 },
        ],
      }),
    ).toBe(0);
    // A single node is too few for the schema, a gravity of 31 is out of its range, and a member
    // it does not know is refused instead of ignored.
    expect(errors({ ...triangle, nodes: triangle.nodes.slice(1, 2) })).toBeGreaterThan(0);
    expect(errors({ ...triangle, gravity: 31 })).toBeGreaterThan(0);
    expect(errors({ ...triangle, colour: "red" })).toBeGreaterThan(0);
  });
});

describe("structures engine", () => {
  // Each call builds a new registry and engine, so tests share no state. The registry is sealed
  // before an engine is created, and the requested feature has to be one that the engine's
  // descriptor lists.
  const create = () =>
    new EngineRegistry()
      .register("vornalis.structures", () => new StructuresEngine())
      .seal()
      .create({
        id: "vornalis.structures",
        min: "0.1.0",
        maxExclusive: "0.2.0",
        features: ["yield"],
      }).client;
  const payload = (design: object, integrator = "static") => ({
    packId: "p",
    packSha256: "0",
    parameters: {},
    design,
    determinism: {
      fixedTimestep: 0.5,
      integrator,
      solverIterations: 1,
      seed: 0,
      precision: "float64",
    },
  });

  test("the answer stands from init on, and a snapshot belongs to its design", () => {
    const client = create();
    const ready = client.call<Record<string, unknown>>("init", payload(triangle), "ready");
    // Checks the names and order of the members, so an addition to the answer shows up here.
    expect(Object.keys(ready)).toEqual(["bodyCount", "tick", "values", "design"]);
    const state = client.call<Record<string, unknown>>("step", { ticks: 3 }, "state");
    // Three ticks of 0.5 s make 1.5 s. Time passes, but the values and the design are those of
    // `init`, since stepping does not solve again.
    expect(state).toEqual({ tick: 3, time: 1.5, values: ready.values, design: ready.design });
    const snapshot = client.call<object>("snapshot", {}, "snapshotData");
    // The snapshot was taken at tick 3 and this step goes on to 4. After the restore one more step
    // must give 4 again. Had the restore done nothing, it would give 5.
    client.call("step", { ticks: 1 }, "state");
    client.call("restore", snapshot, "ok");
    expect(client.call<{ tick: number }>("step", { ticks: 1 }, "state").tick).toBe(4);

    // A second `init` on the same client replaces the triangle by another structure, to which the
    // earlier snapshot no longer fits.
    client.call("init", payload(strut(1)), "ready");
    expect(() => client.call("restore", snapshot, "ok")).toThrow(
      "snapshot does not belong to this structure [data]",
    );
  });

  test("the client's refusal still names the loose node", () => {
    const client = create();
    // Only the roller is left, so nothing holds the triangle sideways.
    const design = { ...triangle, supports: triangle.supports.slice(1) };
    try {
      client.call("init", payload(design), "ready");
      // If `init` is accepted, this throws into the `catch` below, where the check of the code
      // fails. The test therefore cannot pass by accident.
      expect.unreachable();
    } catch (thrown) {
      expect((thrown as VornError).code).toBe("ENGINE_UNSTABLE_STRUCTURE");
      // The reason must survive the way from the engine's error to the client's, because the code
      // alone does not tell what can move.
      expect((thrown as VornError).why).toMatchObject({ reason: "canMove", dir: "x" });
    }
    // The integrator is refused at `init`, with a good design, and the path points at the setting
    // and not at the design.
    expect(() => client.call("init", payload(triangle, "discrete"), "ready")).toThrow(
      "a truss analysis is static: integrator 'static' [determinism/integrator]",
    );
  });
});
