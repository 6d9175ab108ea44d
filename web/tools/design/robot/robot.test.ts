import { expect, test } from "vitest";
import type { RobotDesign, RobotSensor } from "../../../../core/src/engines/robotics/document.ts";
import {
  type RobotEditorOptions,
  robotOperations,
} from "../../../../core/src/engines/robotics/editing.ts";
import { createEngineRegistry } from "../../../../core/src/run/engines.ts";
import { seededRandom } from "../../../../core/src/testing/designRuns.ts";
import { samplePack } from "../../../../core/src/testing/loadedPack.ts";
import { boxAround, overlap } from "../../boards/boxes.ts";
import { DesignModel } from "../designModel.ts";
import { DesignTrial } from "../designTrial.ts";
import { robotProgram } from "../program/run.ts";
import { numberPlaces } from "./fieldLayout.ts";
import { RobotPanel } from "./panel.ts";

const eye: RobotSensor = { id: "eye", type: "distance", x: 0.1, y: 0, angle: 0, range: 1 };
const line: RobotSensor = { id: "line", type: "line", x: 0.1, y: 0 };
const small = { radius: 0.02, track: 0.14 };

const design: RobotDesign = {
  schemaVersion: "0.1",
  kind: "robot",
  field: { width: 2, height: 2, checkpoints: ["a", "b"].map(id => ({ id, x: 1, y: 1, r: 0.1 })) },
  robot: {
    chassis: { length: 0.2, width: 0.15, mass: 1 },
    wheels: { radius: 0.03, track: 0.14 },
    motors: { maxRpm: 120, timeConstant: 0.05 },
    battery: { voltage: 6, ratedVoltage: 6 },
    start: { x: 0.5, y: 0.5, heading: 0 },
    sensors: [eye],
  },
  program: {
    schemaVersion: "0.1",
    kind: "program",
    inputs: [
      { id: "ahead", type: "number", min: 0, max: 100 },
      { id: "near", type: "number", min: 0, max: 50 },
      { id: "dark", type: "bool" },
    ],
    outputs: [
      { id: "drive", type: "bool" },
      { id: "tone", type: "number", min: 0, max: 255 },
    ],
    states: [{ id: "s1", x: 0, y: 0 }],
    initial: "s1",
    transitions: [],
  },
  links: { sensors: [{ sensor: "eye", input: "ahead" }] },
};

function edit(change: Partial<RobotEditorOptions> = {}, field = design.field) {
  const options: RobotEditorOptions = {
    operations: [...robotOperations],
    wheels: [small],
    sensors: [line, eye],
    program: { operations: ["add_state"], outputs: ["drive"] },
    ...change,
  };
  const said: string[] = [];
  const model = new DesignModel<RobotDesign, RobotEditorOptions>(options, { ...design, field });
  const panel = new RobotPanel({
    model,
    pack: samplePack({ design }),
    lang: "en",
    say: (_key, vars) => said.push(String(vars?.why)),
    translate() {},
  });
  return { model, panel, parts: panel.parts.ed, program: panel.program.ed, said };
}

test("the lesson's own wheels, which aren't offered, can be mounted again", () => {
  const { model, parts } = edit();
  expect(parts.offered("wheels")).toEqual([design.robot.wheels, small]);
  parts.setPart("wheels", small);
  expect(parts.offered("wheels")).toEqual([design.robot.wheels, small]);
  parts.setPart("wheels", design.robot.wheels);
  expect([model.design, parts.offered("motors")]).toEqual([design, []]);
});

test("a sensor comes and goes with its connection, and an input has one sensor", () => {
  const { model, parts } = edit();
  parts.setSensor("eye", false);
  expect(model.design.robot.sensors).toEqual([]);
  expect(model.design.links.sensors).toEqual([]);
  model.undo();
  expect(model.design).toEqual(design);

  parts.setSensor("line", true);
  expect(model.design.robot.sensors).toEqual([line, eye]);
  parts.linkSensor("line", "dark");
  parts.linkSensor("eye", null);
  expect(model.design.links.sensors).toEqual([{ sensor: "line", input: "dark" }]);

  parts.linkMotor("right", "drive");
  parts.linkMotor("left", "drive");
  expect(model.design.links.motors?.map(({ motor }) => motor)).toEqual(["left", "right"]);
});

test("every edit that the task refuses is refused in the learner's words", () => {
  type Editor = ReturnType<typeof edit>;
  const refused = (
    attempt: (editor: Editor) => unknown,
    of: "parts" | "program" = "parts",
    options: Partial<RobotEditorOptions> = {},
  ) => {
    const editor = edit(options);
    editor.panel[of].attempt(() => attempt(editor));
    expect(editor.model.design).toEqual(design);
    return editor.said;
  };
  const drag = (x: number) => (editor: Editor) => {
    editor.parts.beginMove();
    editor.parts.dragMove(x, 0.5);
    return editor.model.endDrag();
  };
  expect([
    refused(({ parts }) => parts.linkSensor("eye", "near")),
    refused(({ parts }) => parts.linkSensor("eye", "dark")),
    refused(({ parts }) => parts.setPart("wheels", { radius: 0.05, track: 0.14 })),
    refused(({ parts }) => parts.setPart("wheels", small), "parts", { operations: [] }),
    refused(drag(0.05)),
    refused(drag(-1)),
    refused(({ program }) => program.setEntry("s1", [{ set: "drive", to: 1 }]), "program"),
    refused(({ program }) => program.addState(0, 5), "program", { operations: ["wheels"] }),
  ]).toEqual([
    ["a distance sensor gives a number in cm: connect it to a number input"],
    ["a distance sensor gives a number in cm: connect it to a number input"],
    ["this task doesn't offer that"],
    ["this task doesn't offer that"],
    ["the robot would start touching a wall or an obstacle"],
    ["the robot would start touching a wall or an obstacle"],
    ["this part of the program is fixed in this task"],
    ["this task doesn't offer that"],
  ]);
});

test("the program is edited within the robot and shares its steps back", () => {
  const { model, parts, program } = edit();
  expect([program.offers("state"), program.offers("transition")]).toEqual([true, false]);
  parts.setPart("wheels", small);
  expect(program.addState(0, 5)).toBe("s2");
  expect(model.design.program.states).toHaveLength(2);
  model.undo();
  expect(model.design).toMatchObject({ robot: { wheels: small }, program: design.program });
  model.undo();
  expect(model.design).toEqual(design);
});

test("a robot under way isn't said to have missed its goal", () => {
  const { model, panel } = edit({}, { ...design.field, goal: { x: 1.5, y: 1.5, r: 0.1 } });
  const determinism = { engine: "vornalis.robotics", integrator: "discrete" } as const;
  const pack = samplePack({ design, determinism });
  const trial = new DesignTrial(pack, createEngineRegistry(), model as never, () => {});
  const missed = () => {
    panel.showReport(trial.report);
    return panel.results().lines.includes("Did not reach the goal");
  };
  const { session } = trial.begin();
  session.start();
  session.step();
  expect(missed()).toBe(false);
  session.run();
  expect(missed()).toBe(true);
});

test("each checkpoint's number stands at its circle, clear of boxes and walls", () => {
  const random = seededRandom(3);
  const within = (low: number, high: number) => low + (high - low) * random();
  for (let round = 0; round < 50; round++) {
    const checkpoints = ["a", "b", "c", "d"].map((id, i) => {
      const r = within(0.05, 0.15);
      return { id, x: 0.5 + i + within(-0.2, 0.2), y: within(r, 2 - r), r };
    });
    const obstacles = [1, 2, 3].map(i => ({
      id: `o${i}`,
      x: i - 0.05,
      y: within(0, 1),
      w: 0.1,
      h: 1,
    }));
    const pixel = 0.005;
    const places = numberPlaces({ width: 4, height: 2, obstacles, checkpoints }, { pixel });
    places.forEach(([x, y], i) => {
      const gaps = checkpoints.map(point => Math.hypot(point.x - x, point.y + y) - point.r);
      expect(gaps.indexOf(Math.min(...gaps))).toBe(i);
      const box = boxAround([x, y], 9 * pixel, 6.5 * pixel);
      const covered = obstacles
        .map(({ x, y, w, h }) => ({ x0: x, y0: -y - h, x1: x + w, y1: -y }))
        .reduce((sum, thing) => sum + overlap(box, thing), 0);
      expect(covered).toBeCloseTo(0, 9);
      expect([box.x0 >= 0, box.x1 <= 4, box.y0 >= -2, box.y1 <= 0]).not.toContain(false);
    });
  }
});

test("before a run the program's inputs have what the sensors read at the start", () => {
  const { sensed } = robotProgram(design, null);
  expect([...sensed]).toEqual([["ahead", 100]]);
  const start = { x: 1.6, y: 0.5, heading: 0 };
  const near = robotProgram({ ...design, robot: { ...design.robot, start } }, null);
  expect([...near.sensed]).toEqual([["ahead", 30]]);
});

test("the names of the robot's values are in words, also of a sensor that isn't mounted", () => {
  const { panel } = edit({ sensors: [line, eye, { ...eye, id: "spare" }] });
  const keys = [
    ...["min_clearance", "sensor:eye", "sensor:spare", "sensor:gone", "motor:right"],
    ...["checkpoint_time:b", "time", "time_in:s1"],
  ];
  expect(keys.map(key => panel.valueLabel(key, "en"))).toEqual([
    ...["Closest to an obstacle (m)", "distance sensor eye reads", "distance sensor spare reads"],
    ...["sensor:gone", "Right motor"],
    ...["Checkpoint 2 reached at (s)", "Time (s)", "Time in state s1 (s)"],
  ]);
});
