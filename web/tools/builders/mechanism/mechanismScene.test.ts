import { expect, it } from "vitest";
import { analyseMechanism } from "../../../../core/src/builders/mechanism/analysis.ts";
import { designWithPoses } from "../../../../core/src/builders/mechanism/assembly.ts";
import { mechanismLabPack } from "../../../../core/src/builders/mechanism/labPack.ts";
import type { MechanismMotion } from "../../../../core/src/builders/mechanism/motion.ts";
import { pointWorldPosition } from "../../../../core/src/builders/mechanism/plane.ts";
import type { MechanismPointRef } from "../../../../core/src/lesson/builderTasks.ts";
import {
  addVectors,
  distanceToSegment,
  rotateByQuaternion,
  type Vector3,
} from "../../../../core/src/protocol/math.ts";
import { createEngineRegistry } from "../../../../core/src/run/engines.ts";
import { RunSession } from "../../../../core/src/run/session.ts";
import { seededRandom } from "../../../../core/src/testing/designRuns.ts";
import { samplePack } from "../../../../core/src/testing/loadedPack.ts";
import { crankSlider, fourBar, offer, task } from "../../../../core/src/testing/sampleMechanism.ts";
import { markerId, mechanismOverlay } from "./mechanismOverlay.ts";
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

const random = seededRandom(7);
const between = (low: number, high: number) => low + (high - low) * random();
const anyMechanisms = Array.from({ length: 12 }, (_, i) =>
  i % 2 === 0
    ? fourBar([2, between(0.2, 0.6), between(1.6, 2), between(1.2, 1.6)], between(0, 360))
    : crankSlider(between(0.2, 0.6), between(0.8, 1.5), between(-120, 120)),
);

it("in a run the marks stand at their joints, and the drawn paths are those of the points", () => {
  const determinism = { engine: "vornalis.kinematics", integrator: "kinematic" } as const;
  const context = { pack: samplePack({ determinism }), registry: createEngineRegistry() };
  for (const start of anyMechanisms) {
    const traces = [{ part: start.parts[2]!.id, point: "m" as const }];
    const analysis = analyseMechanism(context, { ...start, traces }, task, offer);
    const { assembly, motion, compiled } = analysis;
    if (!assembly?.ok || !motion) throw new Error("the mechanism doesn't move");
    const design = { ...designWithPoses(start, assembly), traces };
    const { visuals } = mechanismScene(design, task, motion);
    const { markers, lines } = mechanismOverlay(design, {
      ...calm,
      ...{ poses: [], motion, assembled: true },
    });
    const session = new RunSession(
      mechanismLabPack(context.pack, design, compiled, task),
      context.registry,
    );
    session.start();
    for (let look = 0; look < 5; look++) {
      for (let step = 0; step < 70; step++) session.step();
      // the run moves what isn't fixed to the plane
      const poses = [...session.bodies(), ...mechanismPoses(design, task)];
      const placed = (body: string | null | undefined, local: Vector3): Vector3 => {
        const { position, rotation } = poses.find(({ id }) => id === body)!;
        return addVectors(position, rotateByQuaternion(rotation, local));
      };
      /** Where a point of the plane is seen, whatever stands on it there. */
      const flat = (at: Vector3) => toPlaneCoordinates(design, task, at);
      const apart = (a: Vector3, b: Vector3) => {
        const [[ax, ay], [bx, by]] = [flat(a), flat(b)];
        return Math.hypot(ax - bx, ay - by);
      };
      const pointAt = ({ part, point }: MechanismPointRef) =>
        pointWorldPosition(
          design.parts.find(({ id }) => id === part)!,
          point,
          poses.find(({ id }) => id === part)!,
        )!;
      const seen = (id: string) => {
        const { body, local } = visuals.find(visual => visual.id === id)!;
        return placed(body, local!.position!);
      };
      for (const { id, type, a, b } of design.joints) {
        if (type !== "revolute") continue;
        for (const end of [a, b]) {
          expect(apart(seen(`v_${id}`), pointAt(end))).toBeLessThan(1e-6);
          const marker = markers.find(found => found.id === markerId(end))!;
          expect(apart(placed(marker.body, marker.local), pointAt(end))).toBeLessThan(1e-6);
        }
        if (id === design.driver?.joint)
          expect(apart(seen("motor_drum"), pointAt(a))).toBeLessThan(1e-6);
      }
      const path = lines.find(({ id }) => id.startsWith("trace_"))!.points.map(flat);
      const point = flat(pointAt(traces[0]!));
      const off = path.slice(1).map((to, i) => distanceToSegment(point, path[i]!, to));
      expect(Math.min(...off)).toBeLessThan(1e-3);
    }
  }
});
