/*
 * Tests the robot engine, its field geometry and its design rules. Most driving tests build a
 * design with `robot`, run it with `run` and compare the reported values with figures worked out
 * from wheel speed and tick length. The ray and line tests call the geometry directly, and the
 * rule tests compare refusal texts or reason codes. The shared fixtures are sized for easy
 * arithmetic, so changing `parts` or `drive` shifts expected numbers in many tests.
 */
import { describe, expect, test } from "vitest";
import type { BodyState, EngineSnapshot, EngineState } from "../../protocol/messages.ts";
import { DesignRun, messagesOf, reasonOf, refusalOf } from "../../testing/designRuns.ts";
import type { ProgramDesign } from "../automation/document.ts";
import type { RobotDesign, RobotField, RobotParts, RobotSensor } from "./document.ts";
import { type RobotEditorOptions, robotOperations } from "./editing.ts";
import { RoboticsEngine } from "./engine.ts";
import { onLine, rayDistance } from "./field.ts";
import { robotRules } from "./rules.ts";
import type { RobotReport } from "./simulation.ts";

/** Drives with these commands from the start. */
const drive = (left: number, right: number): ProgramDesign => ({
  schemaVersion: "0.1",
  kind: "program",
  inputs: [
    { id: "near", type: "number", min: 0, max: 200 },
    { id: "dark", type: "bool" },
    { id: "stop", type: "bool" },
  ],
  outputs: [
    { id: "l", type: "number", min: -100, max: 100 },
    { id: "r", type: "number", min: -100, max: 100 },
    { id: "full", type: "bool", initial: 1 },
  ],
  initial: "go",
  states: [
    {
      id: "go",
      x: 0,
      y: 0,
      entry: [
        { set: "l", to: left },
        { set: "r", to: right },
      ],
    },
    {
      id: "halt",
      x: 1,
      y: 0,
      entry: [
        { set: "l", to: 0 },
        { set: "r", to: 0 },
      ],
    },
  ],
  transitions: [{ id: "t", from: "go", to: "halt", when: { input: "stop" } }],
});
/**
 * Both wheels follow the program. A test that passes its own `links` replaces these, and a wheel
 * without a link then stands still.
 */
const motors = [
  { motor: "left" as const, output: "l" },
  { motor: "right" as const, output: "r" },
];
/**
 * The chassis has a diagonal of 0.2 m, so the robot collides as a disc of 0.1 m radius. A time
 * constant of 0 takes away the lag, and the battery at its rated voltage leaves the speed
 * unscaled.
 */
const parts: RobotParts = {
  chassis: { length: 0.12, width: 0.16, mass: 1 },
  wheels: { radius: 0.05, track: 0.1 },
  motors: { maxRpm: 60, timeConstant: 0 },
  battery: { voltage: 6, ratedVoltage: 6 },
  start: { x: 1, y: 1, heading: 0 },
  sensors: [],
};
/**
 * Merges one level deep: a member given in `field`, `own` or `rest` replaces the default one
 * whole.
 */
const robot = (
  field: Partial<RobotField>,
  own: Partial<RobotParts>,
  rest: Partial<RobotDesign> = {},
): RobotDesign => ({
  schemaVersion: "0.1",
  kind: "robot",
  field: { width: 4, height: 3, ...field },
  robot: { ...parts, ...own },
  program: drive(100, 100),
  links: { motors },
  ...rest,
});
/**
 * Each call makes a new engine, so runs share no state.
 */
const run = (design: RobotDesign, dt = 0.02) =>
  new DesignRun<RobotReport>(new RoboticsEngine(), design, "discrete", dt);

/** One turn a second of a wheel of 5 cm. */
const fullSpeed = 2 * Math.PI * 0.05;

describe("driving", () => {
  test("straight ahead, on the spot, and slower with a weaker battery", () => {
    // 50 ticks of 0.02 s make one second. With no obstacles on the field, the clearance is
    // reported as 99.
    const ahead = run(robot({}, {})).step(50);
    expect(ahead.values.x).toBeCloseTo(1 + fullSpeed, 8);
    expect(ahead.values).toMatchObject({ y: 1, heading: 0, turn_rate: 0, min_clearance: 99 });

    // Opposite wheel speeds cancel at the centre, so the robot turns without travelling. The
    // expected rate is 360 degrees per second.
    const spinning = run(robot({}, {}, { program: drive(-100, 100) })).step(10);
    expect(spinning.values).toMatchObject({ x: 1, y: 1, speed: 0, distance: 0 });
    // the wheels are half the track from the centre
    expect(spinning.values.turn_rate).toBeCloseTo((fullSpeed / 0.05) * (180 / Math.PI), 6);

    // Half the voltage and half the command leave a quarter of the full speed. It is negative in
    // reverse, while `max_speed` counts the amount only.
    const battery = { voltage: 3, ratedVoltage: 6 };
    const weak = run(robot({}, { battery }, { program: drive(-50, -50) })).step();
    expect(weak.values.speed).toBeCloseTo(-fullSpeed / 4, 8);
    expect(weak.values.max_speed).toBeCloseTo(fullSpeed / 4, 8);

    // A bool output that is on counts as a command of 100. The right wheel has no link, so the
    // centre moves at the mean of 100 and 0.
    const links = { motors: [{ motor: "left" as const, output: "full" }] };
    const switched = run(robot({}, {}, { links })).step();
    expect(switched.values).toMatchObject({ "motor:left": 100, "motor:right": 0 });
    expect(switched.values.speed).toBeCloseTo(fullSpeed / 2, 8);
  });

  test("an arc comes back to where it began", () => {
    // the wheels' speeds are 3 to 1, so the centre runs on a circle of one track around
    const circling = run(robot({}, {}, { program: drive(30, 90) }), 0.001);
    // The centre moves at 60 percent of full speed, the mean of 30 and 90. A circle of 0.1 m
    // radius then takes 0.1 / 0.03 = 3.33 s, or about 3333 ticks of 1 ms.
    const turn = (2 * Math.PI * 0.1) / (0.6 * fullSpeed);
    circling.step(Math.round(turn / 2 / 0.001));
    // The circle's centre is at (1, 1.1), so half a turn ends straight above the start.
    expect(circling.values.x).toBeCloseTo(1, 3);
    expect(circling.values.y).toBeCloseTo(1.2, 3);
    // Near half a turn, the heading may come out just below 180 or just above -180.
    expect(Math.abs(circling.values.heading!)).toBeCloseTo(180, 0);
    circling.step(Math.round(turn / 2 / 0.001));
    expect(circling.values.y).toBeCloseTo(1, 3);
    // The distance adds up along the path, so it is the circumference although the robot is back
    // at its start.
    expect(circling.values.distance).toBeCloseTo(2 * Math.PI * 0.1, 3);
  });

  test("wheels follow their commands with a lag, and commands act one tick later", () => {
    const lazy = run(robot({}, { motors: { maxRpm: 60, timeConstant: 0.1 } }));
    // Each call to `step` moves the same run on by one tick.
    const speeds = [1, 2, 3].map(() => lazy.step().values.speed! / fullSpeed);
    // A tick of 0.02 s closes 0.02 / 0.1 = 0.2 of the gap to the command, which gives 0.2, 0.36
    // and 0.488 of full speed.
    speeds.forEach((speed, i) => {
      expect(speed).toBeCloseTo(1 - 0.8 ** (i + 1), 8);
    });

    // Uses the client directly, because these steps carry live inputs.
    const { client } = run(robot({}, {}));
    const step = (inputs: object) =>
      client.call<Required<EngineState>>("step", { ticks: 1, inputs }, "state").values;
    // The program halts within this tick, but the wheels still run it on the command from before.
    expect(step({ stop: 1 })).toMatchObject({ "motor:left": 0, "in_state:halt": 1 });
    // After two ticks the way is that of one tick at full speed: the first one moved and the
    // second did not.
    expect(step({})).toMatchObject({ speed: 0, distance: expect.closeTo(fullSpeed * 0.02, 8) });
  });

  test("a crash ends the way but not the program", () => {
    const box = { id: "box", x: 1.5, y: 0.5, w: 0.2, h: 1 };
    const crashing = run(robot({ obstacles: [box] }, {})).step(100);
    const { values, report } = crashing;
    // a tick's way short of touching at 1.5 m with a radius of 10 cm
    const ticks = Math.floor(0.4 / (fullSpeed * 0.02));
    // A tick covers about 6.28 mm, so 63 ticks fit into the free 0.4 m. The 64th would overlap the
    // box and is not driven, which puts the crash at 1.28 s. The tick count and the motor command
    // show that the program went on to the end.
    expect(values).toMatchObject({ crashed: 1, speed: 0, ticks: 100, "motor:left": 100 });
    expect(values.x).toBeCloseTo(1 + ticks * fullSpeed * 0.02, 8);
    expect(values.crash_time).toBeCloseTo((ticks + 1) * 0.02, 8);
    // Touching would be at x = 1.4, so the clearance is what the last whole tick left over.
    expect(values.min_clearance).toBeCloseTo(1.4 - values.x!, 8);
    expect(report).toMatchObject({ crashed: true, pose: { x: values.x, y: 1 } });
  });

  test("a thin wall stops the fastest robot", () => {
    const { chassis, wheels, battery } = parts;
    // If speed grows with the voltage, as in the battery test, this robot covers about 0.42 m in a
    // tick. Its disc is 0.25 m across and the wall 0.02 m thick, so looking only at where ticks
    // end could miss the wall.
    const fast = {
      chassis: { ...chassis, length: 0.2, width: 0.15 },
      wheels: { ...wheels, radius: 0.1 },
      motors: { maxRpm: 1000, timeConstant: 0 },
      battery: { ...battery, voltage: 12 },
    };
    // The wall spans the field's full height, so there is no way round it. The goal behind it
    // would get a time if the robot came through.
    const field = {
      width: 10,
      obstacles: [{ id: "wall", x: 5, y: 0, w: 0.02, h: 3 }],
      goal: { x: 8, y: 1, r: 0.5 },
    };
    // The starts are 5 cm apart over about one tick's way, so the wall falls at different places
    // within a tick.
    for (let x = 1; x < 1.42; x += 0.05) {
      const start = { x, y: 1, heading: 0 };
      const { values } = run(robot(field, { ...fast, start })).step(30);
      expect(values).toMatchObject({ crashed: 1, goal_time: -1 });
      expect(values.x).toBeLessThan(5);
    }
  });

  test("the goal and the checkpoints are reached once each, and may be out of order", () => {
    // Circles of 5 cm radius, centred on the robot's straight way along y = 1.
    const at = (id: string, x: number) => ({ id, x, y: 1, r: 0.05 });
    // 250 ticks are 5 s and bring the robot to about x = 2.57, past the goal but far from 3.9.
    const course = (checkpoints: ReturnType<typeof at>[]) =>
      run(robot({ goal: at("", 2), checkpoints }, {})).step(250).values;
    // `a` and `b` are the same circle, so they are reached in the same tick, and that still counts
    // as in order.
    const values = course([at("a", 1.2), at("b", 1.2), at("c", 1.8)]);
    expect(values).toMatchObject({ checkpoints_reached: 3, checkpoints_in_order: 1 });
    // The robot's centre has to enter the circle: 0.15 m take 23.9 ticks, so the time is that of
    // tick 24, or 0.48 s.
    expect(values["checkpoint_time:a"]).toBeCloseTo(Math.ceil(0.15 / fullSpeed / 0.02) * 0.02, 8);
    expect(values.goal_time).toBeCloseTo(Math.ceil(0.95 / fullSpeed / 0.02) * 0.02, 8);
    expect(course([at("a", 1.8), at("b", 1.2)])).toMatchObject({
      checkpoints_reached: 2,
      checkpoints_in_order: 0,
    });
    // A checkpoint that was not reached has the time -1, and the order counts as kept only when
    // the others are reached as well.
    expect(course([at("a", 1.2), at("b", 3.9)])).toMatchObject({
      "checkpoint_time:b": -1,
      checkpoints_reached: 1,
      checkpoints_in_order: 0,
    });
  });

  test("the trail keeps the last 300 of its points, and the body lies in space", () => {
    const slow = run(robot({}, { start: { x: 1, y: 1, heading: 90 } }, { program: drive(1, 1) }));
    // The counts fit one point every five ticks: ticks 0, 5 and 10 lie within the first 14. After
    // 1500 ticks there would be 301 points, so the start drops out and the first point kept lies
    // above y = 1.
    expect(slow.step(14).report.trail).toHaveLength(3);
    expect(slow.report.trail[0]).toEqual([1, 1]);
    expect(slow.step(1486).report.trail).toHaveLength(300);
    expect(slow.report.trail[0]![1]).toBeGreaterThan(1);

    const { bodies } = slow.client.call<{ bodies: BodyState[] }>("step", { ticks: 1 }, "state");
    const [{ position, rotation, linearVelocity }] = bodies as [BodyState];
    // The field's y becomes -z in space, and this is tick 1501 at one percent of full speed. A
    // heading of 90 degrees makes the quaternion's y part the sine of 45 degrees.
    expect(position[2]).toBeCloseTo(-1 - 1501 * 0.02 * 0.01 * fullSpeed, 8);
    expect(rotation[1]).toBeCloseTo(Math.SQRT1_2, 12);
    expect(linearVelocity[2]).toBeCloseTo(-0.01 * fullSpeed, 12);
  });

  test("a heading to the left is 180 degrees, also by a rounding", () => {
    // Headings are reported above -180 and up to 180. The last case would round to -180 and has to
    // come out as 180, so the range must still hold after rounding.
    for (const heading of [180, -180, 540, -179.9999999999]) {
      const { values, report } = run(robot({}, { start: { x: 1, y: 1, heading } }));
      expect([values.heading, report.pose.heading]).toEqual([180, 180]);
    }
  });

  test("a run goes on from its snapshot", () => {
    // The checkpoint is passed at tick 13, before the snapshot. The restored run never meets it
    // again, so the states can match only if the snapshot carries its time.
    const design = robot({ checkpoints: [{ id: "c", x: 1.1, y: 1, r: 0.02 }] }, {});
    const { client } = run(design).step(30);
    const snapshot = client.call<EngineSnapshot>("snapshot", {}, "snapshotData");
    const later = client.call("step", { ticks: 30 }, "state");
    const other = run(design).client;
    other.call("restore", snapshot, "ok");
    expect(other.call("step", { ticks: 30 }, "state")).toEqual(later);
    // The design without the checkpoint is a different robot, so its engine must turn the snapshot
    // down.
    expect(() => run(robot({}, {})).client.call("restore", snapshot, "ok")).toThrow(
      "snapshot does not belong to this robot",
    );
    // 15001 ticks of 0.02 s are 300.02 s.
    expect(() => run(design).step(15001)).toThrow("a robot runs at most 300 s");
  });
});

describe("sensors", () => {
  test("a ray ends at the first wall or obstacle", () => {
    const field = {
      width: 4,
      height: 3,
      obstacles: [
        { id: "far", x: 3, y: 0, w: 0.5, h: 3 },
        { id: "near", x: 2, y: 0.5, w: 0.5, h: 1 },
      ],
    };
    // Besides plain hits, the cases cover a range that ends first, a start inside an obstacle,
    // which gives 0, and a ray through the gap between the two boxes. The ray at 45 degrees meets
    // the near box exactly at its corner.
    const cases: [number, number, number, number, number][] = [
      // x, y, degrees, range, distance
      [1, 1, 0, 10, 1],
      [1, 1, 0, 0.5, 0.5],
      [1, 1, 180, 10, 1],
      [1, 1, 90, 10, 2],
      [1, 2, 0, 10, 2],
      [1, 1, -45, 10, Math.SQRT2],
      [1.5, 0, 45, 10, Math.SQRT1_2],
      [2.2, 1, 0, 10, 0],
      [2.75, 1, 90, 10, 2],
      [2.25, 2, -90, 10, 0.5],
    ];
    for (const [x, y, degrees, range, distance] of cases) {
      const found = rayDistance(x, y, (degrees * Math.PI) / 180, range, field);
      expect(found, `${x} ${y} ${degrees}`).toBeCloseTo(distance, 12);
    }
  });

  test("a line is seen up to half its width, round its corners and ends", () => {
    // The second line has two equal points. A segment without length must still count as a disc of
    // half the line's width.
    const lines = [
      {
        id: "l",
        width: 0.1,
        points: [
          [1, 1],
          [2, 1],
          [2, 2],
        ] as [number, number][],
      },
      {
        id: "dot",
        width: 0.1,
        points: [
          [0.5, 2],
          [0.5, 2],
        ] as [number, number][],
      },
    ];
    const field = { width: 4, height: 3, lines };
    // The point (2.03, 0.97) is about 0.042 m from the corner at (2, 1), within the half width of
    // 0.05.
    const seen = [
      [1.5, 1.049],
      [2.049, 1.5],
      [0.96, 1],
      [2.03, 0.97],
      [0.5, 2.04],
    ] as const;
    // The point (2.04, 0.96) is about 0.057 m from the corner. A square corner would include it, a
    // round one does not.
    const missed = [
      [1.5, 1.051],
      [0.94, 1],
      [2.04, 0.96],
      [1.5, 1.5],
      [0.5, 2.06],
    ] as const;
    for (const [x, y] of seen) expect(onLine(x, y, field), `${x} ${y}`).toBe(true);
    for (const [x, y] of missed) expect(onLine(x, y, field), `${x} ${y}`).toBe(false);
  });

  test("readings reach the program from where the sensors sit", () => {
    // The robot faces up the field, so its forward is +y and its left is -x. These links leave out
    // the motors, so it stays where it is.
    const design = robot(
      {
        lines: [
          {
            id: "l",
            width: 0.02,
            points: [
              [0.9, 0.5],
              [0.9, 2],
            ],
          },
        ],
      },
      {
        start: { x: 1, y: 1, heading: 90 },
        sensors: [
          { id: "eye", type: "distance", x: 0.066, y: 0, angle: 0, range: 2 },
          { id: "side", type: "distance", x: 0, y: 0, angle: 90, range: 0.5 },
          { id: "floor", type: "line", x: 0, y: 0.1 },
        ],
      },
      {
        program: drive(0, 0),
        links: {
          sensors: [
            { sensor: "eye", input: "near" },
            { sensor: "floor", input: "dark" },
          ],
        },
      },
    );
    const sensing = run(design);
    // The eye sits at y = 1.066 and sees the wall at y = 3, which is 193.4 cm away. The side
    // sensor faces the wall 1 m to the left but stops at its range of 50 cm. The floor sensor is
    // at (0.9, 1), on the line. The readings are there before the first step.
    expect(sensing.report.sensors).toEqual({ eye: 193.4, side: 50, floor: 1 });
    // Five ticks of 0.02 s on the line make 0.1 s.
    expect(sensing.step(5).values).toMatchObject({
      "input:near": 193.4,
      "input:dark": 1,
      "sensor_on_time:floor": 0.1,
    });
  });
});

/**
 * The range of 2 m is 200 cm, exactly the maximum of the input `near`.
 */
const eye: RobotSensor = { id: "eye", type: "distance", x: 0, y: 0, angle: 0, range: 2 };
const floor: RobotSensor = { id: "floor", type: "line", x: 0, y: 0 };
/**
 * Gives the refusal as text, or an empty string when the design passes. It takes a plain object,
 * because some cases are not valid designs by type.
 */
const refusal = (design: object) => refusalOf(() => robotRules.validate(design as RobotDesign));

describe("robot rules", () => {
  test("a faulty robot is refused with its first fault", () => {
    // Mounts both sensors but links just one. `change` can replace further top-level members, such
    // as the program.
    const linked = (sensor: string, input: string, change: object = {}) =>
      robot({}, { sensors: [eye, floor] }, { links: { sensors: [{ sensor, input }] }, ...change });
    const box = (x: number, w: number) => ({ id: "b", x, y: 0, w, h: 0.1 });
    // Each case pairs a design with its refusal, message first and path second; an empty text
    // means accepted. Several sit right at a limit: an obstacle from 3.5 to 4.01 m leaves the 4 m
    // field, and a start at 0.1 m touches the wall, which is allowed, while 0.09 m overlaps it.
    // The checkpoint is refused only for its id, which an obstacle has already.
    const cases: [object, string][] = [
      [robot({ width: 20, height: 20 }, {}), ""],
      [robot({ width: 20.5 }, {}), "the field is at most 20 m on each side | design/field"],
      // 0.1 + 0.7 and 0.7 + 0.1 may differ from 0.8 in their last place
      [robot({ width: 1.2, obstacles: [box(0.1, 0.7), { ...box(0.4, 0.8), id: "c" }] }, {}), ""],
      [
        robot({ obstacles: [box(3.5, 0.51)] }, {}),
        "an obstacle is a box inside the field with a unique id | design/field/obstacles/0",
      ],
      [
        robot(
          {
            lines: [
              {
                id: "l",
                width: 0.25,
                points: [
                  [0, 0],
                  [1, 1],
                ],
              },
            ],
          },
          {},
        ),
        "a line has a width up to 0.2 m and 2 to 64 points inside the field | design/field/lines/0",
      ],
      [
        robot({ obstacles: [box(0, 0.1)], checkpoints: [{ id: "b", x: 1, y: 1, r: 1 }] }, {}),
        "a checkpoint is a circle inside the field with a unique id | design/field/checkpoints/0",
      ],
      [
        robot({}, { motors: { maxRpm: 60, timeConstant: -1 } }),
        "motors need a speed up to 1000 rpm and a time constant up to 5 s | design/robot/motors",
      ],
      [robot({}, { start: { x: 0.1, y: 1, heading: 0 } }), ""],
      [
        robot({}, { start: { x: 0.09, y: 1, heading: 0 } }),
        "the robot starts touching a wall or an obstacle | design/robot/start",
      ],
      [
        robot({}, { sensors: Array(9).fill(eye) }),
        "limit_exceeded: at most 8 sensors | design/robot/sensors",
      ],
      [
        { ...robot({}, {}), robot: { ...parts, sensors: {} } },
        "at most 8 sensors | design/robot/sensors",
      ],
      [
        robot({}, { sensors: [floor, { ...eye, range: 11 }] }),
        "a sensor is a line sensor or a distance sensor with an angle and a range up to 10 m | design/robot/sensors/1",
      ],
      [
        robot({}, {}, { program: { ...drive(0, 0), initial: "gone" } }),
        "program: the initial state 'gone' does not exist | design/program/initial",
      ],
      [linked("nose", "near"), "sensor 'nose' does not exist | design/links/sensors/0"],
      [linked("eye", "near"), ""],
      [
        linked("eye", "dark"),
        "a distance sensor needs a number input from 0 to at least 200 (cm) | design/links/sensors/0",
      ],
      [linked("floor", "near"), "a line sensor needs a bool input | design/links/sensors/0"],
      [
        robot(
          {},
          { sensors: [floor, { ...floor, id: "back" }] },
          {
            links: {
              sensors: [
                { sensor: "floor", input: "dark" },
                { sensor: "back", input: "dark" },
              ],
            },
          },
        ),
        "input 'dark' does not exist or is linked twice | design/links/sensors/1",
      ],
      [
        linked("floor", "dark", {
          program: { ...drive(0, 0), test: { changes: [{ t: 1, input: "dark", value: 1 }] } },
        }),
        "input 'dark' comes from a sensor; the test cannot set it | design/program/test",
      ],
      [
        robot({}, {}, { links: { motors: [motors[0]!, motors[0]!] } }),
        "a motor link names the left or the right motor once | design/links/motors/1",
      ],
      [
        robot({}, {}, { links: { motors: [{ motor: "left", output: "near" }] } }),
        "output 'near' must be a bool or a number within -100..100 (%) | design/links/motors/0",
      ],
    ];
    for (const [design, text] of cases) {
      const limit = text.startsWith("limit_exceeded: ");
      // Texts without the prefix get the code `invalid_design`. The `&&` keeps an empty text
      // empty, so accepted designs compare equal to "".
      const expected = limit ? text.replace(": ", " | ") : text && `invalid_design | ${text}`;
      expect(refusal(design)).toBe(expected);
    }
  });

  test("an input as long as the sensor's largest reading is enough, for every range", () => {
    // Metres times 100 may miss the whole number: 1.1 * 100 gives slightly more than 110. A bare
    // comparison with the input's maximum would then refuse some of these ranges.
    for (let centimetres = 1; centimetres <= 1000; centimetres++) {
      const program = drive(0, 0);
      // `drive` returns a new object on each call, so this change stays within one round.
      program.inputs![0]!.max = centimetres;
      const links = { sensors: [{ sensor: "eye", input: "near" }] };
      const ranged = (range: number) =>
        refusal(robot({}, { sensors: [{ ...eye, range }] }, { program, links }));
      expect(ranged(centimetres / 100)).toBe("");
      // The extra 0.06 cm rounds up to a tenth, so the input would need that tenth more. At 1000
      // cm the range itself would go over its limit of 10 m and be refused for that.
      if (centimetres < 1000) {
        expect(ranged(centimetres / 100 + 0.0006)).toMatch(`at least ${centimetres}.1 (cm)`);
      }
    }
  });

  test("every value that the engine reports has a unit, and nothing else has", () => {
    // One checkpoint and both kinds of sensor bring in the values that exist only with such parts.
    const design = robot(
      { checkpoints: [{ id: "c", x: 1, y: 1, r: 1 }] },
      { sensors: [eye, floor] },
    );
    const { values } = run(design);
    for (const key of Object.keys(values)) expect(robotRules.value(design, key), key).toBeTruthy();
    expect(robotRules.value(design, "sensor:eye")).toEqual({ unit: "cm" });
    expect(robotRules.value(design, "sensor:floor")).toEqual({ unit: "1" });
    // A distance sensor has no on-time, and there is no motor `up`. The last key makes sure that
    // members inherited by plain objects are not taken for values.
    for (const key of ["sensor_on_time:eye", "motor:up", "sensor", "constructor"]) {
      expect(robotRules.value(design, key), key).toBeNull();
    }
    // Without checkpoints in the design, their count is not a known value either.
    expect(robotRules.value(robot({}, {}), "checkpoints_reached")).toBeNull();
  });

  test("an edit stays within the task, and editors can tell what was wrong", () => {
    const lesson = robot({}, { sensors: [floor] });
    const bigWheels = { radius: 0.1, track: 0.1 };
    const program = drive(50, 50);
    // Leaves program edits only the actions on output `l`, while the lesson's program also sets
    // `r`.
    const all: RobotEditorOptions = {
      operations: [...robotOperations],
      wheels: [bigWheels, parts.wheels],
      sensors: [eye, floor],
      program: { operations: ["actions"], outputs: ["l"] },
    };
    // Copies the lesson with some robot parts and top-level members replaced; the lesson itself
    // stays as it is for the next case.
    const change = (own: object, rest: object = {}) => ({
      ...lesson,
      robot: { ...lesson.robot, ...own },
      ...rest,
    });
    const start = { x: 2, y: 1, heading: 0 };
    // Each case holds an edit, the task's options and the problems expected in order. An offered
    // part must match as a whole, so the eye with a range of 1 instead of 2 counts as not offered.
    // In the last case both outputs change, but only `r` is reported.
    const cases: [object, RobotEditorOptions, string[]][] = [
      [change({ wheels: bigWheels, sensors: [eye], start }, { links: {} }), all, []],
      [
        change({ wheels: { radius: 0.2, track: 0.1 }, sensors: [{ ...eye, range: 1 }], paint: 1 }),
        all,
        [
          "this wheels is not offered in this task",
          "sensor 'eye' is not offered in this task",
          "'robot.paint' cannot be changed in the editor",
        ],
      ],
      [
        change({ wheels: bigWheels, start, sensors: [] }, { field: {}, links: {}, program }),
        { operations: [] },
        [
          "'field' cannot be changed in the editor",
          "the wheels cannot be changed in this task",
          "the start cannot be changed in this task",
          "the sensors cannot be changed in this task",
          "the wiring cannot be changed in this task",
          "the program cannot be changed in this task",
        ],
      ],
      [
        change({}, { program }),
        all,
        ["program: state 'go': output 'r' is not offered in this task"],
      ],
    ];
    for (const [edited, task, problems] of cases) {
      expect(messagesOf(robotRules.editProblems(lesson, edited as RobotDesign, task))).toEqual(
        problems,
      );
    }

    // These codes let a caller tell refusals apart without reading the text. `near2` is no input
    // of the program, and a missing input shares its code with one that is linked twice.
    const reasons: [RobotDesign, string][] = [
      [robot({}, { start: { x: 0, y: 0, heading: 0 } }), "blockedStart"],
      [robot({}, {}, { program: { ...program, initial: "gone" } }), "initialState"],
      ...(["eye near2 linkedTwice", "eye dark distanceInput", "floor near lineInput"] as const).map(
        (link): [RobotDesign, string] => {
          // The defaults only satisfy the type checker, as each text has three words.
          const [sensor = "", input = "", reason = ""] = link.split(" ");
          const links = { sensors: [{ sensor, input }] };
          return [robot({}, { sensors: [eye, floor] }, { links }), reason];
        },
      ),
    ];
    for (const [design, reason] of reasons) {
      expect(reasonOf(() => robotRules.validate(design))?.reason).toBe(reason);
    }
  });
});
