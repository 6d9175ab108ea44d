import { expect, it } from "vitest";
import type { MechanismMotion } from "../../../../core/src/builders/mechanism/motion.ts";
import { crankSlider, fourBar, task } from "../../../../core/src/testing/sampleMechanism.ts";
import { mechanismOverlay } from "./mechanismOverlay.ts";
import {
  mechanismPoses,
  mechanismScene,
  railRanges,
  toPlaneCoordinates,
  workingPlaneOf,
} from "./mechanismScene.ts";

const names = (visuals: readonly { id: string }[]) => visuals.map(({ id }) => id);
const calm = {
  motion: null,
  pending: null,
  choosing: null,
  selectedJoint: null,
  errorParts: new Set<string>(),
};

it("a change of lengths or of the motion leaves the same visuals", () => {
  const scene = (rod: number, motion: MechanismMotion | null) =>
    mechanismScene(crankSlider(0.5, rod, 90), task, motion).visuals;
  const samples = [0.1, 0.3].map(position => ({
    angle: 0,
    bodies: [],
    joints: { slide: { position, velocity: 0, acceleration: 0 } },
  }));
  const motion: MechanismMotion = { fullTurn: true, range: null, blocked: null, samples };
  const [short, long] = [scene(1, null), scene(1.5, motion)];
  expect(names(long)).toEqual(names(short));
  const bar = (visuals: typeof short) => visuals.find(({ id }) => id === "v_rod")?.scale;
  expect([bar(short), bar(long)]).toEqual([
    [1, 1, 1],
    [1.5, 1, 1],
  ]);
  expect(railRanges(crankSlider(0.5, 1, 90), motion).get("slide")).toEqual([0.03, 0.37]);
});

it("a support shows a rail until it has a joint, where a slider may run on it", () => {
  const design = crankSlider(0.5, 1, 90);
  const rails = (joints: typeof design.joints, of = task) =>
    names(mechanismScene({ ...design, joints }, of, null).visuals).filter(id => /_rail$/.test(id));
  const supports = design.parts.filter(({ type }) => type === "support").map(({ id }) => id);
  expect(rails([])).toEqual(supports.map(id => `v_${id}_rail`));
  expect(rails(design.joints)).toEqual(["v_slide_rail"]);
  expect(rails([], { ...task, joints: ["revolute"] })).toEqual([]);
});

it("the motor's drum is there whatever its joint is called", () => {
  const design = fourBar([2, 0.5, 2, 1.5], 60);
  const id = design.joints[0]!.id;
  const renamed = JSON.parse(JSON.stringify(design).replaceAll(`"${id}"`, '"motor"'));
  const ids = names(mechanismScene(renamed, task, null).visuals);
  expect(new Set(ids).size).toBe(ids.length);
});

it("the grid has a line for every tenth of a metre in the area", () => {
  const area = { min: [-0.5, 0], max: [0.5, 0.05] } satisfies typeof task.area;
  const { visuals } = mechanismScene(fourBar([2, 0.5, 2, 1.5], 60), { ...task, area }, null);
  const lines = names(visuals).filter(id => id.startsWith("plane_g"));
  expect(lines).toHaveLength(12);
  expect(lines[0]).toBe("plane_gx-5");
});

it("a place in the room is found again on a plane that is turned and moved", () => {
  const design = { ...crankSlider(0.5, 1, 90), plane: "floor" };
  design.parts[1]!.x = 0.3;
  design.parts[1]!.y = -0.2;
  const crank = mechanismPoses(design, task).find(({ id }) => id === "crank")!;
  const [x, y] = toPlaneCoordinates(design, task, crank.position);
  expect([x, y]).toEqual([expect.closeTo(0.3), expect.closeTo(-0.2)]);
  expect(workingPlaneOf(design, task).normal).toEqual([0, expect.closeTo(1), expect.closeTo(0)]);
});

it("joints that don't meet are shown by a line, and the points of a new one by their colour", () => {
  const design = fourBar([2, 0.5, 2, 1.5], 60);
  const poses = mechanismPoses(design, task);
  const overlay = mechanismOverlay(design, {
    ...calm,
    poses,
    assembled: false,
    pending: { part: "crank", point: "m" },
  });
  expect(names(overlay.lines)).toEqual(["gap_knee", "gap_elbow", "gap_swing"]);
  const marker = (id: string) => overlay.markers.find(found => found.id === id);
  expect(marker("crank.m")).toMatchObject({ color: 0xf97316, size: 1.45 });
  expect(marker("rocker.m")).toMatchObject({ color: 0x1d4ed8, size: 0.8 });
  expect(mechanismOverlay(design, { ...calm, poses, assembled: true }).lines).toEqual([]);
});
