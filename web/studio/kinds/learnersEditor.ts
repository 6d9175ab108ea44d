import { nothing, type TemplateResult } from "lit-html";
import { type DesignDocument, designKindRules } from "../../../core/src/designs/kinds.ts";
import { entryOf } from "../../../core/src/protocol/entries.ts";
import type { StudioKey } from "../../i18n/studioTexts.ts";
import { at, type FormContext } from "../form/context.ts";
import { field } from "../form/fields.ts";
import { checkField, valueList } from "../form/offers.ts";
import { valueInput } from "../form/valueInput.ts";
import { operationKey } from "../kindTexts.ts";
import { capital, contentLanguage, type LessonLanguage } from "../model/bilingual.ts";
import { allowOperations } from "../model/design/editor.ts";
import type { DesignEditorSettings, DesignLesson } from "../model/design/lesson.ts";
import {
  allowsAny,
  type ChoiceList,
  type DesignNames,
  listOption,
} from "../model/design/profile.ts";
import { significant } from "../model/values.ts";

/** An option whose field is called by the text `e_…`. */
type ListName = StudioKey extends infer Key
  ? Key extends `e_${infer Name}`
    ? Name
    : never
  : never;

interface Named {
  value: string;
  text: string;
}

/** The fields for what learners may do with their design and choose from. */
export class LearnersEditor<Design extends DesignDocument> {
  constructor(
    readonly form: FormContext,
    readonly lesson: DesignLesson,
    /** Lists that learners choose from at first, beside those of the author's own editor. */
    private readonly moreOffers?: (start: Design) => Readonly<Record<string, unknown[]>>,
  ) {}

  /** The design with which learners begin. */
  get start(): Design {
    const { editor, design } = this.lesson;
    return (editor.start ?? design) as Design;
  }

  get settings(): DesignEditorSettings {
    return this.lesson.editor;
  }

  get opts(): Readonly<Record<string, unknown>> {
    return this.settings.opts ?? {};
  }

  set(key: string, value: unknown): void {
    const { [key]: _old, ...others } = this.opts;
    this.settings.opts = value === undefined ? others : { ...others, [key]: value };
  }

  allows(...operations: string[]): boolean {
    return allowsAny(this.settings.operations, operations);
  }

  /** Returns a function that names the things of the learners' design. */
  namer<Kind extends string>(
    namer: (
      design: Design,
      names: DesignNames,
      language: LessonLanguage,
    ) => (kind: Kind, id: string) => string,
  ): (kind: Kind, id: string) => string {
    const nameOf = namer(this.start, this.lesson.names ?? {}, contentLanguage(this.form.lang));
    return (kind, id) => capital(nameOf(kind, id));
  }

  operations(): TemplateResult {
    const { form, settings, lesson } = this;
    return checkField(form, {
      label: form.text("eOps"),
      where: at("editor", "operations"),
      rows: designKindRules(lesson.kind).editing.operations.map(operation => ({
        value: operation,
        text: form.text(operationKey(lesson.kind, operation)!),
      })),
      ids: "eop",
      chosen: settings.operations,
      set: chosen => allowOperations(lesson, chosen, this.moreOffers?.(this.start)),
    });
  }

  /** Check boxes for some of the things or materials; nothing where there are none. */
  list(key: ListName, rows: readonly Named[]) {
    if (rows.length === 0) return nothing;
    const { form } = this;
    const chosen = listOption(this.opts, key);
    // an opened pack may offer what has no box
    const others = chosen.filter(one => typeof one !== "string");
    return checkField(form, {
      label: form.text(`e_${key}`),
      where: at("editor", key),
      rows,
      ids: `eid_${key}`,
      chosen: chosen as string[],
      set: now => this.set(key, [...now, ...others]),
    });
  }

  /** The lists of numbers that the allowed operations need. */
  values(lists: Readonly<Record<string, ChoiceList>>) {
    return Object.entries(lists).map(([key, list]) =>
      this.allows(...list.operations) ? this.valueList(key, list) : nothing,
    );
  }

  private valueList(key: string, { text, unit, most = 8 }: ChoiceList): TemplateResult {
    const { form } = this;
    const values = listOption(this.opts, key) as number[];
    const label = form.text(text);
    return field(
      form,
      { label, where: at("editor", key) },
      valueList(form, {
        label,
        values,
        unit,
        k: `e${key}`,
        most,
        set: (i, value) =>
          this.set(
            key,
            values.map((old, j) => (j === i ? value : old)),
          ),
        remove: i =>
          this.set(
            key,
            values.filter((_, j) => j !== i),
          ),
        add: {
          k: `eadd_${key}`,
          run: () => this.set(key, [...values, nextValue(key, values)]),
        },
      }),
    );
  }

  /** One number that may be left out. */
  value(key: ListName, unit: string): TemplateResult {
    const { form } = this;
    const value = entryOf(this.opts, key);
    const label = form.text(`e_${key}`);
    return field(
      form,
      { label, where: at("editor", key) },
      valueInput(form, {
        value: typeof value === "number" ? value : null,
        unit,
        k: `e${key}`,
        aria: label,
        allowEmpty: true,
        set: typed => this.set(key, typed ?? undefined),
      }),
    );
  }
}

/** Returns the next value to offer: for a valve a usual opening, else twice the last value. */
function nextValue(key: string, values: readonly number[]): number {
  if (key === "openings") return [0, 0.1, 0.25, 0.5, 1].find(one => !values.includes(one)) ?? 1;
  return significant(2 * (values.at(-1) ?? 0)) || 1;
}
