import {
  type ControlDesign,
  plantQuantityUnits,
} from "../../../../core/src/engines/control-systems/document.ts";
import type { ControlSetting } from "../../../../core/src/engines/control-systems/editing.ts";
import { controlRules } from "../../../../core/src/engines/control-systems/rules.ts";
import { labText } from "../../../i18n/labTexts.ts";
import { unitSymbol } from "../../texts/units.ts";
import { type RefusalWords, rounded } from "../words.ts";

/** The rules' sentences; those that say only that a thing isn't offered are worded for all kinds. */
export const controlRefusals: readonly RefusalWords[] = [
  { pattern: /the actuator needs limits min < max/, key: "ctr_limits" },
  { pattern: /at most \d+ disturbances/, key: "ctr_disturbances" },
  {
    pattern:
      /cannot be set to this|cannot be changed in this task|takes values the task offers|is not offered/,
    key: "de_notOffered",
  },
];

/** What an engine's refusal means; null for one that isn't about the settings of the loop. */
export function controlEngineError(code: string, message: string, lang: string): string | null {
  if (/^(ENGINE_)?value_out_of_range$/i.test(code)) return labText(lang, "ct_errUnstable");
  if (message.includes("whole number of time steps")) return labText(lang, "ct_errSample");
  return null;
}

export const plantUnit = ({ plant }: ControlDesign): string =>
  unitSymbol(plantQuantityUnits[plant.quantity] ?? "1");

export const percent = (value: number): string => `${rounded(value, 1)} %`;
export const seconds = (value: number): string => `${rounded(value, 2)} s`;

/** A value of the plant's quantity. */
export const plantValue = (design: ControlDesign, value: number, decimals = 2): string =>
  `${rounded(value, decimals)} ${plantUnit(design)}`.trimEnd();

/** A setting with its unit; one that is absent limits nothing. */
export function settingText(
  design: ControlDesign,
  setting: ControlSetting,
  value: number | undefined,
  lang: string,
): string {
  if (value === undefined) return labText(lang, "ct_noLimit");
  switch (setting) {
    case "kp":
    case "ki":
    case "kd":
      return rounded(value, 4);
    case "tf":
    case "sample":
      return seconds(value);
    case "rate":
      return `${rounded(value, 1)} %/s`;
    case "setpoint":
      return plantValue(design, value);
    default:
      return percent(value);
  }
}

const valueKeys: ReadonlyMap<string, string> = new Map([
  ["time", "time"],
  ["y", "y"],
  ["r", "r"],
  ["error", "error"],
  ["u", "u"],
  ["max_y", "maxY"],
  ["min_y", "minY"],
  ["max_error", "maxError"],
  ["steady_error", "steady"],
  ["max_u", "maxU"],
  ["min_u", "minU"],
  ["overshoot", "overshoot"],
  ["rise_time", "rise"],
  ["settling_time", "settling"],
  ["peak_time", "peak"],
  ["saturated_time", "saturated"],
  ["recovery_time", "recovery"],
  ["disturbance_peak", "distPeak"],
  ["stable", "stable"],
  ["samples", "samples"],
]);

/** The name of a value that the engine reports, with the unit that it has for this plant. */
export function controlValueLabel(design: ControlDesign, key: string, lang: string): string {
  const textKey = valueKeys.get(key);
  if (textKey === undefined) return key;
  const name = labText(lang, `dv_ct_${textKey}`);
  const unit = unitSymbol(controlRules.value(design, key)?.unit ?? "1");
  return unit ? `${name} (${unit})` : name;
}
