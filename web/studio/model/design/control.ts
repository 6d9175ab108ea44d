import type {
  ControlDesign,
  ControlDisturbance,
  ControllerType,
  ControlPlant,
  PlantType,
} from "../../../../core/src/engines/control-systems/document.ts";
import type {
  ControlEditorOptions,
  ControlOperation,
  ControlSetting,
} from "../../../../core/src/engines/control-systems/editing.ts";
import { controlRules } from "../../../../core/src/engines/control-systems/rules.ts";
import { entryOf } from "../../../../core/src/protocol/entries.ts";
import { controlValueLabel } from "../../../tools/design/control/texts.ts";
import { bilingual } from "../bilingual.ts";
import { significant } from "../values.ts";
import {
  type AutomaticName,
  capitalised,
  type DesignProfile,
  listOption,
  nameOr,
  tableScene,
  targetsOf,
} from "./profile.ts";

export const controllerTypes = [
  "open",
  "p",
  "pi",
  "pid",
] as const satisfies readonly ControllerType[];

/** The settings that learners may change, with the operation that lets them. */
export const controlTunableFields = {
  kp: "kp",
  ki: "ki",
  kd: "kd",
  tf: "tf",
  bias: "controller",
  umin: "limits",
  umax: "limits",
  rate: "rate",
  sample: "sample",
  setpoint: "setpoint",
} as const satisfies Record<ControlSetting, ControlOperation>;
const settings = Object.keys(controlTunableFields) as ControlSetting[];

/** Only an open loop is set by its bias. */
export function controlRangeAllowed(
  setting: ControlSetting,
  operations: readonly string[],
  opts: Readonly<Record<string, unknown>>,
): boolean {
  return (
    operations.includes(controlTunableFields[setting]) &&
    (setting !== "bias" || listOption(opts, "controllers").includes("open"))
  );
}

export function controlSettingUnit(design: ControlDesign, setting: ControlSetting): string {
  const [field, path] =
    setting === "setpoint"
      ? ["value", "/setpoint/0/value"]
      : setting === "umin" || setting === "umax"
        ? [setting.slice(1), `/actuator/${setting.slice(1)}`]
        : [setting, `/controller/${setting}`];
  return controlRules.fieldUnit(field, design, path) ?? "1";
}

/** The lowest and highest value and the step with which learners change a setting around `value`. */
export function controlRangeDefaults(
  setting: ControlSetting,
  value: number,
): [min: number, max: number, step: number] {
  switch (setting) {
    case "umin":
    case "umax":
      return [-100, 100, 5];
    case "sample":
      return [value, significant(10 * value), value];
    case "setpoint": {
      const step = roundStep(Math.max(Math.abs(value), 1) / 10);
      return [significant(value - 5 * step), significant(value + 5 * step), step];
    }
    default: {
      const span = 2 * Math.abs(value) || 1;
      const step = roundStep(span / 20);
      return [0, significant(Math.ceil(span / step) * step), step];
    }
  }
}

/** The next of 1, 2, 5, 10 in the number's own power of ten. */
function roundStep(least: number): number {
  const power = 10 ** Math.floor(Math.log10(least));
  return [1, 2, 5, 10].map(digit => digit * power).find(step => step >= least - 1e-12) ?? least;
}

const gain = bilingual("gain", "коэффициент усиления");
const tau = bilingual("time constant", "постоянная времени");
const rest = bilingual("output at rest", "выход в покое");
const start = bilingual("output at the start", "выход в начале");
const bounds = {
  min: bilingual("lowest output", "наименьший выход"),
  max: bilingual("highest output", "наибольший выход"),
};
const plantWords: Readonly<
  Record<PlantType, { [field in keyof ControlPlant]?: ReturnType<typeof bilingual> }>
> = {
  first: { gain, tau, rest, start, ...bounds },
  second: {
    gain,
    wn: bilingual("natural frequency", "собственная частота"),
    zeta: bilingual("damping ratio", "коэффициент затухания"),
    rest,
    start,
    ...bounds,
  },
  integrator: { gain, start, ...bounds },
  motor: { gain, tau, start, ...bounds },
};
const controllerWords = {
  kp: bilingual("kp", "kp"),
  ki: bilingual("ki", "ki"),
  kd: bilingual("kd", "kd"),
  tf: bilingual("derivative filter", "фильтр производной"),
  bias: bilingual("bias", "смещение"),
};
const actuatorWords = {
  min: bilingual("lower limit", "нижний предел"),
  max: bilingual("upper limit", "верхний предел"),
  rate: bilingual("rate limit", "ограничение скорости"),
};
const sensorWords = { sample: bilingual("sample time", "период опроса") };
const time = bilingual("time", "время");

const plantFeatures: Readonly<Record<PlantType, string>> = {
  first: "first-order-plant",
  second: "second-order-plant",
  integrator: "integrator-plant",
  motor: "motor-plant",
};

const disturbanceNames = (disturbances: readonly ControlDisturbance[] = []): AutomaticName[] =>
  disturbances.map(({ nameKey }) => [nameKey, bilingual("disturbance", "возмущение")]);

export const controlProfile: DesignProfile<ControlDesign, ControlEditorOptions> = {
  domain: "other",
  determinism: { fixedTimestep: 0.01, integrator: "discrete" },
  run: { first: 600, max: 1200 },
  playback: 10,
  template: () => ({
    schemaVersion: "0.1",
    kind: "control",
    plant: {
      type: "first",
      quantity: "temperature",
      nameKey: "plant.oven",
      gain: 0.6,
      tau: 120,
      rest: 20,
      start: 20,
    },
    sensor: { sample: 0.5 },
    controller: { type: "p", kp: 5 },
    actuator: { min: 0, max: 100 },
    setpoint: [{ t: 0, value: 50 }],
  }),
  names: { "plant.oven": bilingual("oven", "печь") },
  measures: ["overshoot", "settling_time", "steady_error"],
  settings: {
    operations: ["controller", "kp", "ki"],
    opts: { controllers: ["p", "pi"], ranges: { kp: [0, 20, 1], ki: [0, 0.2, 0.01] } },
  },

  places: {
    plant: "plant",
    controller: "controller",
    actuator: "actuator",
    sensor: "sensor",
    setpoint: "setpoint/*",
    disturbance: "disturbances/*",
  },
  targets({ plant, setpoint, disturbances = [] }, names) {
    const plantName = capitalised(nameOr(names, plant, bilingual("Plant", "Объект")));
    return [
      ...targetsOf("plant", "", plantName, plantWords[plant.type]),
      ...targetsOf("controller", "", bilingual("Controller", "Регулятор"), controllerWords),
      ...targetsOf("actuator", "", bilingual("Actuator", "Привод"), actuatorWords),
      ...targetsOf("sensor", "", bilingual("Sensor", "Датчик"), sensorWords),
      ...setpoint.flatMap((_change, i) => {
        const name = bilingual(`Set value ${i + 1}`, `Заданное значение ${i + 1}`);
        const value = bilingual("value", "значение");
        // the first one holds from the start
        return targetsOf("setpoint", String(i), name, i > 0 ? { t: time, value } : { value });
      }),
      ...disturbances.flatMap((_disturbance, i) => {
        const name = bilingual(`Disturbance ${i + 1}`, `Возмущение ${i + 1}`);
        const value = bilingual("size", "величина");
        return targetsOf("disturbance", String(i), name, { t: time, value });
      }),
    ];
  },
  valueLabel: (design, key, _names, language) => controlValueLabel(design, key, language),
  nameKeys: ({ plant, disturbances }) => [
    [plant.nameKey, bilingual("plant", "объект")],
    ...disturbanceNames(disturbances),
  ],
  optionNames: ({ disturbances }) => disturbanceNames(disturbances),
  scene: tableScene,
  features: ({ plant, controller, actuator, disturbances = [] }) => [
    plantFeatures[plant.type],
    ...["sampling", "saturation"],
    ...(controller.type === "open" ? [] : [controller.type]),
    ...(controller.antiWindup ? ["anti-windup"] : []),
    ...(actuator.rate === undefined ? [] : ["rate-limit"]),
    ...(disturbances.length > 0 ? ["disturbances"] : []),
  ],
  editorFeatures: ({ operations, controllers = [] }) => [
    ...controllers.filter(type => type !== "open"),
    ...(operations.includes("antiwindup") ? ["anti-windup"] : []),
    ...(operations.includes("rate") ? ["rate-limit"] : []),
    ...(operations.includes("disturbance") ? ["disturbances"] : []),
  ],

  options({ operations, opts = {} }) {
    const chosen = listOption(opts, "controllers");
    const controllers = controllerTypes.filter(type => chosen.includes(type));
    const given = (opts.ranges ?? {}) as Record<string, unknown>;
    const ranges = settings.flatMap(setting => {
      const range = entryOf(given, setting);
      const usable = Array.isArray(range) && range.length === 3;
      return usable && controlRangeAllowed(setting, operations, opts)
        ? [[setting, [...range]]]
        : [];
    });
    const disturbances = listOption(opts, "disturbances") as ControlDisturbance[];
    return {
      ...(operations.includes("controller") && controllers.length > 0 ? { controllers } : {}),
      ...(ranges.length > 0 ? { ranges: Object.fromEntries(ranges) } : {}),
      ...(operations.includes("disturbance") && disturbances.length > 0
        ? { disturbances: structuredClone(disturbances.slice(0, 4)) }
        : {}),
    };
  },
  optionKeys: ["controllers", "ranges", "disturbances"],
  authorOptions({ controller, actuator, sensor, setpoint }) {
    const { kp = 1, ki = 0.1, kd = 0.1, tf = 1, bias = 10 } = controller;
    const values: Record<ControlSetting, number> = {
      kp,
      ki,
      kd,
      tf,
      bias,
      umin: actuator.min,
      umax: actuator.max,
      rate: actuator.rate ?? 10,
      sample: sensor.sample,
      setpoint: setpoint[setpoint.length - 1]?.value ?? 0,
    };
    return {
      controllers: [...controllerTypes],
      ranges: Object.fromEntries(
        settings.map(setting => [setting, controlRangeDefaults(setting, values[setting])]),
      ),
      disturbances: [],
    };
  },
};
