import { expect, test } from "vitest";
import { EngineClient } from "../../protocol/client.ts";
import type { EngineSnapshot, EngineState } from "../../protocol/messages.ts";
import { resolveScene } from "../../run/resolve.ts";
import { samplePack, slopeScene } from "../../testing/loadedPack.ts";
import { RigidBodyEngine } from "./engine.ts";
import type { ResolvedBody, ResolvedScene } from "./scene.ts";

const determinism = {
  fixedTimestep: 0.01,
  integrator: "semi-implicit-euler",
  precision: "float64",
};

const slope = (friction: number, angle: number): ResolvedScene =>
  resolveScene(samplePack({ scene: slopeScene() }).scene, { friction, angle });

function load(scene: object): EngineClient {
  const client = new EngineClient(new RigidBodyEngine());
  expect(client.call("init", { scene, determinism }, "ready")).toMatchObject({ tick: 0 });
  return client;
}

const step = (client: EngineClient, ticks: number) =>
  client.call<EngineState>("step", { ticks }, "state");

test("a cube on the ground reports its contact once; one just above it falls through", () => {
  const resting = load(slope(0.5, 0));
  expect(step(resting, 1).events).toEqual([
    { kind: "contact_begin", bodyA: "plank", bodyB: "cube", tick: 1 },
  ]);
  expect(step(resting, 1)).not.toHaveProperty("events");

  const scene = slope(0.5, 0);
  const cube = scene.bodies[1] as ResolvedBody;
  cube.transform.position[1] += 0.001;
  const { bodies } = step(load(scene), 100);
  // one second of free fall in ticks of 0.01 s
  expect(bodies?.[1]?.position[1]).toBeCloseTo(0.151 - (9.81 / 2) * 1.01, 9);
});

test("a cube thrown up from the ground leaves it, also after a restored snapshot", () => {
  const scene = slope(0.5, 0);
  Object.assign(scene.bodies[1] as ResolvedBody, { linearVelocity: [1, 5, 0] });
  const client = load(scene);
  const start = client.call<EngineSnapshot>("snapshot", {}, "snapshotData");
  const thrown = step(client, 50);
  expect(thrown).not.toHaveProperty("events");
  expect(thrown.bodies?.[1]?.linearVelocity).toEqual([1, expect.closeTo(5 - 9.81 / 2, 9), 0]);
  client.call("restore", start, "ok");
  expect(step(client, 50)).toEqual(thrown);
});

test("a cube slides until its middle is over the edge, wherever its body's origin is", () => {
  const ends = [0, 0.5, -0.5].map(offset => {
    const scene = slope(0, 0);
    const cube = scene.bodies[1] as ResolvedBody;
    cube.transform.position[0] -= offset;
    for (const collider of cube.colliders) collider.local = { position: [offset, 0, 0] };
    Object.assign(cube, { linearVelocity: [1, 0, 0] });
    const state = step(load(scene), 1000).bodies?.[1];
    expect(state?.position[1]).toBeLessThan(0);
    return [state!.position[0] + offset, state!.position[1]];
  });
  for (const [x, y] of ends) {
    expect(x).toBeCloseTo(ends[0]![0]!, 9);
    expect(y).toBeCloseTo(ends[0]![1]!, 9);
  }
});

test("a cube pushed up a slope that would hold it stays where it stops", () => {
  // with less kinetic friction the slope would let it slide, once it moves
  const scene = slope(0.6, 25);
  for (const material of scene.physicsMaterials) material.kineticFriction = 0.2;
  const [cos, sin] = [Math.cos((25 * Math.PI) / 180), Math.sin((25 * Math.PI) / 180)];
  for (let speed = 1; speed < 1.2; speed += 0.01) {
    const cube = structuredClone(scene);
    Object.assign(cube.bodies[1] as ResolvedBody, {
      linearVelocity: [-speed * cos, speed * sin, 0],
    });
    expect(step(load(cube), 100).bodies?.[1]).toMatchObject({
      sleeping: true,
      linearVelocity: [0, 0, 0],
    });
  }
});

test("a slope exactly as steep as static friction can hold doesn't let a cube slide", () => {
  for (const angle of [10, 37, 45]) {
    const scene = slope(Math.tan((angle * Math.PI) / 180), angle);
    for (const material of scene.physicsMaterials) material.kineticFriction = 0.1;
    expect(step(load(scene), 1000).bodies?.[1]).toMatchObject({ sleeping: true });
  }
});

test("a restored snapshot goes on as the run did, on the face that was left since", () => {
  const scene = slope(0, 60);
  const client = load(scene);
  step(client, 50);
  const snapshot = client.call<EngineSnapshot>("snapshot", {}, "snapshotData");
  const first = step(client, 200);
  client.call("restore", snapshot, "ok");
  expect(step(client, 200)).toEqual(first);

  const foreign = load({
    ...scene,
    bodies: scene.bodies.map(body => ({ ...body, id: `my_${body.id}` })),
  });
  expect(() => foreign.call("restore", snapshot, "ok")).toThrow(
    "snapshot does not belong to this scene [data]",
  );
});

test.each<[string, (scene: ResolvedScene, cube: ResolvedBody) => unknown]>([
  ["more than 200 bodies [bodies]", s => s.bodies.push(...Array(199).fill(s.bodies[0]))],
  ["body ids must be unique strings [bodies/1]", (_, cube) => Object.assign(cube, { id: "plank" })],
  [
    "kinematic bodies are not supported [bodies/1/type]",
    (_, cube) => Object.assign(cube, { type: "kinematic" }),
  ],
  [
    "dynamic bodies with several colliders are not supported [bodies/1/colliders]",
    (_, cube) => cube.colliders.push(...cube.colliders),
  ],
  [
    "collider shape 'sphere' is not supported (box only) [bodies/1/colliders/0/shape]",
    (_, cube) => Object.assign(cube.colliders[0]?.shape ?? {}, { type: "sphere" }),
  ],
  [
    "dynamic body needs a positive mass [bodies/1/mass]",
    (_, cube) => Object.assign(cube, { mass: 0 }),
  ],
  [
    "joints are not supported by this engine version [joints/0]",
    s => Object.assign(s, { joints: [{}] }),
  ],
  [
    "friction coefficients must be finite and >= 0 [physicsMaterials/0]",
    s => Object.assign(s.physicsMaterials[0] ?? {}, { staticFriction: -1 }),
  ],
])("refuses: %s", (message, spoil) => {
  const scene = slope(0.5, 0);
  spoil(scene, scene.bodies[1] as ResolvedBody);
  expect(() => load(scene)).toThrow(message);
});
