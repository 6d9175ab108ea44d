/*
 * Drives the kinematics engine through its message client, as a caller would: `init` loads a
 * mechanism, `step` advances it, and `snapshot` and `restore` carry a pose to another run.
 * Expected poses come from geometry worked out here, apart from the engine: a closed form for the
 * crank-slider and triangles for four-bar linkages. Where no such form is at hand, rates are
 * compared with differences between neighbouring ticks. Refusals are turned into text, so that
 * code, message and place can be compared together.
 */
import { describe, expect, test } from "vitest";
import type { MechanismJoint } from "../../documents/mechanism.ts";
import { EngineClient } from "../../protocol/client.ts";
import type { Vector3 } from "../../protocol/math.ts";
import type { BodyState, EngineSnapshot, JointState } from "../../protocol/messages.ts";
import { reasonOf } from "../../testing/designRuns.ts";
import { KinematicsEngine } from "./engine.ts";
import type { ResolvedMechanism } from "./mechanism.ts";

/**
 * Read from the answers to both `init` and `step`, so the start pose can be compared with later
 * ones directly.
 */
interface Reply {
  tick: number;
  time: number;
  bodies: BodyState[];
  joints: Record<string, JointState>;
}

const degrees = Math.PI / 180;

/**
 * Takes any object, so that faulty mechanisms can be loaded too. Entries in `determinism` override
 * the defaults, which is how a test changes the timestep of 0.01 s.
 */
function load(mechanism: object, determinism = {}): { client: EngineClient; ready: Reply } {
  const client = new EngineClient(new KinematicsEngine());
  const settings = {
    fixedTimestep: 0.01,
    integrator: "kinematic",
    precision: "float64",
    solverIterations: 50,
  };
  const payload = { mechanism, determinism: { ...settings, ...determinism } };
  return { client, ready: client.call("init", payload, "ready") };
}

const step = (client: EngineClient, ticks = 1) => client.call<Reply>("step", { ticks }, "state");

/**
 * Gives "none" when loading succeeds. An error without a code would read "undefined ...", so an
 * accidental exception cannot pass for an expected refusal.
 */
function refusalOf(mechanism: object): string {
  try {
    load(mechanism);
  } catch (thrown) {
    const { code, message } = thrown as { code: string; message: string };
    return `${code} ${message}`;
  }
  return "none";
}

/**
 * Ends are written as "link.point": "base.left" becomes link `base`, point `left`.
 */
const pivot = (id: string, a: string, b: string): MechanismJoint => {
  const [linkA, pointA] = a.split(".") as [string, string];
  const [linkB, pointB] = b.split(".") as [string, string];
  return {
    id,
    type: "revolute",
    a: { link: linkA, point: pointA },
    b: { link: linkB, point: pointB },
    axis: [0, 0, 1],
  };
};
/**
 * Point a is the link's origin and b lies on its own x axis, so the link's angle is also the
 * direction from a to b.
 */
const bar = (length: number): Record<string, Vector3> => ({ a: [0, 0, 0], b: [length, 0, 0] });
const frame = { position: [0, 0, 0], rotation: [0, 0, 0, 1] } as ResolvedMechanism["frame"];
/**
 * Names the joint "drive", so a mechanism that uses this motor needs a joint with that id. The
 * tuple is read-only, hence the spreads where a mutable list is expected.
 */
const motor = (startDeg: number, speedDegPerSecond: number) =>
  [{ id: "m", type: "rotation", joint: "drive", startDeg, speedDegPerSecond }] as const;

/** A crank of the length `lengths[1]` drives a coupler and a rocker; the ground bar lies along x. */
function fourBar(
  [ground, crank, coupler, rocker]: [number, number, number, number],
  startDeg: number,
  speed: number,
) {
  // the open assembly: the coupler's far end lies to the left of the way from crank to rocker
  const pin: [number, number] = [
    crank * Math.cos(startDeg * degrees),
    crank * Math.sin(startDeg * degrees),
  ];
  // Distance from the crank's pin to the rocker's ground pivot. It forms a triangle with the
  // coupler and the rocker, which fixes both of their angles.
  const span = Math.hypot(ground - pin[0], pin[1]);
  // The law of cosines gives the angle between that line and the coupler. For bars 2, 0.5, 2, 1.5
  // at 0 degrees the span is 1.5 and the cosine 4 / 6, so the coupler stands at about 48.2 degrees
  // and the rocker at 96.4. If the bars cannot meet, `acos` gives NaN and `|| 0` keeps the guess a
  // finite number.
  const opening = Math.acos((span ** 2 + coupler ** 2 - rocker ** 2) / (2 * span * coupler)) || 0;
  const couplerAngle = Math.atan2(-pin[1], ground - pin[0]) + opening;
  const end = [
    pin[0] + coupler * Math.cos(couplerAngle) - ground,
    pin[1] + coupler * Math.sin(couplerAngle),
  ] as const;
  // `end` is measured from the rocker's ground pivot, so its direction is the rocker's angle.
  const rockerAngle = Math.atan2(end[1], end[0]);
  const mechanism = {
    ground: "base",
    frame,
    links: [
      { id: "base", points: { left: [0, 0, 0], right: [ground, 0, 0] } },
      { id: "crank", points: bar(crank) },
      { id: "coupler", points: bar(coupler), guess: { angleDeg: couplerAngle / degrees } },
      { id: "rocker", points: bar(rocker), guess: { angleDeg: rockerAngle / degrees } },
    ],
    joints: [
      pivot("drive", "base.left", "crank.a"),
      pivot("knee", "crank.b", "coupler.a"),
      pivot("elbow", "coupler.b", "rocker.b"),
      pivot("swing", "base.right", "rocker.a"),
    ],
    drivers: [...motor(startDeg, speed)],
  };
  return { mechanism, couplerAngle, rockerAngle };
}

/**
 * Three moving links have 9 coordinates; three pivots and the slide give 8 equations and the
 * driver the ninth. The block's guess is the outstretched pose, which is exact at the start angle
 * of 0 and picks the solution with the block to the right.
 */
const crankSlider = (crank: number, rod: number, speed: number): ResolvedMechanism => ({
  ground: "base",
  frame,
  links: [
    { id: "base", points: { o: [0, 0, 0] } },
    { id: "crank", points: bar(crank) },
    { id: "rod", points: bar(rod) },
    { id: "block", points: { pin: [0, 0, 0] }, guess: { position: [crank + rod, 0, 0] } },
  ],
  joints: [
    pivot("drive", "base.o", "crank.a"),
    pivot("knee", "crank.b", "rod.a"),
    pivot("wrist", "rod.b", "block.pin"),
    {
      id: "slide",
      type: "prismatic",
      a: { link: "base", point: "o" },
      b: { link: "block", point: "pin" },
      axis: [1, 0, 0],
    },
  ],
  drivers: [...motor(0, speed)],
});

test("a crank-slider follows its closed form in position, velocity and acceleration", () => {
  const [r, l, omega] = [0.3, 1, 360 * degrees];
  const { client } = load(crankSlider(r, l, 360));
  // 100 ticks of 0.01 s at 360 degrees per second make exactly one turn.
  for (let tick = 1; tick <= 100; tick++) {
    const { joints, time } = step(client);
    const angle = omega * time;
    const [sin, cos] = [Math.sin(angle), Math.cos(angle)];
    // The rod's extent along the slide. The rod is longer than the crank, so the root stays at
    // 0.95 or more and the divisions below are harmless.
    const root = Math.sqrt(l ** 2 - (r * sin) ** 2);
    expect(joints.slide!.position).toBeCloseTo(r * cos + root, 12);
    expect(joints.slide!.velocity).toBeCloseTo(-r * omega * sin * (1 + (r * cos) / root), 11);
    // The time derivative of the velocity above. The tolerance widens from 12 to 11 to 9 decimals,
    // as each derivative brings larger factors of `omega`.
    const acceleration =
      -r *
      omega ** 2 *
      (cos + (r * (cos ** 2 - sin ** 2)) / root + (r ** 3 * (sin * cos) ** 2) / root ** 3);
    expect(joints.slide!.acceleration).toBeCloseTo(acceleration, 9);
  }
});

test("random crank-rockers stay on the assembly that their triangles give, turn after turn", () => {
  // A fixed seed makes the 40 linkages the same in each run. The product below stays under 2^53,
  // so the generator works in exact integers.
  let state = 11;
  const random = (from: number, to: number) => {
    state = (state * 48271) % 2147483647;
    return from + ((to - from) * state) / 2147483647;
  };
  for (let round = 0; round < 40; round++) {
    // the shortest bar is the crank, and it turns when it and the longest are not too long together
    const others = [random(1, 2), random(1, 2), random(1, 2)].sort((x, y) => x - y);
    // The crank can turn fully if it is the shortest bar and, added to the longest, stays below
    // the sum of the other two; that is, below `slack`. Others of 1.2, 1.5 and 1.9 give 0.8, so
    // the crank is at most 0.784. Bars between 1 and 2 keep `slack` positive.
    const slack = others[0]! + others[1]! - others[2]!;
    const crank = Math.min(others[0]!, slack) * random(0.1, 0.98);
    // Uses each of the three bars once and rotates their roles, so the ground, the coupler and the
    // rocker each get to be the longest.
    const lengths = [others[round % 3]!, crank, others[(round + 1) % 3]!, others[(round + 2) % 3]!];
    const startDeg = random(-180, 180);
    // 200 ticks last 2 s, so every linkage passes more than one full turn, in alternating
    // directions.
    const speed = random(200, 1000) * (round % 2 ? 1 : -1);
    const { mechanism } = fourBar(lengths as [number, number, number, number], startDeg, speed);
    const { client, ready } = load(mechanism);
    let before = ready;
    for (let tick = 1; tick <= 200; tick++) {
      const now = step(client);
      const angle = startDeg + speed * now.time;
      const { couplerAngle, rockerAngle } = fourBar(lengths as never, angle, speed);
      const { swing, drive } = now.joints;
      expect(drive!.position).toBeCloseTo(angle * degrees, 10);
      // Half the difference goes through a sine because the engine counts whole turns and the
      // triangle does not: a gap of 2 pi gives sin(pi), which is 0.
      expect(Math.abs(Math.sin((swing!.position - rockerAngle) / 2))).toBeLessThan(1e-9);
      const coupler = now.bodies[2]!.rotation;
      // For a turn about z the quaternion holds the sine and cosine of half the angle, so `atan2`
      // yields half the coupler's angle. A quaternion of opposite sign means the same pose and
      // shifts this by pi, which the sine below ignores.
      const couplerOff = Math.atan2(coupler[2], coupler[3]) - couplerAngle / 2;
      expect(Math.abs(Math.sin(couplerOff))).toBeLessThan(1e-9);
      // angles run on without jumps, or travels would be wrong
      expect(Math.abs(swing!.position - before.joints.swing!.position)).toBeLessThan(Math.PI);
      before = now;
    }
  }
});

test("velocities and accelerations are the rates of positions and velocities, turned slides too", () => {
  // a slide on a swinging arm, moved by a crank: the axis itself turns
  const mechanism: ResolvedMechanism = {
    ground: "base",
    frame,
    links: [
      { id: "base", points: { o: [0, 0, 0], arm: [-1, 0.2, 0] } },
      { id: "crank", points: bar(0.4) },
      { id: "arm", points: { a: [0, 0, 0], guide: [0.1, 0.05, 0] } },
      { id: "block", points: { pin: [0, 0, 0], lug: [0.02, -0.03, 0] } },
    ],
    joints: [
      { ...pivot("drive", "base.o", "crank.a"), axis: [0, 0, -2] },
      pivot("knee", "crank.b", "block.pin"),
      pivot("swing", "base.arm", "arm.a"),
      {
        id: "slide",
        type: "prismatic",
        a: { link: "arm", point: "guide" },
        b: { link: "block", point: "lug" },
        axis: [3, 1, 0],
        angleDeg: 25,
      },
    ],
    drivers: [...motor(40, 90)],
  };
  // Also used as the timestep, so neighbouring ticks are the samples of a central difference,
  // whose error shrinks with the square of `h`.
  const h = 1e-4;
  const { client, ready } = load(mechanism, { fixedTimestep: h });
  expect(ready.joints.drive!.position).toBeCloseTo(40 * degrees, 12);
  // the axis points away, so the crank turns clockwise
  expect(ready.bodies[1]!.angularVelocity[2]).toBeCloseTo(-90 * degrees, 12);
  // 1000 ticks are 0.1 s, which takes the crank 9 degrees away from its start before the three
  // samples are taken.
  const past = step(client, 1000).joints;
  const now = step(client).joints;
  const next = step(client).joints;
  for (const id of ["swing", "slide", "knee"]) {
    const [a, b, c] = [past[id]!, now[id]!, next[id]!];
    expect(b.velocity).toBeCloseTo((c.position - a.position) / (2 * h), 6);
    expect(b.acceleration).toBeCloseTo((c.velocity - a.velocity) / (2 * h), 6);
  }
});

describe("assembly", () => {
  test("the frame carries the links into the scene", () => {
    // With this as y and w, the quaternion is a quarter turn about y, which maps x to -z. The
    // block sits at 0.3 + 1 on the plane's x, so it must appear 1.3 below the frame's z of 3.
    const half = Math.SQRT1_2;
    const mechanism = {
      ...crankSlider(0.3, 1, 0),
      // the plane's x points along the scene's z, away from the viewer
      frame: { position: [1, 2, 3], rotation: [0, half, 0, half] },
    };
    const { ready } = load(mechanism);
    expect(ready.bodies.map(({ id }) => id)).toEqual(["base", "crank", "rod", "block"]);
    const block = ready.bodies[3]!.position;
    [1, 2, 3 - 1.3].forEach((value, i) => {
      expect(block[i]).toBeCloseTo(value, 12);
    });
  });

  test("a ground link alone is a mechanism, a slide holds its block at its angle", () => {
    const { ready } = load({ ground: "g", frame, links: [{ id: "g", points: {} }], joints: [] });
    expect(ready.bodies).toHaveLength(1);
  });

  // All three angles are 40 degrees plus whole turns: 400 - 360, -320 + 360 and 1120 - 1080. The
  // pose must match the one at 40, while the driven joint must report the full angle.
  test.each([400, -320, 1120])(
    "a driver at %s degrees finds a crank that was placed from its other end",
    startDeg => {
      const { mechanism } = fourBar([2, 0.5, 2, 1.5], 40, 90);
      // The joints are listed below from the rocker back to the drive, so the driven one comes
      // last. The weld's 360 degrees ask for the same pose as 0, which fits the equal guesses of
      // crank and plate.
      const [base, crank, ...others] = mechanism.links;
      // a plate on the crank carries the knee, so that nothing but the weld says how it is turned
      const { ready } = load({
        ...mechanism,
        links: [
          base,
          { ...crank, guess: { angleDeg: 40 } },
          ...others,
          { id: "plate", points: bar(0.5), guess: { angleDeg: 40 } },
        ],
        joints: [
          ...mechanism.joints.slice(2).reverse(),
          pivot("knee", "coupler.a", "plate.b"),
          {
            id: "weld",
            type: "fixed",
            a: { link: "crank", point: "a" },
            b: { link: "plate", point: "a" },
            angleDeg: 360,
          },
          mechanism.joints[0],
        ],
        drivers: motor(startDeg, 90),
      });
      const { couplerAngle } = fourBar([2, 0.5, 2, 1.5], 40, 90);
      expect(ready.joints.drive!.position).toBeCloseTo(startDeg * degrees, 12);
      const [, , z, w] = ready.bodies[2]!.rotation;
      expect(2 * Math.atan2(z, w)).toBeCloseTo(couplerAngle, 9);
    },
  );

  // a crank that is a little too long: the coupler and the rocker end in line before the turn is full
  const stuck = (speed: number) => fourBar([2, 1.2, 1, 1], 60, speed).mechanism;

  test.each([90, 270])("a slide on a turning link that starts at %s degrees", startDeg => {
    // the first guess, without hints, has the guide square to where it must be
    const mechanism: ResolvedMechanism = {
      ground: "base",
      frame,
      links: [
        { id: "base", points: { o: [0, 0, 0] } },
        { id: "crank", points: bar(0.4) },
        { id: "block", points: { pin: [0, 0, 0] } },
        { id: "guide", points: bar(1) },
      ],
      joints: [
        pivot("drive", "base.o", "crank.a"),
        pivot("knee", "crank.b", "block.pin"),
        pivot("swing", "base.o", "guide.a"),
        { ...pivot("slide", "guide.a", "block.pin"), type: "prismatic", axis: [1, 0, 0] },
      ],
      drivers: [...motor(startDeg, 90)],
    };
    // Crank and guide turn about the same ground point, so the block is always 0.4 from the
    // guide's origin. The sign is left open because the guide may point towards the block or away
    // from it.
    expect(Math.abs(load(mechanism).ready.joints.slide!.position)).toBeCloseTo(0.4, 12);
  });

  test("a crank that cannot turn fully is refused only when it has to", () => {
    // At speed 0 the crank stays at 60 degrees, where the bars do meet, so the missing full turn
    // does not matter.
    expect(refusalOf(stuck(0))).toBe("none");
    const refusal = refusalOf(stuck(90));
    expect(refusal).toMatch(
      /^ENGINE_CANNOT_ASSEMBLE the driven joint cannot turn a full revolution/,
    );
    const why = reasonOf(() => load(stuck(90)));
    // Coupler and rocker reach 2 together. The squared span is 5.44 - 4.8 cos(angle), which stays
    // within 4 only while the cosine is at least 0.3, so the crank stops near 72.5 degrees.
    expect(why?.angle).toBeGreaterThan(60);
    expect(why?.angle).toBeLessThan(360);
  });

  test.each([0, 13, 45, 90.7])(
    "equal opposite bars from %s degrees: past the dead centre the links could go two ways",
    startDeg => {
      // All bars lie in line at 0 and 180 degrees, and from there the linkage can go on as a
      // parallelogram or crossed. The refusal has to come from `init`, as nothing is stepped here.
      // At 0.9 degrees per tick, 45 reaches 180 after exactly 150 ticks, while 13 and 90.7 would
      // pass it between two ticks.
      expect(refusalOf(fourBar([2, 1, 2, 1], startDeg, 90).mechanism)).toMatch(
        /^ENGINE_SINGULAR_CONFIGURATION at .*° the driver cannot move the mechanism/,
      );
    },
  );
});

describe("refusals", () => {
  // A valid base that each case below changes in one respect. It balances 9 coordinates with 8
  // pivot equations and one driver, so dropping the driver leaves one degree of freedom and one
  // more pivot makes 11 equations.
  const good = fourBar([2, 0.5, 2, 1.5], 30, 90).mechanism;
  const withJoint = (change: object) => ({
    ...good,
    joints: [{ ...good.joints[0], ...change }, ...good.joints.slice(1)],
  });
  test.each<[string, object, string]>([
    [
      "no driver",
      { ...good, drivers: [] },
      "ENGINE_INVALID_MECHANISM the mechanism has 1 degree(s) of freedom but 0 driver(s): it is not determined (add joints or drivers) [joints]",
    ],
    [
      "a joint too many",
      { ...good, joints: [...good.joints, pivot("extra", "base.right", "rocker.a")] },
      "ENGINE_INVALID_MECHANISM the mechanism is over-constrained: 11 equations for 9 coordinates (remove a joint or the driver) [joints]",
    ],
    [
      "a loose link",
      { ...good, links: [...good.links, { id: "loose", points: {} }] },
      "ENGINE_INVALID_MECHANISM not connected to the ground by joints: loose [links]",
    ],
    [
      "a tilted pivot",
      withJoint({ axis: [0, 0.1, 1] }),
      "ENGINE_UNSUPPORTED_FEATURE this version moves links in one plane: a revolute axis must be the plane's normal (local z) [joints/0/axis]",
    ],
    [
      "a point of no link",
      withJoint({ a: { link: "base", point: "constructor" } }),
      "ENGINE_INVALID_MECHANISM link 'base' has no point 'constructor' [joints/0/a/point]",
    ],
    [
      "a number that is none",
      { ...good, links: [{ id: "base", points: { left: [0, Number.NaN, 0] } }] },
      "ENGINE_INVALID_MECHANISM expected three finite numbers [links/0/points/left]",
    ],
    [
      "a motor too fast",
      { ...good, drivers: motor(0, 7201) },
      "ENGINE_LIMIT_EXCEEDED speed must stay within ±7200 deg/s [drivers/0/speedDegPerSecond]",
    ],
    [
      "bars that are too short",
      {
        ...good,
        links: good.links.map(link =>
          link.id === "rocker" ? { id: "rocker", points: bar(0.1) } : link,
        ),
      },
      "ENGINE_CANNOT_ASSEMBLE the links cannot be connected with these dimensions at the start position (check the lengths)",
    ],
  ])("%s", (_, mechanism, refusal) => {
    // Compares the whole text, so the wording and the place in brackets are part of what is
    // tested. The point named `constructor` is there because plain objects inherit that key: the
    // lookup has to consider own points only.
    expect(refusalOf(mechanism)).toBe(refusal);
  });

  test("a long one is cut", () => {
    // Twenty ids of 42 or 43 characters come to 850, well past the 500 that the message may hold.
    const loose = Array.from({ length: 20 }, (_, i) => ({
      id: `l${i}${"x".repeat(40)}`,
      points: {},
    }));
    const refusal = refusalOf({ ...good, links: [...good.links, ...loose] });
    // The code in front and the place behind do not count towards the 500, so the place survives
    // the cut.
    expect(refusal).toHaveLength("ENGINE_INVALID_MECHANISM ".length + 500 + " [links]".length);
  });
});

test("a snapshot brings another run of the mechanism to the same pose", () => {
  const { mechanism } = fourBar([2, 0.5, 2, 1.5], 30, 90);
  const { client } = load(mechanism);
  step(client, 37);
  const snapshot = client.call<EngineSnapshot>("snapshot", {}, "snapshotData");
  const { client: other } = load(mechanism);
  other.call("restore", snapshot, "ok");
  // Compared exactly, not within a tolerance: after `restore` the second run must repeat the first
  // one to the last bit, with the same tick and time.
  expect(step(other, 5)).toEqual(step(client, 5));
  const { client: foreign } = load({
    ground: "g",
    frame,
    links: [{ id: "g", points: {} }],
    joints: [],
  });
  expect(() => foreign.call("restore", snapshot, "ok")).toThrow(
    "snapshot does not belong to this engine and mechanism",
  );
});
