/*
 * Runs small packs through `RunSession` on the engines from the registry and compares the outcome
 * with figures worked out by hand, then checks the resolve functions directly. Slope packs come
 * from `slopePack`, go through `runToEnd` and are read back as measurements, last state or record.
 * Refusals are compared as text through `refusal`, so error codes and messages are part of what is
 * fixed here. The expected numbers rest on ticks of 0.01 s and on runs that last 1 s unless a test
 * gives its own stop list.
 */
import { describe, expect, test } from "vitest";
import type { ExperimentDocument, Measurement } from "../documents/experiment.ts";
import type { LogicDocument } from "../documents/logic.ts";
import type { LessonPack } from "../lesson/pack.ts";
import type { VornError } from "../protocol/error.ts";
import { samplePack, slopeParameters, slopeScene } from "../testing/loadedPack.ts";
import { createEngineRegistry } from "./engines.ts";
import { resolveDesignParams, resolveParameters, resolveScene } from "./resolve.ts";
import { RunSession } from "./session.ts";

const registry = createEngineRegistry();
const g = 9.81;

/**
 * The spread comes last, so a caller's own id wins over the one made from the quantity. An entry
 * needs one of the two: the id is built before the default quantity applies and would otherwise be
 * "undefined".
 */
const measured = (...quantities: Partial<Measurement>[]): Measurement[] =>
  quantities.map(measurement => ({
    id: `${measurement.quantity}`,
    labelKey: "m",
    unit: "1",
    quantity: "elapsed_time",
    ...measurement,
  }));

/**
 * Fields in `experiment` replace whole defaults and are not merged: passing `stop` drops the
 * default stop list.
 */
function slopePack(friction: number, angle: number, experiment: Partial<ExperimentDocument> = {}) {
  return samplePack({
    scene: slopeScene(),
    experiment: {
      parameters: slopeParameters(friction, angle),
      measurements: measured(
        { quantity: "elapsed_time" },
        { quantity: "final_speed", body: "cube" },
        { quantity: "distance_traveled", body: "cube" },
        { quantity: "mean_acceleration", body: "cube" },
      ),
      ...experiment,
    },
  });
}

/**
 * The pack needs a stop condition that is eventually met, because `run` keeps stepping until one
 * holds.
 */
function runToEnd(pack: LessonPack): RunSession {
  const session = new RunSession(pack, registry);
  session.run();
  return session;
}

/** "CODE message [where]" of what the action throws. */
function refusal(action: () => unknown): string {
  try {
    action();
  } catch (thrown) {
    const { code, message } = thrown as VornError;
    // The place in brackets, where an error has one, is already in the message.
    return `${code} ${message}`;
  }
  return "none";
}

describe("a cube on a slope", () => {
  // Each friction is below the tangent of its angle (0.2 < 0.577, 0.5 < 1), so the cube starts to
  // move from rest.
  test.each([
    { friction: 0, angle: 30 },
    { friction: 0.2, angle: 30 },
    { friction: 0.5, angle: 45 },
  ])("slides as friction $friction at $angle° lets it", ({ friction, angle }) => {
    const tilt = (angle * Math.PI) / 180;
    const acceleration = g * (Math.sin(tilt) - friction * Math.cos(tilt));
    const values = runToEnd(slopePack(friction, angle)).measurements();
    // After 1 s from rest, speed and acceleration are the same number: 4.905 for the first case.
    expect(values.final_speed).toBeCloseTo(acceleration, 9);
    expect(values.mean_acceleration).toBeCloseTo(acceleration, 9);
    // velocity first, then position: half a tick ahead of the continuous motion
    expect(values.distance_traveled).toBeCloseTo((acceleration / 2) * 1.01, 9);
  });

  test("stays where static friction holds it", () => {
    // The tangent of 30° is 0.577, less than 0.6, so friction can hold the cube. The zeros are
    // compared exactly, which rules out even a slow creep.
    const session = runToEnd(slopePack(0.6, 30));
    expect(session.measurements()).toMatchObject({ final_speed: 0, distance_traveled: 0 });
    expect(session.lastState?.bodies?.[1]).toMatchObject({ id: "cube", sleeping: true });
  });

  test("falls freely once it is past the edge", () => {
    const pack = slopePack(0, 0, { stop: [{ type: "time", seconds: 3 }] });
    const cube = pack.scene.bodies?.[1];
    if (!cube) throw new Error("no cube");
    // This has to precede the run, since `start` resolves the scene from the pack.
    cube.linearVelocity = [9, -3, 0];
    const { lastState } = runToEnd(pack);
    // the push into the plank is lost, and the edge, 9 m away, is passed in tick 101
    const [vx, vy] = lastState?.bodies?.[1]?.linearVelocity ?? [];
    expect(vx).toBe(9);
    // At 0.09 m a tick, 100 ticks reach the edge. Gravity then acts freely in ticks 102 to 300,
    // 199 in all, giving about -19.52 m/s.
    expect(vy).toBeCloseTo(-g * 0.01 * (300 - 101), 9);
  });

  test("ends every run alike", () => {
    const hashes = [0, 1].map(() => runToEnd(slopePack(0.2, 30)).record().finalStateSha256);
    expect(hashes[0]).toMatch(/^[0-9a-f]{64}$/);
    expect(hashes[1]).toBe(hashes[0]);
    // A slightly different friction must change the hash, or the equality above would prove
    // nothing.
    expect(runToEnd(slopePack(0.21, 30)).record().finalStateSha256).not.toBe(hashes[0]);
  });
});

describe("stop conditions", () => {
  const time = (seconds: number) => ({ type: "time", seconds }) as const;
  const distance = { type: "distance_traveled", body: "cube", distance: 1 } as const;
  const slow = { type: "speed_below", body: "cube", speed: 0.05 } as const;

  // 0.025 s is 2.5 ticks and rounds up to 3. Both conditions of the third case first hold in tick
  // 64 (0.989 m after 63 ticks, 1.020 m after 64), so list order decides. In the last case the
  // speed after one tick is 0.04905, under 0.05, yet it was never above the limit and must not end
  // the run.
  test.each([
    { name: "a time of whole ticks", stop: [time(0.07)], ticks: 7, reason: "time" },
    { name: "a time between ticks", stop: [time(0.025)], ticks: 3, reason: "time" },
    {
      name: "two at once: the first",
      stop: [distance, time(0.64)],
      ticks: 64,
      reason: distance.type,
    },
    { name: "speed that never was higher", stop: [slow, time(0.01)], ticks: 1, reason: "time" },
  ])("$name", ({ stop, ticks, reason }) => {
    // without friction at 30° the cube has gone 1 m in tick 64
    const session = runToEnd(slopePack(0, 30, { stop }));
    expect([session.tick, session.stopReason]).toEqual([ticks, reason]);
  });

  test("a sliding cube that slows down", () => {
    // The speed is 0.05475 after five ticks and 0.0057 after six. The time condition bounds the
    // run should the speed condition fail to hold.
    const pack = slopePack(0.5, 0, { stop: [slow, time(2)] });
    Object.assign(pack.scene.bodies?.[1] ?? {}, { linearVelocity: [0.3, 0, 0] });
    // friction takes 0.04905 m/s a tick
    expect(runToEnd(pack)).toMatchObject({ tick: 6, stopReason: "speed_below" });
  });
});

test("a session allows in each state what belongs there", () => {
  const session = new RunSession(slopePack(0, 30), registry);
  expect(refusal(() => session.step())).toBe("INVALID_STATE cannot step while idle");
  expect(refusal(() => session.measurements())).toContain("no step has been taken yet");
  expect(session.bodies().map(({ id }) => id)).toEqual(["plank", "cube"]);
  session.start();
  // Stopping before a step leaves a stopped run with no last state, so there is nothing to measure
  // or record.
  session.stop();
  expect(refusal(() => session.record())).toContain("no step has been taken yet");
  session.reset();
  // Annotations survive `start` and `reset`, which clear ticks, input events and queued inputs.
  session.annotations = { startPosition: 1 };
  session.start();
  expect(refusal(() => session.setParameters({ angle: 1 }))).toContain("call reset() first");
  session.step();
  session.stop();
  expect(session.record()).toMatchObject({
    ticks: 1,
    stopReason: "user",
    annotations: { startPosition: 1 },
    parameters: { friction: 0, angle: 30 },
  });
  // `reset` disposes of the engine and becomes idle before it checks new parameters. A refused
  // value therefore leaves an idle session with the old angle of 30.
  expect(refusal(() => session.reset({ angle: 81 }))).toBe(
    "PARAM_RANGE parameter 'angle' = 81 is outside [0, 80] deg [angle]",
  );
  expect(session).toMatchObject({ state: "idle", tick: 0, parameters: { angle: 30 } });
});

test("a pack without anything to compute is refused", () => {
  const nothing = new RunSession(samplePack({}), registry);
  expect(refusal(() => nothing.start())).toMatch(/^NOTHING_TO_SIMULATE/);
  // The refusal comes before the state changes, so the session can still be used.
  expect(nothing.state).toBe("idle");
});

describe("logic signals", () => {
  // a button that lights the lamp, and a clock that is high for 5 ticks in every 10
  const logic: LogicDocument = {
    schemaVersion: "0.1",
    components: [
      { id: "button", type: "input" },
      { id: "held", type: "input", initial: 1 },
      { id: "constructor", type: "output" },
      { id: "beat", type: "clock", periodSeconds: 0.1 },
    ],
    wires: [
      {
        id: "w",
        from: { component: "button", port: "y" },
        to: { component: "constructor", port: "a" },
      },
    ],
    schedule: [{ at: 0.03, input: "held", value: 0 }],
  };
  // Every plain object inherits a member called "constructor", so this id shows that signal
  // lookups don't pick up inherited members.
  const watched = ["beat", "button", "held", "constructor", "constructor.a"];
  const pack = samplePack({
    logic,
    determinism: { engine: "vornalis.digital-logic", integrator: "discrete" },
    experiment: {
      stop: [{ type: "time", seconds: 0.5 }],
      measurements: watched.flatMap(signal =>
        measured(
          { id: `${signal} time`, quantity: "logic_high_time", signal },
          { id: `${signal} rises`, quantity: "logic_rising_edges", signal },
          { id: `${signal} first`, quantity: "logic_first_high", signal },
        ),
      ),
    },
  });

  test("are counted, and live inputs are kept for the record", () => {
    const session = new RunSession(pack, registry);
    expect(session.logicState()).toMatchObject({ outputs: { constructor: 0 } });
    expect(refusal(() => session.setInput("nobody", 1))).toMatch(/^INPUT_UNKNOWN/);
    expect(refusal(() => session.setInput("button", 2))).toMatch(/^INPUT_INVALID/);
    // Id and value are checked before the run state, which is why the two refusals above have
    // their own codes while idle.
    expect(refusal(() => session.setInput("button", 1))).toMatch(/^INVALID_STATE/);
    session.start();
    for (let i = 0; i < 9; i++) session.step();
    session.setInput("button", 0);
    // A later value for the same input replaces the queued one, so a single event is sent and
    // recorded, for tick 10.
    session.setInput("button", 1);
    expect(session.pending).toEqual({ button: 1 });
    session.run();
    expect(session.inputEvents).toEqual([{ tick: 10, inputs: { button: 1 } }]);
    const values = session.measurements();
    const summary = watched.map(signal =>
      ["time", "rises", "first"].map(column => values[`${signal} ${column}`]?.toFixed(2)),
    );
    // The run has 50 ticks. The button is high from tick 10 to 50, 41 ticks or 0.41 s. "held"
    // starts high and drops at 0.03 s, leaving two high ticks and no rising edge. The clock is
    // high in ticks 5 to 9 of each ten, 25 in all.
    expect(summary).toEqual([
      ["0.25", "5.00", "0.05"],
      ["0.41", "1.00", "0.10"],
      ["0.02", "0.00", "0.00"],
      ["0.41", "1.00", "0.10"],
      ["0.41", "1.00", "0.10"],
    ]);
  });
});

describe("resolution", () => {
  const place = (scene: Parameters<typeof samplePack>[0]["scene"]) =>
    resolveScene(samplePack({ scene: scene ?? {} }).scene, { angle: 90 });
  const body = (id: string, transform: object) => ({
    id,
    type: "static" as const,
    transform,
    colliders: [],
  });

  // The child is listed before its parent, so placing must not depend on list order. A turn of 90°
  // about y takes [1, 0, 0] to [0, 0, -1], and the carrier's position adds 2 to y.
  test("puts a child where its turned parent carries it", () => {
    const { bodies, environment } = place({
      bodies: [
        body("child", { parent: "carrier", position: [1, 0, 0] }),
        body("carrier", {
          position: [0, 2, 0],
          rotation: { eulerDeg: [0, { $param: "angle" }, 0] },
        }),
      ],
    });
    const [x, y, z] = bodies[0]?.transform.position ?? [];
    expect(x).toBeCloseTo(0);
    expect(y).toBeCloseTo(2);
    expect(z).toBeCloseTo(-1);
    expect(environment).toEqual({ gravity: [0, 0, 0], frictionCombine: "min" });
  });

  test("refuses what cannot be placed", () => {
    const loop = [body("a", { parent: "b" }), body("b", { parent: "a" })];
    expect(refusal(() => place({ bodies: loop }))).toBe(
      "PARENT_CYCLE body parent chain loops [bodies/a]",
    );
    expect(refusal(() => place({ bodies: [body("a", { parent: "gone" })] }))).toBe(
      "REF_UNKNOWN body 'gone' does not exist",
    );
  });

  test("replaces references anywhere in a design, whatever the names", () => {
    // `JSON.parse` makes "__proto__" an ordinary own key, where an object literal would set the
    // prototype. The scale of 0 must count as given: 2 * 0 + 4 = 4.
    const design = JSON.parse(
      '{"list":[{"x":{"$param":"p","scale":0,"offset":4}},{"$param":"p"}],"__proto__":{"y":1}}',
    );
    const copy = resolveDesignParams(design, { p: 2 });
    expect(JSON.stringify(copy)).toBe('{"list":[{"x":4},2],"__proto__":{"y":1}}');
    // With no values given, the inherited "constructor" must not pass for a parameter's value.
    expect(refusal(() => resolveDesignParams({ a: [{ $param: "constructor" }] }, {}))).toBe(
      "PARAM_UNDECLARED parameter 'constructor' has no value [design/a/0]",
    );
  });

  test("completes parameters and names the known ones", () => {
    const pack = slopePack(0, 30);
    expect(resolveParameters(pack, { angle: 5 })).toEqual({ friction: 0, angle: 5 });
    expect(refusal(() => resolveParameters(pack, { speed: 1 }))).toBe(
      "PARAM_UNKNOWN the experiment has no parameter 'speed' (known: friction, angle) [speed]",
    );
    // NaN compares false with both limits, so it needs a check apart from the range.
    expect(refusal(() => resolveParameters(pack, { angle: Number.NaN }))).toMatch(/^PARAM_INVALID/);
  });
});
