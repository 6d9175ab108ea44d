import { type Bindable, isParamRef } from "../../../core/src/documents/common.ts";
import type { ExperimentParameter } from "../../../core/src/documents/experiment.ts";
import type { LessonPack } from "../../../core/src/lesson/pack.ts";
import { entryOf } from "../../../core/src/protocol/entries.ts";
import type { BilingualText, LessonLanguage } from "./bilingual.ts";
import type { CaseTolerance, DraftCase, ValueSetting } from "./draft.ts";
import type { ExperimentTexts } from "./subject.ts";

/**
 * A checked pack as the kinds read their part of a draft from it. A reading that gives null, or a
 * draft that compiles to something else than the pack, keeps the pack from being changed unseen.
 */
export class OpenedPack {
  readonly pack: LessonPack;
  readonly langs: readonly LessonLanguage[];
  /** What the author should know about how the pack was opened. */
  readonly notices: OpeningNotice[] = [];

  constructor(pack: LessonPack, langs: readonly LessonLanguage[]) {
    this.pack = pack;
    this.langs = langs;
  }

  /** The texts of a key; a language that lacks it has no entry. */
  texts(key: string | undefined): BilingualText {
    const texts: BilingualText = {};
    for (const language of this.langs) {
      const text = key === undefined ? undefined : this.pack.locales.get(language)?.get(key);
      if (text !== undefined) texts[language] = text;
    }
    return texts;
  }

  parameter(id: string): ExperimentParameter | undefined {
    return this.pack.experiment.parameters.find(parameter => parameter.id === id);
  }

  /** How the learner sets the parameter. */
  setting(parameter: ExperimentParameter): ValueSetting {
    const { id, labelKey, descriptionKey, min, max, step } = parameter;
    const control = entryOf(this.pack.lesson?.controls, id) ?? { type: "slider" };
    const type = control.type === "number" ? "slider" : control.type;
    return {
      control: type,
      ...(control.type === "number" ? { typed: true } : {}),
      min,
      max,
      step: type === "slider" ? (step ?? null) : null,
      options:
        control.type === "choice"
          ? control.options.map(({ value, labelKey }) => ({ value, label: this.texts(labelKey) }))
          : [],
      label: this.texts(labelKey),
      // either is shown beside the control
      hint: this.texts(control.hintKey ?? descriptionKey),
    };
  }

  experimentTexts(): ExperimentTexts {
    const { titleKey, objectiveKey, referenceKey } = this.pack.experiment;
    return {
      title: this.texts(titleKey),
      objective: this.texts(objectiveKey),
      reference: this.texts(referenceKey),
    };
  }

  /** The expected cases. The tolerance that most results have becomes that of the lesson. */
  cases(usual: CaseTolerance): { cases: DraftCase[]; tolerance: CaseTolerance } {
    const { expected } = this.pack.experiment;
    const whole = ({ abs = 0, rel = 0 }: Partial<CaseTolerance>) => ({ rel, abs });
    const counts = new Map<string, number>();
    for (const { tolerance } of expected.flatMap(({ outcomes }) => outcomes)) {
      const key = JSON.stringify(whole(tolerance));
      counts.set(key, (counts.get(key) ?? 0) + 1);
    }
    const [commonest] = [...counts].sort(([, a], [, b]) => b - a);
    const common = commonest?.[0] ?? JSON.stringify(usual);
    return {
      cases: expected.map(({ id, titleKey, parameters, outcomes }) => {
        const others = outcomes.filter(
          ({ tolerance }) => JSON.stringify(whole(tolerance)) !== common,
        );
        const tolerances = others.map(item => [item.measurement, whole(item.tolerance)]);
        return {
          id,
          title: this.texts(titleKey),
          values: { ...parameters },
          expected: Object.fromEntries(outcomes.map(item => [item.measurement, item.value])),
          ...(others.length > 0 ? { tolerances: Object.fromEntries(tolerances) } : {}),
        };
      }),
      tolerance: JSON.parse(common),
    };
  }
}

export interface OpeningNotice {
  readonly code: "raw_check" | "kept_experiment";
  readonly vars?: Readonly<Record<string, number>>;
}

/**
 * Reads numbers that a pack may have tied to a parameter, and keeps account of the parameters. Only
 * ties in the form in which they are compiled count: with the expected id, scale and no offset.
 */
export class Bindings<Target> {
  private readonly pack: OpenedPack;
  private readonly targets = new Map<string, Target>();
  private faults = 0;

  constructor(pack: OpenedPack) {
    this.pack = pack;
  }

  /** The number itself, or its parameter's default; NaN is a fault that `complete` tells of. */
  read(value: Bindable | undefined, id: string, target: Target, scale = 1): number {
    if (typeof value === "number") return value / scale;
    const parameter = isParamRef(value) && this.tied(value, id, scale);
    if (!parameter || this.targets.has(id)) {
      this.faults++;
      return Number.NaN;
    }
    this.targets.set(id, target);
    return parameter.default;
  }

  private tied(value: object, id: string, scale: number): ExperimentParameter | undefined {
    const expected = scale === 1 ? { $param: id } : { $param: id, scale };
    return JSON.stringify(value) === JSON.stringify(expected) ? this.pack.parameter(id) : undefined;
  }

  /** What each parameter sets, in their order; null when a reading failed or one sets nothing. */
  complete(): { parameter: ExperimentParameter; target: Target }[] | null {
    const { parameters } = this.pack.pack.experiment;
    if (this.faults > 0 || this.targets.size !== parameters.length) return null;
    const bound = parameters.flatMap(parameter => {
      const target = this.targets.get(parameter.id);
      return target === undefined ? [] : [{ parameter, target }];
    });
    return bound.length === parameters.length ? bound : null;
  }
}
