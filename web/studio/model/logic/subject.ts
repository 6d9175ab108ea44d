import {
  type LogicOffer,
  logicInputTypes,
  logicOffer,
  logicOperations,
  logicOutputTypes,
  logicPartType,
} from "../../../../core/src/builders/logic/offer.ts";
import type { Measurement } from "../../../../core/src/documents/experiment.ts";
import { logicFeatures } from "../../../../core/src/engines/digital-logic/engine.ts";
import { isGate } from "../../../../core/src/engines/digital-logic/ports.ts";
import type {
  LogicBuilderTask,
  LogicDesign,
  LogicPart,
  LogicPartType,
} from "../../../../core/src/lesson/builderTasks.ts";
import { entryOf } from "../../../../core/src/protocol/entries.ts";
import { labText } from "../../../i18n/labTexts.ts";
import { numberIfNeeded } from "../../../tools/builders/partNumbers.ts";
import {
  bilingual,
  capital,
  contentLanguage,
  firstWritten,
  inBoth,
  type LabelPair,
} from "../bilingual.ts";
import {
  type BuiltSubject,
  runBounds,
  type TiedTarget,
  type TunableValue,
  tunedValues,
} from "../builtLesson.ts";
import type { LogicLesson, LogicMeasure, LogicQuantity, LogicTarget } from "./lesson.ts";

type Tunable = TunableValue<LogicTarget>;

/** Seconds. */
export const offeredClockPeriods: readonly number[] = [0.02, 0.04, 0.1, 0.2, 0.5, 1];
const usualPeriod = 0.1;

const gateInputs = { default: 2, min: 2, max: 4 };

/** The author's builder: every part, on a board of the same size as the learners'. */
export const authorLogicTask: LogicBuilderTask = {
  board: { width: 24, height: 14 },
  palette: [
    { id: "switch", type: "switch", max: 6 },
    { id: "button", type: "button", max: 4 },
    { id: "sensor", type: "sensor", max: 6 },
    {
      id: "clock",
      type: "clock",
      max: 2,
      period: { default: usualPeriod, options: [...offeredClockPeriods] },
    },
    { id: "and", type: "and", max: 6, inputs: gateInputs },
    { id: "or", type: "or", max: 6, inputs: gateInputs },
    { id: "not", type: "not", max: 6 },
    { id: "xor", type: "xor", max: 4, inputs: gateInputs },
    { id: "dff", type: "dff", max: 4 },
    { id: "lamp", type: "lamp", max: 4 },
    { id: "siren", type: "siren", max: 2 },
  ],
  operations: [...logicOperations],
  maxWires: 64,
  run: { seconds: 60 },
};

export const offerOf = (task: LogicBuilderTask): LogicOffer => logicOffer(task, logicFeatures);
export const authorOffer = offerOf(authorLogicTask);

/** A part's type in the lesson's own circuit; none when it isn't one of the author's parts. */
export const lessonPartType = (part: Pick<LogicPart, "item">): LogicPartType | undefined =>
  logicPartType(authorOffer, part);

export const isInput = (part: LogicPart): boolean =>
  logicInputTypes.some(type => type === lessonPartType(part));
/** Whether learners see the part by a name and get it in their builder. */
export const isNamed = (part: LogicPart): boolean =>
  isInput(part) || logicOutputTypes.some(type => type === lessonPartType(part));

/** The parts whose output can be measured; a gate's is seen where it leads. */
export function logicSignalParts({ parts }: LogicDesign): string[] {
  const measured = parts.filter(part => {
    const type = lessonPartType(part);
    return type !== undefined && !isGate(type);
  });
  return measured.map(({ id }) => id);
}

/** The author's name for a part; empty where it has none. */
export const givenPartName = (
  { names }: Pick<LogicLesson, "names">,
  id: string,
  language: string,
): string => firstWritten(entryOf(names, id), [contentLanguage(language), "en", "ru"]);

/** The author's name for a part, else its type and the number in its id. */
export const logicPartName = (
  lesson: Pick<LogicLesson, "design" | "names">,
  id: string,
  language: string,
): string => givenPartName(lesson, id, language) || unnamedPart(lesson.design, id, language);

export function unnamedPart({ parts }: LogicDesign, id: string, language: string): string {
  const part = parts.find(part => part.id === id);
  const type = part && lessonPartType(part);
  if (!type) return id;
  const word = labText(language, `lt_${type}`);
  const alike = parts.filter(other => lessonPartType(other) === type);
  return `${capital(word)} ${numberIfNeeded(id, alike)}`.trim();
}

interface QuantitySpec {
  /** Begins the measurement's id. */
  readonly prefix: string;
  readonly unit: Measurement["unit"];
  readonly words: LabelPair;
}

const logicQuantitySpecs: Readonly<Record<LogicQuantity, QuantitySpec>> = {
  logic_value: {
    prefix: "value",
    unit: "1",
    words: bilingual("value at the end", "значение в конце"),
  },
  logic_high_time: {
    prefix: "high",
    unit: "s",
    words: bilingual("time at 1 (s)", "время в 1 (с)"),
  },
  logic_rising_edges: {
    prefix: "rises",
    unit: "1",
    words: bilingual("switch-ons", "включений"),
  },
  logic_first_high: {
    prefix: "first",
    unit: "s",
    words: bilingual("first moment at 1 (s)", "первый момент в 1 (с)"),
  },
};

export const logicMeasureId = ({ id, signal, quantity }: Omit<LogicMeasure, "label">): string =>
  id ?? `${logicQuantitySpecs[quantity].prefix}_${signal}`;

export function logicSubject(lesson: LogicLesson): BuiltSubject<LogicTarget | TiedTarget> {
  const signals = logicSignalParts(lesson.design);
  return {
    lesson,
    tunables: tunedValues(logicTunables(lesson), lesson.params),
    measured: lesson.measures.map(measure => {
      const { signal, quantity } = measure;
      const { unit, words } = logicQuantitySpecs[quantity];
      const label = labelled(lesson, signal, words);
      const measurement = { id: logicMeasureId(measure), quantity, signal, unit };
      return { name: signal, label, ...(signals.includes(signal) ? { measurement } : {}) };
    }),
  };
}

const labelled = (lesson: LogicLesson, part: string, words: LabelPair): LabelPair =>
  inBoth(language => `${logicPartName(lesson, part, language)}: ${words[language]}`);

/** All numbers of the lesson that the learner may get to set. */
export function logicTunables(lesson: LogicLesson): Tunable[] {
  const { design, schedule, run } = lesson;
  return [
    ...design.parts.flatMap(part => partTunables(part, lesson)),
    ...schedule.map(({ at, input, value }, i): Tunable => {
      const id = String(i + 1);
      const change = (language: string) => `${logicPartName(lesson, input, language)} → ${value}`;
      return {
        target: { obj: "change", id, field: "at" },
        id: `at_${id}`,
        unit: "s",
        value: at,
        label: bilingual(`Change ${id}: ${change("en")}`, `Смена ${id}: ${change("ru")}`),
        bounds: changeBounds,
      };
    }),
    {
      target: { obj: "run", id: "", field: "seconds" },
      id: "run_time",
      unit: "s",
      value: run,
      label: bilingual("Run time", "Время работы"),
      bounds: runBounds,
    },
  ];
}

/** Seconds into a run at which an input may change. */
export const changeBounds = [0, 3600] as const;

export const offOrOn = {
  states: [
    { value: 0, labelKey: "sw.off", label: {}, automaticLabel: bilingual("off", "выкл.") },
    { value: 1, labelKey: "sw.on", label: {}, automaticLabel: bilingual("on", "вкл.") },
  ],
  switchStep: 1,
} satisfies Tunable["positions"];

function partTunables(part: LogicPart, lesson: LogicLesson): Tunable[] {
  const { id, initial = 0, period = usualPeriod } = part;
  const type = lessonPartType(part);
  if (type === "clock") {
    return [
      {
        target: { obj: "clock", id, field: "period" },
        id: `period_${id}`,
        unit: "s",
        value: period,
        label: labelled(lesson, id, bilingual("period", "период")),
        bounds: [0, 3600],
      },
    ];
  }
  // a button is up until the learner presses it
  if (type !== "switch" && type !== "sensor") return [];
  return [
    {
      target: { obj: "input", id, field: "initial" },
      id: `init_${id}`,
      unit: "1",
      value: initial,
      label: labelled(lesson, id, bilingual("at the start", "в начале")),
      bounds: [0, 1],
      positions: offOrOn,
    },
  ];
}
