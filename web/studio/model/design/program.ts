import {
  conditionBlockKinds,
  type ProgramDesign,
  type ProgramState,
} from "../../../../core/src/engines/automation/document.ts";
import {
  type ProgramEditorOptions,
  type ProgramOperation,
  programOperations,
} from "../../../../core/src/engines/automation/editing.ts";
import { programValueLabel } from "../../../tools/design/program/texts.ts";
import { box, frontView, mainView, surface } from "../../../tools/stage/scenes.ts";
import { bilingual, inBoth, type LabelPair, type LessonLanguage } from "../bilingual.ts";
import type { DesignEditorSettings } from "./lesson.ts";
import {
  type AutomaticName,
  allowsAny,
  type DesignNames,
  type DesignProfile,
  findById,
  givenName,
  joined,
  knownIds,
  type NamedTarget,
  plainName,
  roomScene,
} from "./profile.ts";

/** The looks that the form offers for inputs and outputs, by the signal's type. */
export const programInputLooks = {
  bool: ["switch", "button", "sensor"],
  event: ["button"],
  number: ["sensor", "dial"],
} as const;
export const programOutputLooks = {
  bool: ["lamp", "buzzer", "motor", "fan", "valve"],
  number: ["gauge", "motor", "fan"],
} as const;

interface NamedPart {
  id: string;
  nameKey?: string;
  label?: string;
}

/** The name of a signal or a state: the author's, else the learner's, else its id. */
export function programSignalName(
  { inputs, outputs, variables, monitors, states }: ProgramDesign,
  id: string,
  names: DesignNames,
  language: LessonLanguage,
): string {
  const lists: readonly (readonly [kind: LabelPair, parts: readonly NamedPart[] | undefined])[] = [
    [words.input, inputs],
    [words.output, outputs],
    [words.variable, variables],
    [words.monitor, monitors],
    [words.state, states],
  ];
  const [kind, parts] = lists.find(([, parts]) => findById(parts, id)) ?? [];
  const part = findById(parts, id);
  if (!kind || !part) return id;
  return givenName(names, part, language) || part.label || plainName(kind, id, parts)[language];
}

const words = {
  input: bilingual("Input", "Вход"),
  output: bilingual("Output", "Выход"),
  variable: bilingual("Variable", "Переменная"),
  monitor: bilingual("Monitor", "Проверка"),
  state: bilingual("State", "Состояние"),
};

const time = bilingual("time", "время");
const value = bilingual("value", "значение");

/** Waiting times, thresholds, and the changes of the test run. */
export function programTargets(design: ProgramDesign, names: DesignNames): NamedTarget[] {
  const { transitions, inputs, test } = design;
  const nameOf = (id: string) => inBoth(language => programSignalName(design, id, names, language));
  const way = ([en, ru]: [string, string], from: string, to: string): LabelPair => {
    const [start, end] = [nameOf(from), nameOf(to)];
    return bilingual(`${en} ${start.en} → ${end.en}`, `${ru} ${start.ru} → ${end.ru}`);
  };
  return [
    ...transitions.flatMap(({ id, from, to, when }): NamedTarget[] => {
      const target = (field: string, words: [string, string]) => [
        { obj: "transition", id, field, label: way(words, from, to) },
      ];
      if ("after" in when) return target("after", ["Timer", "Таймер"]);
      return "cmp" in when ? target("b", ["Threshold", "Порог"]) : [];
    }),
    ...(test?.changes ?? []).flatMap(({ input }, index): NamedTarget[] => {
      const name = nameOf(input);
      const change = bilingual(`Test ${index + 1} (${name.en})`, `Тест ${index + 1} (${name.ru})`);
      const target = (field: string, word: LabelPair) => ({
        obj: "change",
        id: String(index),
        field,
        label: joined(change, word),
      });
      const isNumber = findById(inputs, input)?.type === "number";
      return [target("t", time), ...(isNumber ? [target("value", value)] : [])];
    }),
  ];
}

export const programPlaces = {
  transition: "transitions/*/when",
  change: "test/changes/*",
} as const;

const stateKey = ({ id, nameKey }: ProgramState): string => nameKey ?? `st.${id}`;

export function programNameKeys(design: ProgramDesign): AutomaticName[] {
  const { inputs = [], outputs, variables = [], monitors = [], states } = design;
  const signals = (kind: LabelPair, list: readonly NamedPart[]) =>
    list.map(({ id, nameKey }): AutomaticName => [nameKey, null, plainName(kind, id, list)]);
  return [
    ...signals(words.input, inputs),
    ...signals(words.output, outputs),
    ...signals(words.variable, variables),
    ...signals(words.monitor, monitors),
    ...states.map((state): AutomaticName => {
      const { id, label } = state;
      return [
        stateKey(state),
        label ? bilingual(label, label) : plainName(words.state, id, states),
      ];
    }),
  ];
}

/** The states of a lesson have translated names, where a learner's have a label. */
export const packedProgram = (program: ProgramDesign): ProgramDesign => ({
  ...program,
  states: program.states.map(packedState),
});

function packedState(state: ProgramState): ProgramState {
  if (state.nameKey !== undefined) return state;
  const { label: _label, ...others } = state;
  return { ...others, nameKey: stateKey(state) };
}

const labelLength = 24;

export const programAsLearnersMake = (
  solution: ProgramDesign,
  start: ProgramDesign,
): ProgramDesign => ({
  ...solution,
  states: solution.states.map(state => {
    if (findById(start.states, state.id)) return packedState(state);
    const {
      nameKey: _key,
      label = state.id.toUpperCase().slice(0, labelLength),
      ...others
    } = state;
    return { ...others, label };
  }),
});

type ProgramSettings = Pick<DesignEditorSettings, "blocks" | "fixedStates" | "lockedTransitions">;

export const programSettings = (): ProgramSettings => ({
  blocks: [...conditionBlockKinds],
  fixedStates: [],
  lockedTransitions: [],
});

/** The options of a program's editor, whether it is the lesson's design or a robot's part. */
export function programOptions(
  { blocks = [...conditionBlockKinds], fixedStates = [], lockedTransitions = [] }: ProgramSettings,
  operations: readonly string[],
  { states, transitions }: ProgramDesign,
): Omit<ProgramEditorOptions, "operations"> {
  const offered = conditionBlockKinds.filter(block => blocks.includes(block));
  const limited =
    offered.length < conditionBlockKinds.length &&
    allowsAny(operations, ["condition", "add_transition"]);
  return {
    ...(limited ? { blocks: offered } : {}),
    ...knownIds("fixedStates", fixedStates, states),
    ...knownIds("lockedTransitions", lockedTransitions, transitions),
  };
}

export const readProgramOptions = ({
  blocks = [...conditionBlockKinds],
  fixedStates = [],
  lockedTransitions = [],
}: Omit<ProgramEditorOptions, "operations">): ProgramSettings =>
  structuredClone({ blocks, fixedStates, lockedTransitions });

export const allowedProgramOperations = (operations: readonly string[] = []): ProgramOperation[] =>
  programOperations.filter(operation => operations.includes(operation));

export const programProfile: DesignProfile<ProgramDesign, ProgramEditorOptions> = {
  domain: "other",
  determinism: { fixedTimestep: 0.02, integrator: "discrete" },
  run: { first: 10, max: 300 },
  template: () => ({
    schemaVersion: "0.1",
    kind: "program",
    inputs: [{ id: "button", nameKey: "sig.button", type: "event", look: "button" }],
    outputs: [
      { id: "lamp", nameKey: "sig.lamp", type: "bool", look: "lamp", color: [1, 0.85, 0.3] },
    ],
    states: [
      { id: "off", nameKey: "st.off", x: 0, y: 0, entry: [{ set: "lamp", to: 0 }] },
      { id: "on", nameKey: "st.on", x: 7.5, y: 0, entry: [{ set: "lamp", to: 1 }] },
    ],
    initial: "off",
    transitions: [
      { id: "press", from: "off", to: "on", when: { input: "button" } },
      { id: "timeout", from: "on", to: "off", when: { after: 3 } },
    ],
    test: { changes: [{ t: 1, input: "button" }] },
  }),
  names: {
    "sig.button": bilingual("Button", "Кнопка"),
    "sig.lamp": bilingual("Lamp", "Лампа"),
    "st.off": bilingual("Off", "Выключено"),
    "st.on": bilingual("On", "Включено"),
  },
  measures: ["output_on_time:lamp"],
  settings: { operations: ["delete", "add_transition", "condition"], ...programSettings() },

  places: programPlaces,
  targets: programTargets,
  valueLabel(design, key, names, language) {
    const name = (id: string) => programSignalName(design, id, names, language);
    return programValueLabel(key, language, design, name, name);
  },
  nameKeys: programNameKeys,
  scene: () =>
    roomScene(surface("panel", [0.86, 0.88, 0.91], 0.1, 0.8), [0, 0.6, 0], box(2, 1.2, 0.08), [
      mainView([0.3, 1.1, 3], [0, 0.55, 0]),
      frontView([0, 0.6], 1.5),
    ]),
  features: () => ["state-machine"],

  options: (settings, start) => programOptions(settings, settings.operations, start),
  optionKeys: ["blocks", "fixedStates", "lockedTransitions"],
  readOptions: readProgramOptions,
  authorOptions: () => ({ blocks: [...conditionBlockKinds] }),

  packed: packedProgram,
  asLearnersMake: programAsLearnersMake,
};
