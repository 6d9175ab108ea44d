/*
 * Tests the optics engine from the outside, through whole runs and through the rules that validate
 * designs, look up values and judge edits. Small builders put a lamp, lenses, mirrors and glass on
 * a bench of 100 by 100 cm, mostly centred on y = 50 so that results can be worked out by hand.
 * Closed formulas come first, then rays that stop or never leave, then properties over seeded
 * random benches, and last refusals, value names and edits.
 */
import { describe, expect, test } from "vitest";
import { DesignRun, messagesOf, refusalOf, seededRandom } from "../../testing/designRuns.ts";
import type { OpticsDesign, OpticsLens, OpticsMedium, OpticsSource } from "./document.ts";
import type { OpticsEditorOptions } from "./editing.ts";
import { OpticsEngine } from "./engine.ts";
import type { OpticsReport } from "./readings.ts";
import { opticsRules } from "./rules.ts";

const glass = { id: "glass", n: 1.5 };
/**
 * The lamp stands at x = 10 and shines to the right. `more` is spread last, so it can replace any
 * of these members, even the id.
 */
const ray = (y: number, angle = 0, more: Partial<OpticsSource> = {}): OpticsSource => ({
  id: "lamp",
  type: "ray",
  x: 10,
  y,
  angle,
  ...more,
});
/**
 * The beam is centred on y = 50, with its width measured across it.
 */
const beam = (rays: number, width = 4, more: Partial<OpticsSource> = {}): OpticsSource =>
  ray(50, 0, { type: "beam", rays, width, ...more });
/**
 * A vertical element centred on y = 50. With the default length it reaches from y = 40 to 60.
 */
const upright = (id: string, x: number, length = 20) => ({ id, x, y: 50, angle: 90, length });
const lens = (focal: number): OpticsLens => ({ ...upright("lens", 30), focal });
/**
 * `x` is the left side, and the slab reaches from y = 10 to 90.
 */
const slab = (id: string, x: number, w = 10, more: object = {}): OpticsMedium => ({
  id,
  material: "glass",
  shape: "rect",
  x,
  y: 10,
  w,
  h: 80,
  ...more,
});
/**
 * A part replaces the whole list of that name, so giving `sources` removes the default lamp.
 */
const bench = (parts: Partial<OpticsDesign>): OpticsDesign => ({
  schemaVersion: "0.1",
  kind: "optics",
  bench: { width: 100, height: 100 },
  materials: [glass],
  sources: [ray(50)],
  ...parts,
});
const run = (design: OpticsDesign) =>
  new DesignRun<OpticsReport>(new OpticsEngine(), design, "static");
const degrees = Math.PI / 180;

describe("closed forms", () => {
  test("a mirror turned by an angle turns the ray by twice that angle", () => {
    for (const tilt of [0, 7, 30, -20]) {
      const mirror = { ...upright("m", 60), angle: 90 + tilt };
      const { values } = run(bench({ mirrors: [mirror] }));
      // A mirror along 90 + tilt sends a ray of direction 0 to 180 + 2 · tilt, which is expected
      // between -180 and 180: a tilt of 30 gives 240, so -120, and a tilt of -20 gives 140.
      const turned = tilt > 0 ? 2 * tilt - 180 : 180 + 2 * tilt;
      expect(values["exit_angle:lamp"]).toBeCloseTo(turned, 6);
      expect(values["incidence:m"]).toBe(Math.abs(tilt));
      expect(values["outgoing:m"]).toBe(Math.abs(tilt));
    }
  });

  test("a parallel slab shifts the ray sideways and keeps its direction", () => {
    const angle = 35;
    const { values } = run(bench({ sources: [ray(20, angle)], media: [slab("pane", 40)] }));
    // Snell's law from air into glass: sin 35° / 1.5 = 0.382, so about 22.5° inside the pane.
    const refracted = Math.asin(Math.sin(angle * degrees) / 1.5);
    expect(values).toMatchObject({
      "events:pane": 2,
      "incidence:pane": angle,
      tir_count: 0,
      "critical_angle:pane": 41.810314896,
    });
    expect(values["outgoing:pane"]).toBeCloseTo(refracted / degrees, 8);
    expect(values["exit_angle:lamp"]).toBeCloseTo(angle, 6);
    // From x = 10 to the border at 100 the ray crosses 80 cm of air and 10 cm of glass. It rises
    // about 56.0 + 4.1 cm and leaves at y = 80.2, still below the top edge.
    const rise = 80 * Math.tan(angle * degrees) + 10 * Math.tan(refracted);
    expect(values["end_y:lamp"]).toBeCloseTo(20 + rise, 8);
  });

  test("light in glass beyond the critical angle is thrown back", () => {
    // The lamp stands inside the rod, which spans x = 40 to 50, so the ray meets the right side at
    // its own angle. The critical angle, asin(1 / 1.5) = 41.81°, lies between the two angles
    // tried.
    const inside = (angle: number) =>
      run(bench({ sources: [ray(50, angle, { x: 45 })], media: [slab("rod", 40)] })).values;
    expect(inside(41.8)["tir:rod"]).toBe(0);
    expect(inside(41.82)).toMatchObject({ "incidence:rod": 41.82, "outgoing:rod": 41.82 });
    expect(inside(41.82)["tir:rod"]).toBeGreaterThan(0);
  });

  test("a lens images as its formula says", () => {
    // The outermost rays run 2 cm off the axis and meet 10 cm behind the lens at x = 30. That
    // gives the focus at 40 and the largest deflection, atan(2 / 10) = 11.31°.
    const focused = run(bench({ sources: [beam(5)], lenses: [lens(10)] })).values;
    expect(focused).toMatchObject({
      "focus_x:lamp": 40,
      "focus_y:lamp": 50,
      "deflection:lens": 11.309932474,
    });
    expect(focused["focus_spread:lamp"]).toBeLessThan(1e-8);
    // Behind a diverging lens the rays only seem to come from a point, 10 cm in front of it at x =
    // 20.
    const spread = run(bench({ sources: [beam(4)], lenses: [lens(-10)] })).values;
    expect(spread["focus_x:lamp"]).toBeCloseTo(20, 6);
    // 1/60 + 1/30 = 1/20, so the image of a point off the axis is half as far off on the other side
    const point = ray(53, 0, { x: 0, type: "point", rays: 6, spread: 10 });
    const image = run(
      bench({ sources: [point], lenses: [{ ...upright("lens", 60, 40), focal: 20 }] }),
    ).values;
    expect(image["focus_x:lamp"]).toBeCloseTo(90, 6);
    expect(image["focus_y:lamp"]).toBeCloseTo(48.5, 6);
  });
});

test("rays end on screens and blocks, pass gaps and are caught between mirrors", () => {
  // The four beam rays run at y = 47, 49, 51 and 53. The gap lets through 48.5 to 51.5, so the
  // inner two reach the screen, 2 cm below its centre and at its centre. The trapped ray at y = 90
  // passes above the slit and bounces between the two mirrors.
  const design = bench({
    sources: [beam(4, 6), ray(90, 0, { id: "trapped" })],
    blocks: [{ ...upright("slit", 50), gap: 3 }],
    screens: [{ ...upright("screen", 80), y: 51 }],
    mirrors: [
      { ...upright("left", 5), y: 90, length: 10 },
      { ...upright("right", 70), y: 90, length: 10 },
    ],
  });
  const { values, report } = run(design);
  expect(values).toMatchObject({
    rays: 5,
    rays_lost: 0,
    rays_absorbed: 4,
    rays_limited: 1,
    "hits:screen": 2,
    "hit:screen": 1,
    "spot_center:screen": -1,
    "spot_width:screen": 2,
    "hit_angle:screen": 0,
    // the third of four
    "path_length:lamp": 70,
    "events:left": 32,
  });
  // Nothing bends the beam, so its rays stay parallel and have no common point.
  expect(values).not.toHaveProperty("focus_x:lamp");
  expect(report.rays.map(({ end, target }) => [end, target])).toEqual([
    ["block", "slit"],
    ["screen", "screen"],
    ["screen", "screen"],
    ["block", "slit"],
    ["limit", undefined],
  ]);
  // The starting point and one for each of the 64 surfaces met. The right mirror comes first and
  // they alternate, so the left one counts 32.
  expect(report.rays[4]!.points).toHaveLength(65);
  expect(report.hits).toEqual({ screen: [-2, 0] });
  expect(report.marks.screen).toEqual({ x: 80, y: 49, nx: -1, ny: 0, incidence: 0, outgoing: 0 });
});

test("a ray into a corner is thrown back like its neighbours", () => {
  const ends = (parts: Partial<OpticsDesign>) =>
    run(bench(parts)).report.rays.map(({ points }) => points.at(-1));
  const length = Math.hypot(10, 10);
  // Both mirrors end at (15, 50) and stand at right angles, and the ray heads exactly for that
  // shared end. Rays just beside it are reflected twice and return parallel, so this one must too.
  const mirrors = [
    { id: "low", x: 20, y: 45, angle: 135, length },
    { id: "high", x: 20, y: 55, angle: 45, length },
  ];
  const sources = [ray(50, 180, { x: 50 })];
  expect(ends({ mirrors, sources })).toEqual([[100, 50]]);

  const points: [number, number][] = [
    [50, 40],
    [60, 50],
    [50, 60],
  ];
  // The ray enters through the flat side at x = 50 and meets the right-angled tip at (60, 50).
  // Both sides there are struck at 45°, beyond the critical angle, so the light turns back to the
  // left border.
  const prism: OpticsMedium = { id: "p", material: "glass", shape: "polygon", points };
  expect(ends({ media: [prism] })).toEqual([[0, 50]]);
});

test("no light leaves a closed room of mirrors", () => {
  const random = seededRandom(5);
  for (let room = 0; room < 300; room++) {
    // Four mirrors form a square room with 10 to 25 cm from its centre to each wall, tilted in
    // steps of 15°.
    const [half, tilt] = [10 + Math.floor(random() * 4) * 5, Math.floor(random() * 4) * 15];
    const mirrors = [0, 90, 180, 270].map(turn => {
      const [x, y] = [Math.cos((turn + tilt) * degrees), Math.sin((turn + tilt) * degrees)];
      const place = { x: 50 + half * x, y: 50 + half * y };
      return { id: `m${turn}`, ...place, angle: (turn + tilt + 90) % 180, length: 2 * half };
    });
    // At most 5 cm off the centre along each axis, so the lamp is inside even the smallest room.
    // The coarse steps for place and angle make rays that run exactly into corners likely, where a
    // gap would show.
    const [x, y] = [0, 0].map(() => 50 + Math.floor(random() * 3 - 1) * 5);
    const lamp = ray(y!, Math.floor(random() * 24) * 15, { x: x! });
    const { report } = run(bench({ mirrors, sources: [lamp] }));
    expect(report.rays[0]?.end, JSON.stringify({ half, tilt, lamp })).toBe("limit");
  }
});

test("every ray through random glass takes the same way back", () => {
  const random = seededRandom(11);
  let bent = 0;
  for (let round = 0; round < 100; round++) {
    const media = [slab("a", 24, 12), slab("b", 55, 14)].map(medium => ({
      ...medium,
      h: 30 + random() * 20,
      y: 30,
      angle: random() * 30 - 15,
    }));
    const lenses = [{ ...lens(15 + random() * 30), x: 85, length: 60 }];
    const design = bench({ media, lenses, sources: [ray(40 + random() * 20, random() * 20 - 10)] });
    const there = run(design);
    // The last two points give the final stretch. The second ray starts at its end and looks back
    // along it.
    const [before, end] = there.report.rays[0]!.points.slice(-2) as [number, number][];
    const angle = Math.atan2(before![1] - end![1], before![0] - end![0]) / degrees;
    const back = run({ ...design, sources: [ray(end![1], angle, { x: end![0] })] });
    const way = back.report.rays[0]!.points;
    // More than four points means at least three surfaces between start and end, so the ray went
    // through glass and not just the lens. The count at the end keeps the test from passing on
    // rays that miss it.
    bent += way.length > 4 ? 1 : 0;
    // the first ray began inside the bench, the second goes on to its border
    for (const [i, [x, y]] of there.report.rays[0]!.points.slice(1).reverse().entries()) {
      expect(way[i]![0]).toBeCloseTo(x, 4);
      expect(way[i]![1]).toBeCloseTo(y, 4);
    }
  }
  expect(bent).toBeGreaterThan(50);
});

test("steps only count time", () => {
  const traced = run(bench({ lenses: [lens(10)] }));
  const { values, report } = traced;
  traced.step(2000);
  // Compared with the values and report taken before stepping, so nothing may be traced
  // differently afterwards.
  expect([traced.values, traced.report]).toEqual([values, report]);
  expect(traced.client.call("snapshot", {}, "snapshotData")).toMatchObject({ tick: 2000 });
});

describe("refusals", () => {
  const corners = (...points: [number, number][]) =>
    bench({ media: [{ id: "m", material: "glass", shape: "polygon", points }] });
  const square = (side: number) => corners([0, 0], [side, 0], [side, 100], [0, 100]);
  // Several rows sit right at a limit: 8 sources of 8 rays make 64, while 5 of 13 make 65, one too
  // many. The material 'constructor' is a name that plain objects inherit, so a careless lookup
  // would find something under it.
  test.each<[object, string]>([
    [bench({ sources: Array.from({ length: 8 }, (_, i) => beam(8, 4, { id: `s${i}` })) }), ""],
    [
      bench({ sources: Array.from({ length: 5 }, (_, i) => beam(13, 4, { id: `s${i}` })) }),
      "limit_exceeded | more than 64 rays | design/sources",
    ],
    [
      bench({ sources: [beam(17)] }),
      "limit_exceeded | source 'lamp': 1 to 16 rays | design/sources/0/rays",
    ],
    [
      bench({ sources: [beam(2.5)] }),
      "invalid_design | source 'lamp': 1 to 16 rays | design/sources/0/rays",
    ],
    [bench({ sources: [ray(50, 0, { rays: 99 })] }), ""],
    [
      bench({ bench: { width: 1001, height: 10 } }),
      "invalid_design | the bench is at most 1000 cm on each side | design/bench",
    ],
    [
      bench({ lenses: [lens(0.5)] }),
      "invalid_design | lens 'lens': focal length 1 to 1000 cm (negative: a diverging lens) | design/lenses/0/focal",
    ],
    [
      bench({ blocks: [{ ...upright("b", 40), gap: 20 }] }),
      "invalid_design | block 'b': the gap is shorter than the block | design/blocks/0/gap",
    ],
    [
      bench({ mirrors: [{ ...upright("lamp", 40) }] }),
      "invalid_design | ids must be unique names (a-z, 0-9, _) | design/mirrors/0",
    ],
    [square(100), ""],
    [
      square(100 + 2e-9),
      "invalid_design | medium 'm': 3 to 16 corners on the bench | design/media/0/points",
    ],
    [
      corners([0, 0], [10, 10], [10, 0], [0, 10]),
      "invalid_design | medium 'm': its edges cross each other | design/media/0",
    ],
    [bench({ media: [slab("a", 10), slab("b", 20.001)] }), ""],
    [
      bench({ media: [slab("a", 10, 50), slab("b", 20)] }),
      "invalid_design | media 'a' and 'b' overlap: a point would be in two materials | design/media/1",
    ],
    [
      bench({ media: [slab("a", 10, 10, { material: "constructor" })] }),
      "invalid_design | medium 'a': material 'constructor' does not exist | design/media/0/material",
    ],
  ])("%#", (design, refusal) => {
    expect(refusalOf(() => opticsRules.validate(design as OpticsDesign))).toBe(refusal);
  });
});

test("the value lookup knows what the engine reports", () => {
  // The middle ray passes the lens and the pane straight, returns from the mirror along y = 50 and
  // reaches the screen behind the lamp, so the screen has a hit to report.
  const design = bench({
    sources: [beam(3)],
    lenses: [lens(20)],
    mirrors: [upright("mirror", 90)],
    media: [slab("pane", 60)],
    screens: [upright("screen", 5)],
  });
  const reported = Object.keys(run(design).values);
  const names = new Set(reported.map(key => key.split(":")[0]!));
  const ids = ["lamp", "lens", "mirror", "pane", "screen", "nobody"];
  // Every reported name is tried alone and with every id, including one that isn't on the bench.
  // The lookup must accept exactly the reported keys, no more and no fewer.
  const keys = [...names].flatMap(name => [name, ...ids.map(id => `${name}:${id}`)]);
  const known = keys.filter(key => opticsRules.value(design, key));
  expect(known.sort()).toEqual(reported.sort());
});

describe("edits", () => {
  const lesson = bench({
    lenses: [lens(20)],
    mirrors: [upright("fixed", 60), upright("free", 70)],
    media: [slab("pane", 80)],
  });
  // Turning and adding lenses are left out on purpose of the offered operations, and the area
  // spans x = 50 to 75. The lens at x = 30 and the pane at 80 already stand outside it.
  const task: OpticsEditorOptions = {
    operations: ["move", "focal", "add_mirror", "delete"],
    fixed: ["fixed"],
    focals: [10],
    mirrorLengths: [20],
    area: [50, 0, 75, 100],
    maxMirrors: 2,
  };
  const [fixed, free] = lesson.mirrors!;
  // Each row holds a name, the changed members and the expected problems in their order. In the
  // third, 'free' may go because deleting is offered, while 'pane' may not, though `fixed` doesn't
  // name it.
  test.each<[string, Partial<OpticsDesign>, string[]]>([
    [
      "a mirror moved, a lens exchanged",
      { mirrors: [fixed!, { ...free!, x: 65 }], lenses: [lens(10)] },
      [],
    ],
    [
      "outside the area, turned",
      { mirrors: [fixed!, { ...free!, x: 80, angle: 0 }] },
      ["'free' cannot be turned", "'free' is outside the working area"],
    ],
    [
      "fixed and immovable things gone",
      { mirrors: [], media: [] },
      ["'fixed' cannot be removed", "'pane' cannot be removed"],
    ],
    [
      "new things",
      {
        mirrors: [fixed!, free!, upright("new", 55, 5)],
        lenses: [lens(20), { ...lens(10), id: "l2" }],
      },
      [
        "mirror 'new' has a length the task does not offer",
        "adding lenses is not part of this task",
        "more mirrors than the task allows",
        "'l2' is outside the working area",
      ],
    ],
    [
      "other members",
      { lenses: [{ ...lens(12), length: 5 }], bench: { width: 90, height: 100 } },
      [
        "'bench' cannot be changed in the editor",
        "'lens': this focal length is not offered",
        "'lens': 'length' cannot be changed in the editor",
      ],
    ],
  ])("%s", (_name, change, problems) => {
    // The change replaces whole lists, so a thing left out of its list counts as removed and one
    // with a new id as added.
    expect(messagesOf(opticsRules.editProblems(lesson, { ...lesson, ...change }, task))).toEqual(
      problems,
    );
  });
});
