import { expect, test } from "vitest";
import type { MechanismDesign } from "../../lesson/builderTasks.ts";
import type { Vector3 } from "../../protocol/math.ts";
import {
  crankSlider,
  fourBar,
  joint,
  link,
  offer,
  slider,
  support,
  task,
} from "../../testing/sampleMechanism.ts";
import { compileMechanismDesign } from "./compile.ts";
import { mechanismEditProblems } from "./edits.ts";
import { jointAngle, jointOptions } from "./joints.ts";
import { findPlane, placeOnPlane, planeFrame, planePose, pointWorldPosition } from "./plane.ts";
import { validateMechanismDesign } from "./validate.ts";

const good = fourBar([2, 0.5, 2, 1.5], 60);
const compile = (design: MechanismDesign) => compileMechanismDesign(design, task, offer);

test("a four-bar becomes a mechanism of three moving links; places don't enter its key", () => {
  const { ok, dof, mechanism, key } = compile(good);
  expect([ok, dof]).toEqual([true, 1]);
  expect(mechanism?.links.map(({ id }) => id)).toEqual(["ground", "crank", "coupler", "rocker"]);
  expect(mechanism?.links[0]?.points).toEqual({ s1_pin: [0, 0, 0], s2_pin: [2, 0, 0] });

  const changed = (change: object) =>
    compile({ ...good, parts: good.parts.map(p => (p.id === "rocker" ? { ...p, ...change } : p)) });
  expect(changed({ x: 1, angleDeg: 5 }).key).toBe(key);
  expect(changed({ length: 1.6 }).key).not.toBe(key);
});

test("slides start at their guide and fixed joints at their support, whichever way they are drawn", () => {
  const slide = compile(crankSlider(0.3, 1, 90)).mechanism?.joints[3];
  expect(slide).toMatchObject({
    a: { link: "ground", point: "s1_pin" },
    b: { link: "block", point: "pin" },
    angleDeg: 30,
  });
  expect(slide?.axis?.[0]).toBeCloseTo(Math.sqrt(3) / 2, 12);
  expect(slide?.axis?.[1]).toBeCloseTo(0.5, 12);

  const fixed = compile({
    ...good,
    parts: [...good.parts, link("arm", 1)],
    joints: [...good.joints, joint("weld", "arm.a", "s1.pin", { type: "fixed", angleDeg: 40 })],
  }).mechanism?.joints[4];
  expect(fixed).toMatchObject({ a: { link: "ground" }, b: { link: "arm" }, angleDeg: -40 });
});

const without = (...ids: string[]) => good.joints.filter(({ id }) => !ids.includes(id));
const loop = [link("a", 1), link("b", 1)];
test.each<[string, Partial<MechanismDesign>, object]>([
  ["no joint", { joints: [], driver: null }, { code: "no_joints", parts: [] }],
  [
    "no support",
    { joints: without("drive", "swing"), driver: null },
    { code: "no_support", parts: ["crank", "coupler", "rocker"] },
  ],
  [
    "links joined only to each other",
    {
      parts: [...good.parts.filter(({ id }) => id !== "coupler"), ...loop],
      joints: [...without("knee", "elbow"), joint("j", "a.a", "b.a")],
    },
    { code: "not_grounded", parts: ["a", "b"] },
  ],
  [
    "a joint too many",
    { joints: [...good.joints, joint("j", "crank.m", "rocker.m")] },
    { code: "over_constrained", data: { extra: 1 } },
  ],
  ["no motor", { driver: null }, { code: "no_driver", data: { dof: 1 } }],
  ["a free end", { joints: without("elbow") }, { code: "extra_dof", data: { dof: 3, free: 2 } }],
  [
    "a triangle with a motor",
    { joints: [...without("knee", "elbow"), joint("j", "crank.b", "rocker.b")] },
    { code: "locked_driven", joints: ["drive"] },
  ],
])("no mechanism: %s", (_, change, issue) => {
  const { ok, issues, mechanism } = compile({ ...good, ...change });
  expect([ok, mechanism]).toEqual([false, null]);
  expect(issues.at(-1)).toMatchObject({ severity: "error", ...issue });
});

test("the joints that two points admit", () => {
  const parts = [...good.parts, slider("block", 1), slider("other", 2)];
  const options = (a: string, b: string) => {
    const ends = joint("j", a, b);
    return jointOptions({ ...good, parts }, ends.a, ends.b, ["revolute", "prismatic"]);
  };
  expect(options("crank.m", "block.pin")).toEqual({ types: ["revolute", "prismatic"] });
  expect(options("block.pin", "other.pin")).toEqual({ types: ["revolute"] });
  expect(options("coupler.a", "crank.b").refusal).toBe("joint_duplicate");
  expect(options("s1.pin", "s2.pin").refusal).toBe("joint_ground");
  expect(options("crank.a", "crank.b").refusal).toBe("joint_self");
  expect(options("crank.pin", "rocker.a").refusal).toBe("unknown_point");
});

test("a joint's angle is folded into half a turn either way", () => {
  const at = (a: number, b: number) =>
    jointAngle({ parts: [link("a", 1, a), link("b", 1, b)] }, joint("j", "a.a", "b.a"));
  expect([at(0, 190), at(0, 180), at(180, 0), at(-700, 30)]).toEqual([-170, 180, 180, 10]);
});

test("a plane leads into the scene and back", () => {
  const frame = planeFrame(findPlane(task, "floor"));
  const pose = placeOnPlane(frame, "rod", 0.5, 0.25, 90);
  // the floor's y points away from the viewer
  const near = (expected: Vector3) => expected.map(value => expect.closeTo(value, 12));
  expect(pose.position).toEqual(near([1.5, 2, 2.75]));
  expect(pointWorldPosition(link("rod", 2), "m", pose)).toEqual(near([1.5, 2, 1.75]));
  const back = planePose(frame, pose);
  expect([back.x, back.y, back.angleDeg]).toEqual(near([0.5, 0.25, 90]));
});

test("edits that a task forbids", () => {
  const connecting = { ...task, operations: ["connect" as const] };
  const empty = { ...good, parts: [], joints: [], driver: null };
  expect(mechanismEditProblems(null, good, connecting)).toEqual([
    "parts cannot be added in this task",
    "the motor cannot be moved, added or removed in this task",
  ]);
  expect(mechanismEditProblems(good, { ...empty, plane: "floor" }, connecting)).toEqual([
    "the working plane cannot be changed in this task",
    ...good.parts.map(({ id }) => `part '${id}' cannot be removed in this task`),
    "the motor cannot be moved, added or removed in this task",
  ]);

  const [s1, s2, crank, ...others] = good.parts as [never, never, never];
  const moved = {
    ...good,
    parts: [
      { ...(s1 as object), x: 0.1 },
      s2,
      { ...(crank as object), x: 1, length: 0.6 },
      ...others,
    ],
    joints: [...without("elbow"), joint("other", "rocker.m", "coupler.b")],
  } as MechanismDesign;
  expect(mechanismEditProblems(good, moved, { ...task, operations: ["add"] })).toEqual([
    "support 's1' cannot be moved in this task",
    "link 'crank' cannot be resized in this task",
    "joints cannot be removed in this task",
    "joints cannot be made in this task",
  ]);
  expect(mechanismEditProblems(good, moved, task)).toEqual([]);
  // the same joint under another name and the other way round
  const renamed = [...without("elbow"), joint("other", "rocker.b", "coupler.b")];
  expect(mechanismEditProblems(good, { ...good, joints: renamed }, connecting)).toEqual([]);
});

const invalid = (detail: string, parts: string[] = []) => ({
  code: "invalid_design",
  parts,
  detail,
});
const coded = (code: string, parts: string[], id = "j") => ({ code, parts, joints: [id] });
const motor = (change: object) => ({ driver: { ...good.driver, ...change } });
test.each<[string, object, object]>([
  ["another version", { version: 2 }, invalid("not a mechanism design (version 1)")],
  ["a plane of no task", { plane: "constructor" }, invalid('unknown working plane "constructor"')],
  ["too many parts", { parts: new Array(10) }, invalid("more than 9 parts")],
  [
    "a part called ground",
    { parts: [link("ground", 1)] },
    invalid('bad or duplicate part id "ground"'),
  ],
  [
    "a support outside",
    { parts: [support("s", 3.1)] },
    invalid("a support must stay inside the working area", ["s"]),
  ],
  [
    "a length that isn't a number",
    { parts: [link("a", { toString: 1 } as never)] },
    invalid('length {"toString":1} is not allowed', ["a"]),
  ],
  ["a link too long", { parts: [link("a", 5.1)] }, invalid("length 5.1 is not allowed", ["a"])],
  [
    "a joint called like a part",
    { joints: [joint("s1", "s1.pin", "crank.a")] },
    invalid('bad or duplicate joint id "s1"'),
  ],
  [
    "a spatial joint",
    { joints: [joint("j", "s1.pin", "crank.a", { type: "screw" as never })] },
    coded("spatial_joint", []),
  ],
  [
    "an unknown point",
    { joints: [joint("j", "s1.a", "crank.a")] },
    invalid("joint j ends at an unknown point"),
  ],
  [
    "a joint to itself",
    { joints: [joint("j", "crank.a", "crank.b")] },
    coded("joint_self", ["crank"]),
  ],
  [
    "a slide without slider",
    { joints: [joint("j", "s1.pin", "crank.a", { type: "prismatic" })] },
    coded("slide_needs_slider", ["s1", "crank"]),
  ],
  [
    "a pivot with an angle",
    { joints: [joint("j", "s1.pin", "crank.a", { angleDeg: 0 })] },
    invalid("angleDeg belongs to fixed joints only (a number)"),
  ],
  [
    "a joint twice",
    { joints: [...good.joints, joint("j", "crank.a", "s1.pin")] },
    coded("joint_duplicate", ["crank", "s1"]),
  ],
  [
    "no word on a motor",
    { driver: undefined },
    invalid("missing 'driver' (null when there is no motor)"),
  ],
  [
    "a motor too fast",
    motor({ speedDegPerSecond: 721 }),
    invalid("motor speed 721 is not allowed"),
  ],
  [
    "a motor on a fixed joint",
    { joints: [joint("drive", "s1.pin", "crank.a", { type: "fixed", angleDeg: 0 })] },
    coded("driver_joint", ["s1", "crank"], "drive"),
  ],
  [
    "a point traced twice",
    { traces: [good.joints[1]?.a, good.joints[1]?.a] },
    invalid("bad traced point"),
  ],
  [
    "a traced point that names no text",
    { traces: [{ part: "crank", point: { toString: 1 } as never }] },
    invalid("bad traced point"),
  ],
])("refused: %s", (_, change, issue) => {
  const design = { ...good, ...change } as MechanismDesign;
  expect(validateMechanismDesign(design, task, offer)).toEqual([{ severity: "error", ...issue }]);
});
