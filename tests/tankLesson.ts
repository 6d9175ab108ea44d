import { readFileSync } from "node:fs";
import "../core/src/node/index.ts";
import type { ControlDesign } from "../core/src/engines/control-systems/document.ts";
import type { ControlEditorOptions } from "../core/src/engines/control-systems/editing.ts";
import type { DesignEditorTask } from "../core/src/lesson/designEditor.ts";
import { jsonFileBytes, writePack } from "../core/src/packs/archiveWriter.ts";
import { loadPack } from "../core/src/packs/loadPack.ts";

const tank: ControlDesign = {
  schemaVersion: "0.1",
  kind: "control",
  plant: { type: "first", quantity: "level", gain: 0.8, tau: 30, rest: 10, min: 0, max: 100 },
  sensor: { sample: 0.1 },
  controller: { type: "pi", kp: 2, ki: 0.5 },
  actuator: { min: 0, max: 100 },
  setpoint: [{ t: 0, value: 80 }],
};

const options: ControlEditorOptions = {
  operations: ["controller", "kp", "ki", "antiwindup", "limits", "setpoint", "disturbance"],
  controllers: ["open", "p", "pi"],
  ranges: {
    kp: [0, 20, 0.5],
    ki: [0, 1, 0.05],
    bias: [0, 100, 5],
    umin: [0, 90, 10],
    umax: [10, 100, 10],
    setpoint: [20, 90, 5],
  },
  disturbances: [{ t: 150, value: -10, at: "input" }],
};

/** A lesson with a water tank whose loop is to be tuned. */
export function tankLesson(change: Partial<ControlDesign> = {}): Uint8Array {
  const catalog: { name: string; file: string }[] = JSON.parse(
    readFileSync("public/packs/catalog.json", "utf8"),
  );
  const entry = catalog.find(({ name }) => name === "control-thermostat");
  const pack = loadPack(readFileSync(`public/packs/${entry?.file}`));
  const { manifest, files, experiment } = pack;
  const designEditor: DesignEditorTask = {
    kind: "control",
    control: options,
    challenges: [
      {
        id: "dry",
        titleKey: "step.1.title",
        textKey: "step.1.text",
        goals: [
          { key: "max_y", op: "le", value: 83 },
          { key: "settling_time", op: "le", value: 90 },
          { key: "settling_time", op: "ge", value: 0 },
        ],
        solution: { controller: { type: "pi", kp: 2, ki: 0.5, antiWindup: true } },
      },
      {
        id: "leak",
        titleKey: "step.2.title",
        textKey: "step.2.text",
        goals: [
          { key: "disturbance_peak", op: "gt", value: 0.1 },
          { key: "disturbance_peak", op: "le", value: 2 },
        ],
        solution: {
          controller: { type: "pi", kp: 20, ki: 1, antiWindup: true },
          disturbances: [{ t: 150, value: -10, at: "input" }],
        },
      },
    ],
  };
  const { contents, ...head } = manifest;
  const documents: Record<string, object> = {
    lesson: { schemaVersion: "0.1", designEditor, playback: { speed: 60 } },
    design: { ...tank, ...change },
    experiment: {
      ...experiment,
      measurements: experiment.measurements.map(measurement =>
        measurement.unit === "degC" ? { ...measurement, unit: "cm" } : measurement,
      ),
      stop: [{ type: "time", seconds: 240 }],
    },
  };
  return writePack(
    { ...head, id: "org.vornalis.test.tank" },
    new Map(
      contents.map(({ path, role }) => {
        const document = documents[role];
        return [path, { role, bytes: document ? jsonFileBytes(document) : files.get(path)! }];
      }),
    ),
  );
}
