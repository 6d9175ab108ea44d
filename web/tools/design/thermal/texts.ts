import {
  ambient,
  type ThermalDesign,
  type ThermalThingList,
} from "../../../../core/src/engines/thermal/document.ts";
import type { ThermalReason, ThermalStop } from "../../../../core/src/engines/thermal/refusals.ts";
import { type LessonPack, packText } from "../../../../core/src/lesson/pack.ts";
import { roundTo } from "../../../../core/src/protocol/math.ts";
import type { Refusal } from "../../../../core/src/protocol/refusal.ts";
import { type LabKey, labText, labTexts } from "../../../i18n/labTexts.ts";
import { formatPlainNumber } from "../../../i18n/numbers.ts";
import { reasonWriter } from "../reasons.ts";
import type { ScaleFormat } from "../scaleLegend.ts";

export const temperatureText = (celsius: number): string =>
  `${formatPlainNumber(roundTo(celsius, 1))} °C`;

export const temperatureScaleFormat: ScaleFormat = {
  unit: () => "°C",
  key: "th_scale",
  fmt: temperatureText,
};

/** The key of the hint on where a heat path begins or, after its first end, where it leads. */
export const linkHint = (design: ThermalDesign, step: "tapBody" | "first"): LabKey =>
  `th_link_${step}${design.ambient ? "" : "Only"}` as const;

/** What a thing of each list is called on the board and in text keys. */
export const thermalObjects = {
  bodies: "body",
  links: "link",
  heaters: "heater",
  sensors: "sensor",
} as const satisfies Record<ThermalThingList, string>;
export type ThermalObject = (typeof thermalObjects)[ThermalThingList] | typeof ambient;
export type ThermalNamer = (kind: ThermalObject, id: string) => string;

/** Returns a function that names the things of the present design in the present language. */
export function thermalObjectNamer(
  pack: LessonPack,
  design: () => ThermalDesign,
  lang: () => string,
): ThermalNamer {
  const nameOf = ({ id, nameKey }: { id: string; nameKey?: string }, own?: () => string) => {
    if (nameKey !== undefined) return packText(pack, nameKey, lang());
    return own ? own() : id.toUpperCase();
  };
  const name: ThermalNamer = (kind, id) => {
    if (kind === "ambient" || id === ambient) return labText(lang(), "th_ambient");
    const { bodies, links, heaters = [], sensors = [] } = design();
    const named = (other: { id: string }) => other.id === id;
    if (kind === "body") return nameOf(bodies.find(named) ?? { id });
    if (kind === "link") {
      const link = links.find(named);
      if (!link) return nameOf({ id });
      const { a, b } = link;
      return nameOf(link, () =>
        labText(lang(), "th_linkName", { a: name("body", a), b: name("body", b) }),
      );
    }
    const { things, key } = {
      heater: { things: heaters, key: "th_heaterOf" as const },
      sensor: { things: sensors, key: "th_sensorOf" as const },
    }[kind];
    const fitting = things.find(named);
    if (!fitting) return nameOf({ id });
    return nameOf(fitting, () => labText(lang(), key, { name: name("body", fitting.body) }));
  };
  return name;
}

/**
 * The text keys of the engine's values. A name with a colon is a value of one thing of that kind.
 */
const valueTexts: ReadonlyMap<string, readonly [key: string, kind?: ThermalObject]> = new Map([
  ["time", ["time"]],
  ["total_mass", ["total_mass"]],
  ["max_temperature", ["max_all"]],
  ["min_temperature", ["min_all"]],
  ["heat_loss", ["heat_loss"]],
  ["energy_heaters", ["energy_heaters"]],
  ["energy_stored", ["energy_stored"]],
  ["energy_out", ["energy_out"]],
  ["energy_error", ["energy_error"]],
  ["temperature:", ["temperature", "body"]],
  ["max_temperature:", ["max", "body"]],
  ["min_temperature:", ["min", "body"]],
  ["capacity:", ["capacity", "body"]],
  ["net_heat:", ["net", "body"]],
  ["time_constant:", ["tau", "body"]],
  ["steady_temperature:", ["steady", "body"]],
  ["heat_flow:", ["flow", "link"]],
  ["heat:", ["heat", "link"]],
  ["resistance:", ["resistance", "link"]],
  ["conductance:", ["conductance", "link"]],
  ["power:", ["power", "heater"]],
  ["energy:", ["energy", "heater"]],
  ["reading:", ["reading", "sensor"]],
  ["reached:", ["reached", "sensor"]],
]);

/** Returns the name of a value of the thermal engine; for an unknown value, its key. */
export function thermalValueLabel(valueKey: string, lang: string, name: ThermalNamer): string {
  const ofThing = valueKey.indexOf(":") + 1;
  const [key, kind] = valueTexts.get(ofThing ? valueKey.slice(0, ofThing) : valueKey) ?? [];
  if (key === undefined) return valueKey;
  const vars = kind && { name: name(kind, valueKey.slice(ofThing)) };
  return labTexts.t(lang, `dv_th_${key}`, vars);
}

export const thermalReasons = reasonWriter<ThermalReason>({
  selfLink: "thr_self",
  noLayer: "thr_noLayer",
  onFixedBody: "thr_fixedBody",
  maxLinks: "thr_maxLinks",
  maxLayers: "thr_maxLayers",
  fixedLink: "thr_locked",
  fixedThings: "thr_stays",
});

export const thermalStops = reasonWriter<ThermalStop>({
  overheating: ({ body, temperature }, say, { name }) =>
    say("th_outOfRange", { name: name("body", body), t: temperatureText(temperature) }),
});

/** Why a run of the lesson's own design was stopped. */
export function thermalRefusal(
  pack: LessonPack,
  design: ThermalDesign,
  refusal: Refusal,
  lang: string,
): string | null {
  const name = thermalObjectNamer(
    pack,
    () => design,
    () => lang,
  );
  return thermalStops(refusal, { lang, name: (_kind, id) => name("body", id) });
}
