import type { FluidDesign } from "../../../../core/src/engines/fluid-networks/document.ts";
import { type LessonPack, packText } from "../../../../core/src/lesson/pack.ts";
import { labText } from "../../../i18n/labTexts.ts";
import { localUnit } from "../../texts/units.ts";
import type { ScaleFormat } from "../scaleLegend.ts";
import { type RefusalWords, rounded, threeDigits, wordRefusal } from "../words.ts";

const withUnit = (number: string, unit: string, lang: string) =>
  `${number} ${localUnit(unit, lang)}`;

export const pressureText = (kilopascals: number, lang = "en"): string =>
  withUnit(threeDigits(kilopascals), "kPa", lang);

export const flowText = (millilitresPerSecond: number, lang: string): string =>
  withUnit(threeDigits(millilitresPerSecond), "mL/s", lang);

export const lengthText = (metres: number, lang: string): string =>
  withUnit(rounded(metres, 2), "m", lang);

export const diameterText = (millimetres: number, lang: string): string =>
  `Ø ${withUnit(rounded(millimetres), "mm", lang)}`;

export const pressureScaleFormat: ScaleFormat = {
  unit: lang => localUnit("kPa", lang),
  key: "fl_scale",
  fmt: pressureText,
};

/** Returns the lesson's name for a thing, or else its kind and id. */
export function fluidObjectName(
  pack: LessonPack,
  design: FluidDesign,
  kind: FluidObject,
  id: string,
  lang: string,
): string {
  const things: readonly { id: string; nameKey?: string }[] = design[`${kind}s`] ?? [];
  const nameKey = things.find(thing => thing.id === id)?.nameKey;
  if (nameKey !== undefined) return packText(pack, nameKey, lang);
  return labText(lang, "fl_named", { kind: labText(lang, `fl_${kind}`), id: id.toUpperCase() });
}

export type FluidObject = "node" | "pipe" | "tank" | "outlet";

const totals: ReadonlyMap<string, string> = new Map([
  ["total_outflow", "dv_fl_outflowAll"],
  ["total_supply", "dv_fl_supply"],
  ["max_reynolds", "dv_fl_maxRe"],
  ["turbulent_pipes", "dv_fl_turbulent"],
  ["backflow_outlets", "dv_fl_backflow"],
  ["vacuum_nodes", "dv_fl_vacuum"],
  ["floating_nodes", "dv_fl_floating"],
  ["model_issues", "dv_fl_issues"],
  ["mass_balance_error", "dv_fl_balance"],
  ["max_pressure", "dv_fl_maxP"],
  ["min_pressure", "dv_fl_minP"],
  ["pipe_volume", "dv_fl_volume"],
  ["pump_power", "dv_fl_pumps"],
]);

const ofObjects: ReadonlyMap<string, readonly [FluidObject, key: string]> = new Map([
  ["flow", ["pipe", "dv_fl_flow"]],
  ["velocity", ["pipe", "dv_fl_velocity"]],
  ["reynolds", ["pipe", "dv_fl_re"]],
  ["friction_loss", ["pipe", "dv_fl_loss"]],
  ["resistance", ["pipe", "dv_fl_resistance"]],
  ["valve_resistance", ["pipe", "dv_fl_valveR"]],
  ["valve_reynolds", ["pipe", "dv_fl_valveRe"]],
  ["pump_power", ["pipe", "dv_fl_pump"]],
  ["head", ["node", "dv_fl_head"]],
  ["pressure", ["node", "dv_fl_pressure"]],
  ["outflow", ["outlet", "dv_fl_outflow"]],
  ["tank_flow", ["tank", "dv_fl_tankFlow"]],
]);

/** Returns the name of a value of the engine, such as "pump_power" or "flow:hose". */
export function fluidValueLabel(
  valueKey: string,
  lang: string,
  nameOf: (kind: FluidObject, id: string) => string,
): string {
  const colon = valueKey.indexOf(":");
  if (colon < 0) {
    const key = totals.get(valueKey);
    return key === undefined ? valueKey : labText(lang, key);
  }
  const [kind, key] = ofObjects.get(valueKey.slice(0, colon)) ?? [];
  if (!kind || !key) return valueKey;
  return labText(lang, key, { name: nameOf(kind, valueKey.slice(colon + 1)) });
}

/** The sentences of the rules with the texts for learners. The first match counts. */
export const fluidRefusals: readonly RefusalWords[] = [
  { pattern: /at least as long as the straight line/, key: "flr_short" },
  { pattern: /no offered pipe reaches/, key: "flr_reach" },
  { pattern: /more pipes than the task|more than \d+ pipes/, key: "flr_maxPipes" },
  { pattern: /more tanks than the task|more than \d+ tanks/, key: "flr_maxTanks" },
  { pattern: /more nodes than the task|more than \d+ (valves|pumps)/, key: "flr_many" },
  { pattern: /must join two different/, key: "flr_self" },
  {
    pattern: /outlet's node cannot get a tank|two tanks or a tank and an outlet/,
    key: "flr_oneEach",
  },
  { pattern: /^node '[^']+' cannot be added in this task/, key: "flr_height" },
  { pattern: /^node '[^']+' cannot get a tank/, key: "flr_noTank" },
  { pattern: /needs a tank or an outlet/, key: "flr_noRef" },
  {
    pattern:
      /is not offered|cannot be (removed|changed|moved)|stays (as it is|where it is)|keeps its two ends|task does not offer|turned round|no name of the lesson|own passage/,
    key: "de_notOffered",
  },
];

/** Words the engine's errors about pipe networks; returns null for general errors. */
export function fluidEngineError(code: string, message: string, lang: string): string | null {
  switch (code.replace(/^ENGINE_/, "").toLowerCase()) {
    case "degenerate_network":
    case "numerical_failure":
      return labText(lang, "fl_errDegenerate");
    case "no_reference":
      return labText(lang, message.includes("pump") ? "fl_errPump" : "fl_errNoRef");
    case "invalid_design":
      return wordRefusal(message, lang, fluidRefusals, (_kind, id) => id);
    default:
      return null;
  }
}
