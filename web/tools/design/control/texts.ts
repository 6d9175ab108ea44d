import {
  type ControlDesign,
  plantQuantityUnits,
} from "../../../../core/src/engines/control-systems/document.ts";
import type { ControlSetting } from "../../../../core/src/engines/control-systems/editing.ts";
import type {
  ControlReason,
  ControlStop,
} from "../../../../core/src/engines/control-systems/refusals.ts";
import { controlRules } from "../../../../core/src/engines/control-systems/rules.ts";
import { labText, labTexts } from "../../../i18n/labTexts.ts";
import { addUnitSuffix, localUnit, unitSymbol } from "../../texts/units.ts";
import { reasonWriter } from "../reasons.ts";
import type { ScaleFormat } from "../scaleLegend.ts";
import { rounded } from "../words.ts";

export const controlReasons = reasonWriter<ControlReason>({ actuatorLimits: "ctr_limits" });

export const controlStops = reasonWriter<ControlStop>({
  unstable: "ct_errUnstable",
  sampleTime: "ct_errSample",
});

export const plantUnit = ({ plant }: ControlDesign, lang: string): string =>
  localUnit(unitSymbol(plantQuantityUnits[plant.quantity] ?? "1"), lang);

export const percent = (value: number): string => `${rounded(value, 1)} %`;
export const seconds = (value: number, lang: string): string =>
  `${rounded(value, 2)} ${localUnit("s", lang)}`;

/** Writes a value of the plant's quantity with its unit. */
export const plantValue = (
  design: ControlDesign,
  value: number,
  lang: string,
  decimals = 2,
): string => {
  const unit = plantUnit(design, lang);
  return `${rounded(value, decimals)}${unit === "°" ? "" : " "}${unit}`.trimEnd();
};

/** The legend for the colours of a heated plant. */
export const heatScaleFormat: ScaleFormat = {
  unit: () => "°C",
  key: "th_scale",
  fmt: value => `${rounded(value)} °C`,
};

/** Writes a setting with its unit, or that there is no limit if it is absent. */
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
      return seconds(value, lang);
    case "rate":
      return `${rounded(value, 1)} %/${localUnit("s", lang)}`;
    case "setpoint":
      return plantValue(design, value, lang);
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

/** Returns the name of a value of the engine, with its unit for this plant. */
export function controlValueLabel(design: ControlDesign, key: string, lang: string): string {
  const textKey = valueKeys.get(key);
  if (textKey === undefined) return key;
  const name = labTexts.t(lang, `dv_ct_${textKey}`);
  return addUnitSuffix(name, controlRules.value(design, key)?.unit ?? "1", lang);
}
