import { type DesignDocument, designKindRules } from "../../../../core/src/designs/kinds.ts";
import { bilingual, inBoth, type LabelPair } from "../bilingual.ts";
import {
  type BuiltSubject,
  lessonSubject,
  type MeasuredPart,
  type TunableValue,
  targetKey,
} from "../builtLesson.ts";
import type { SwitchState } from "../subject.ts";
import { bilingualValue } from "../values.ts";
import { keptByNames } from "./keptByNames.ts";
import type { DesignLesson, DesignMeasure, DesignParam, DesignTarget } from "./lesson.ts";
import { designProfile } from "./profiles.ts";
import { type DesignValue, designParamId, longestId, setTarget, tunableValues } from "./targets.ts";
import { designTiesNow } from "./ties.ts";

/** The measurement of an engine's value: `temperature_block` for `temperature:block`. */
export function measureIdOfKey(key: string): string {
  const id = key
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "_")
    .replace(/^_|_$/g, "");
  return (/^[a-z]/.test(id) ? id : `v_${id}`).slice(0, longestId);
}

export const designMeasureId = ({ id, key }: DesignMeasure): string => id ?? measureIdOfKey(key);

export function designMeasureLabel(
  { design, names = {} }: Pick<DesignLesson, "design" | "names">,
  key: string,
): LabelPair {
  const profile = designProfile(design.kind);
  return inBoth(language => profile.valueLabel(design, key, names, language));
}

const keptLabels = keptByNames((design, names) => {
  const labels = new Map<string, LabelPair>();
  return (key: string): LabelPair => {
    const label = labels.get(key) ?? designMeasureLabel({ design, names }, key);
    labels.set(key, label);
    return label;
  };
});

/** The same for lists of many values. */
export const designMeasureLabels = ({ design, names }: Pick<DesignLesson, "design" | "names">) =>
  keptLabels(design, names);

export const runTarget: DesignTarget = { obj: "run", id: "", field: "seconds" };

/** Seconds that a run of the lesson lasts; a single tick where it computes one answer. */
export function runTime({ kind, run }: Pick<DesignLesson, "kind" | "run">): number {
  const { run: limits, determinism } = designProfile(kind);
  return run ?? limits?.first ?? determinism.fixedTimestep;
}

type MeasurementUnit = NonNullable<MeasuredPart["measurement"]>["unit"];

/** The limits of a number depend on the others, so the design's rules judge it as a whole. */
const anyNumber = [Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY] as const;

function switchPositions(
  { control, options, step }: DesignParam,
  id: string,
  unit: string,
): TunableValue<DesignTarget>["positions"] {
  const [off, on] = options;
  if (control !== "switch" || !off || !on) return undefined;
  const state = (name: string, { value, label }: typeof off): SwitchState => ({
    value,
    label,
    labelKey: `ctl.${id}.${name}`,
    automaticLabel: bilingualValue(value, unit),
  });
  return { states: [state("off", off), state("on", on)], ...(step ? { switchStep: step } : {}) };
}

/** Every number of the lesson's design that learners may get to set. */
export const designNumbers = ({
  design,
  names,
}: Pick<DesignLesson, "design" | "names">): TunableValue<DesignTarget>[] =>
  tunableValues(design, names).map(value => ({
    ...value,
    id: designParamId(value.target),
    bounds: anyNumber,
  }));

/** The lesson's numbers and values, as lessons of all kinds have them. */
export function designSubject(lesson: DesignLesson): BuiltSubject<DesignTarget> {
  const { kind, design, names, params, measures } = lesson;
  const settings = new Map(params.map(param => [targetKey(param.target), param]));
  const tunable = (value: DesignValue & { several?: boolean }): TunableValue<DesignTarget> => {
    const { target, unit } = value;
    const param = settings.get(targetKey(target));
    const id = param?.id ?? designParamId(target);
    const positions = param && switchPositions(param, id, unit);
    const bounds = target.obj === "run" ? timeBounds : anyNumber;
    return { ...value, id, bounds, ...(positions ? { positions } : {}) };
  };
  const { value: reported } = designKindRules(kind);
  const longestRun = designProfile(kind).run?.max;
  // only opened packs let learners choose how long a run lasts
  const isSet = settings.has(targetKey(runTarget));
  const label = bilingual("Run time", "Время работы");
  const timeBounds = [designProfile(kind).determinism.fixedTimestep, longestRun ?? 600] as const;
  const time = isSet
    ? [{ target: runTarget, unit: "s", value: runTime(lesson), label, thing: label }]
    : [];
  const tied = params.flatMap(({ target, id = "", ties }) => {
    if (!ties) return [];
    const { value, numbers } = designTiesNow(design, ties);
    if (numbers.length === 0) return [];
    const label = bilingual(id, id);
    const several = numbers.length > 1;
    return [{ target, unit: ties.unit, value, label, thing: label, several }];
  });
  return {
    lesson: { ...lesson, run: runTime(lesson) },
    tunables: [...tunableValues(design, names), ...time, ...tied].map(tunable),
    measured: measures.map((measure): MeasuredPart => {
      const { key } = measure;
      const unit = reported(design, key)?.unit as MeasurementUnit | undefined;
      const label = designMeasureLabel(lesson, key);
      if (unit === undefined) return { name: key, label };
      const id = designMeasureId(measure);
      return { name: key, label, measurement: { id, quantity: "design_value", key, unit } };
    }),
    ...(longestRun === undefined ? {} : { longestRun }),
  };
}

/** The design with what learners set tied to the experiment's parameters. */
export function withParameters(
  design: DesignDocument,
  subject: BuiltSubject<DesignTarget>,
  params: readonly DesignParam[],
): DesignDocument {
  const bound = structuredClone(design);
  const set = new Set(lessonSubject(subject).adjustables.map(({ id }) => id));
  for (const { target, id: ownId, ties } of params) {
    const id = ownId ?? designParamId(target);
    if (!set.has(id)) continue;
    if (!ties) setTarget(bound, target, { $param: id });
    else {
      for (const { holder, key, binding } of designTiesNow(bound, ties).numbers) {
        holder[key] = { $param: id, ...binding };
      }
    }
  }
  return bound;
}
