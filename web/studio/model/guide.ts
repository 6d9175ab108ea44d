import type { ExperimentDocument } from "../../../core/src/documents/experiment.ts";
import type { Explanation, LessonDocument } from "../../../core/src/lesson/lesson.ts";
import type { LessonExpression } from "../../../core/src/lesson/lessonExpression.ts";
import { placeholderPattern } from "../../../core/src/run/expressions.ts";
import { type BilingualText, type LessonLanguage, writtenText } from "./bilingual.ts";
import {
  type DraftNote,
  type DraftStep,
  type DraftTask,
  draftLimits,
  type StudioDraft,
} from "./draft.ts";
import { conditionsFromExpression, conditionsToExpression } from "./goals.ts";
import type { IssuePlace } from "./issues.ts";
import type { LessonCompiler } from "./kinds.ts";
import type { OpenedPack } from "./openedPack.ts";

// The guide of an experiment: its tasks, whose success a run decides, and the notes around a run.
// In a pack they are steps and explanations.

interface CompiledGuide {
  /** They follow the lesson's own steps. */
  readonly steps: { titleKey: string; textKey: string }[];
  readonly lesson: Pick<LessonDocument, "explanations" | "derived">;
}

export function compileGuide(
  draft: StudioDraft,
  experiment: ExperimentDocument | undefined,
  compiler: LessonCompiler,
): CompiledGuide {
  const { tasks, notes, steps: ownSteps, derived = [] } = draft;
  const { texts, report } = compiler;
  if (draft.passthrough) {
    if (tasks.length > 0) report("tasks_need_studio_experiment", { section: "tasks" });
    return { steps: [], lesson: {} };
  }
  const { measurements = [], parameters = [] } = experiment ?? {};
  const names: GuideNames = {
    measures: new Set(measurements.map(({ id }) => id)),
    params: new Set(parameters.map(({ id }) => id)),
  };
  const values = (text: BilingualText, where: IssuePlace, afterRun: boolean) =>
    textValues(text, where, afterRun, names, compiler);

  const explanations = notes.map(({ id, when, text, kept }, index): Explanation => {
    const where = { section: "notes", field: "text", index } as const;
    const textKey = texts.add(`note.${id}`, text, where);
    if (!kept) return { id, phases: [when], textKey, ...values(text, where, when !== "setup") };
    const { values: keptValues = {}, ...shown } = kept;
    const expressions = Object.values(keptValues).map(({ expr }) => expr);
    reportUnknown([...expressions, shown.when ?? 0], where, names, compiler);
    const added = withoutNames(text, Object.keys(keptValues));
    const all = { ...keptValues, ...values(added, where, when !== "setup").values };
    return { id, ...shown, textKey, ...(Object.keys(all).length > 0 ? { values: all } : {}) };
  });
  const computed = notes.some(({ kept }) => kept) ? derived : [];
  const expressions = computed.map(({ expr }) => expr);
  reportUnknown(expressions, { section: "notes" }, names, compiler);

  const steps = tasks.map(({ title, text, conditions, success, hint }, index) => {
    const n = index + 1;
    const at = (field: string): IssuePlace => ({ section: "tasks", field, index });
    const titleKey = texts.add(`task.${n}.title`, title, at("title"));
    const textKey = texts.add(`task.${n}.text`, text, at("text"));
    if (conditions.length === 0) report("task_no_conditions", at("conditions"), { n });
    conditions.forEach(({ metric, ref }, k) => {
      if (isGuideName(metric, names) && (ref === null || isGuideName(ref, names))) return;
      report("task_unknown_quantity", at(`cond${k}`), { n });
    });
    const met = conditionsToExpression(conditions);
    explanations.push({
      id: `task${n}_ok`,
      phases: ["finished"],
      when: met,
      textKey: texts.add(`task.${n}.ok`, success, at("success")),
      ...values(success, at("success"), true),
    });
    const hintKey = texts.optional(`task.${n}.hint`, hint, at("hint"));
    if (hintKey !== undefined) {
      explanations.push({
        id: `task${n}_hint`,
        phases: ["finished"],
        when: { op: "not", args: [met] },
        textKey: hintKey,
        ...values(hint, at("hint"), true),
      });
    }
    return { titleKey, textKey };
  });

  // tasks share the room of the lesson's steps and notes
  const { tasks: most, steps: mostSteps, notes: mostNotes } = draftLimits;
  if (tasks.length > most) report("too_many", { section: "tasks" }, { max: most });
  else if (ownSteps.length <= mostSteps && ownSteps.length + tasks.length > mostSteps) {
    report("too_many", { section: "tasks" }, { max: mostSteps });
  }
  if (notes.length <= mostNotes && explanations.length > mostNotes) {
    report("too_many", { section: "notes" }, { max: mostNotes });
  }
  return {
    steps,
    lesson: {
      ...(computed.length > 0 ? { derived: computed } : {}),
      ...(explanations.length > 0 ? { explanations } : {}),
    },
  };
}

interface GuideNames {
  readonly measures: ReadonlySet<string>;
  readonly params: ReadonlySet<string>;
}

/** Whether a condition's name is a measurement or a parameter of the experiment. */
function isGuideName(name: string, { measures, params }: GuideNames): boolean {
  const names = name.startsWith("m:") ? measures : name.startsWith("p:") ? params : undefined;
  return names?.has(name.slice(2)) === true;
}

/** The numbers for a text's `{names}`; measurements have none before a run. */
function textValues(
  text: BilingualText,
  where: IssuePlace,
  afterRun: boolean,
  { measures, params }: GuideNames,
  { texts, report }: LessonCompiler,
): Pick<Explanation, "values"> {
  const written = texts.langs.map(language => writtenText(text, language)).filter(Boolean);
  const [first = [], ...others] = written.map(placeholders);
  if (others.some(names => names.join() !== first.join())) report("placeholder_mismatch", where);
  const values: Explanation["values"] & object = {};
  for (const name of first) {
    if (measures.has(name)) {
      if (!afterRun) report("placeholder_before_run", where, { name });
      values[name] = { expr: { measure: name }, digits: 3 };
    } else if (params.has(name)) values[name] = { expr: { param: name }, digits: 3 };
    else report("placeholder_unknown", where, { name });
  }
  return Object.keys(values).length > 0 ? { values } : {};
}

const placeholders = (text: string): string[] =>
  [...new Set(Array.from(text.matchAll(placeholderPattern), ([, name]) => name ?? ""))].sort();

function withoutNames(text: BilingualText, names: readonly string[]): BilingualText {
  const cut = (one: string) =>
    one.replace(placeholderPattern, (found, name: string) => (names.includes(name) ? "·" : found));
  return Object.fromEntries(Object.entries(text).map(([language, one]) => [language, cut(one)]));
}

/** Reports what kept computations need and the experiment no longer has. */
function reportUnknown(
  expressions: readonly LessonExpression[],
  where: IssuePlace,
  { measures, params }: GuideNames,
  { report }: LessonCompiler,
): void {
  const unknown = new Set<string>();
  const walk = (node: LessonExpression): void => {
    if (typeof node === "number") return;
    if ("op" in node) node.args.forEach(walk);
    else if ("measure" in node && !measures.has(node.measure)) unknown.add(node.measure);
    else if ("param" in node && !params.has(node.param)) unknown.add(node.param);
  };
  expressions.forEach(walk);
  for (const name of unknown) report("placeholder_unknown", where, { name });
}

const taskTitleKey = /^task\.(\d+)\.title$/;

/** The steps of the lesson itself, and those that belong to its tasks. */
export function splitSteps({ steps = [] }: Pick<LessonDocument, "steps">) {
  const first = steps.findIndex(({ titleKey }) => taskTitleKey.test(titleKey));
  return first < 0
    ? { own: steps, ofTasks: [] }
    : { own: steps.slice(0, first), ofTasks: steps.slice(first) };
}

export const openStep = (
  opened: OpenedPack,
  { titleKey, textKey }: { titleKey: string; textKey: string },
): DraftStep => ({ title: opened.texts(titleKey), text: opened.texts(textKey) });

/** The tasks and notes of a pack, or null when its tasks have conditions of another form. */
export function openGuide(
  opened: OpenedPack,
): Pick<StudioDraft, "tasks" | "notes" | "derived"> | null {
  const { lesson, experiment } = opened.pack;
  const tasks = splitSteps(lesson ?? {}).ofTasks.map(
    (step, index): DraftTask => ({
      id: `task${index + 1}`,
      ...openStep(opened, step),
      conditions: [],
      success: {},
      hint: {},
    }),
  );
  const names: GuideNames = {
    measures: new Set(experiment.measurements.map(({ id }) => id)),
    params: new Set(experiment.parameters.map(({ id }) => id)),
  };
  const notes: DraftNote[] = [];
  for (const { id, textKey, ...shown } of lesson?.explanations ?? []) {
    const text = opened.texts(textKey);
    const [, taskId, part] = /^(task\d+)_(ok|hint)$/.exec(id) ?? [];
    const task = tasks.find(task => task.id === taskId);
    if (task && part === "hint") task.hint = text;
    else if (task) {
      const conditions = conditionsFromExpression(shown.when ?? 0, name =>
        isGuideName(name, names),
      );
      if (!conditions) return null;
      Object.assign(task, { conditions, success: text });
    } else notes.push(openNote(id, text, shown, opened.langs, names));
  }
  const { derived } = lesson ?? {};
  return { tasks, notes, ...(derived ? { derived: structuredClone(derived) } : {}) };
}

function openNote(
  id: string,
  text: BilingualText,
  shown: Omit<Explanation, "id" | "textKey">,
  langs: readonly LessonLanguage[],
  { measures }: GuideNames,
): DraftNote {
  const when = shown.phases?.[0] === "finished" ? "finished" : "setup";
  const first = langs[0] ? placeholders(writtenText(text, langs[0])) : [];
  const values = first.map(name => [
    name,
    { expr: measures.has(name) ? { measure: name } : { param: name }, digits: 3 },
  ]);
  const plain = {
    phases: [when],
    ...(values.length > 0 ? { values: Object.fromEntries(values) } : {}),
  };
  const isPlain = JSON.stringify(plain) === JSON.stringify(shown);
  return { id, when, text, ...(isPlain ? {} : { kept: structuredClone(shown) }) };
}
