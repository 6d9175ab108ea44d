import type {
  ProgramAction,
  ProgramCondition,
  ProgramDesign,
  ProgramOperand,
} from "../../../../core/src/engines/automation/document.ts";
import type {
  ProgramReason,
  ProgramStop,
} from "../../../../core/src/engines/automation/refusals.ts";
import type { RobotDesign } from "../../../../core/src/engines/robotics/document.ts";
import { type LessonPack, packText } from "../../../../core/src/lesson/pack.ts";
import type { Refusal } from "../../../../core/src/protocol/refusal.ts";
import { labText, labTexts } from "../../../i18n/labTexts.ts";
import { joinNames, joinPath, nameWithWord } from "../../../i18n/languageTags.ts";
import { formatPlainNumber } from "../../../i18n/numbers.ts";
import { reasonWriter } from "../reasons.ts";
import { type ObjectValueWords, rounded, wordValue } from "../words.ts";
import { signalOf } from "./conditions.ts";

/** Words and names for texts about a program. */
export interface ProgramWords {
  and: string;
  or: string;
  not: string;
  on: string;
  off: string;
  /** An output with its state: "Lamp on". */
  switched(name: string, state: string): string;
  list(names: readonly string[]): string;
  after(seconds: string | number): string;
  /** Returns the lesson's name for an input, output, variable or monitor. */
  name(id: string): string;
}

export function programWords(pack: LessonPack, design: ProgramDesign, lang: string): ProgramWords {
  const { inputs = [], outputs, variables = [], monitors = [] } = design;
  const nameKeys = new Map(
    [...inputs, ...outputs, ...variables, ...monitors].map(({ id, nameKey }) => [id, nameKey]),
  );
  return {
    and: labText(lang, "pg_and"),
    or: labText(lang, "pg_or"),
    not: labText(lang, "pg_not"),
    on: labText(lang, "pg_on"),
    off: labText(lang, "pg_off"),
    switched: (name, state) => nameWithWord(lang, name, state),
    list: names => joinNames(lang, names),
    after: s => labText(lang, "pg_after", { s }),
    name: id => {
      const nameKey = nameKeys.get(id);
      return nameKey === undefined ? id : packText(pack, nameKey, lang);
    },
  };
}

export function programStateName(
  pack: LessonPack,
  design: ProgramDesign,
  id: string,
  lang: string,
): string {
  const state = design.states.find(candidate => candidate.id === id);
  if (state?.nameKey !== undefined) return packText(pack, state.nameKey, lang);
  return state?.label ?? id;
}

/**
 * Names a transition by its states. The arrow follows the language that is shown, which may not be
 * the chosen one.
 */
export const wayName = (lang: string, from: string, to: string): string =>
  joinPath(labTexts.shownLanguage(lang), [from, to]);

const comparisonSigns = { lt: "<", le: "≤", gt: ">", ge: "≥", eq: "=", ne: "≠" } as const;

const operandText = (operand: ProgramOperand, { name }: ProgramWords): string =>
  typeof operand === "number" ? rounded(operand) : name(signalOf(operand));

/** A condition in one line. */
export function conditionText(
  condition: ProgramCondition,
  words: ProgramWords,
  outermost = true,
): string {
  if ("input" in condition) return words.name(condition.input);
  if ("rose" in condition) return `${words.name(condition.rose)} ↑`;
  if ("fell" in condition) return `${words.name(condition.fell)} ↓`;
  if ("after" in condition) return words.after(rounded(condition.after));
  if ("not" in condition) return `${words.not} ${conditionText(condition.not, words, false)}`;
  if ("cmp" in condition) {
    const { cmp, a, b } = condition;
    return `${operandText(a, words)} ${comparisonSigns[cmp]} ${operandText(b, words)}`;
  }
  const [list, joint] = "all" in condition ? [condition.all, words.and] : [condition.any, words.or];
  const text = list.map(inner => conditionText(inner, words, false)).join(` ${joint} `);
  return outermost || list.length === 1 ? text : `(${text})`;
}

/** An action in one line; `switches` are the outputs that are only on or off. */
export function actionText(
  action: ProgramAction,
  words: ProgramWords,
  switches: ReadonlySet<string>,
): string {
  if ("inc" in action) return `${words.name(action.inc)} + ${rounded(action.by ?? 1)}`;
  if ("dec" in action) return `${words.name(action.dec)} − ${rounded(action.by ?? 1)}`;
  const id = "set" in action ? action.set : action.let;
  if (switches.has(id) && typeof action.to === "number") {
    return words.switched(words.name(id), action.to === 1 ? words.on : words.off);
  }
  return `${words.name(id)} = ${operandText(action.to, words)}`;
}

/** The name of a value that the program's engine reports. */
export function programValueLabel(
  key: string,
  lang: string,
  { transitions }: ProgramDesign,
  signalName: (id: string) => string,
  stateName: (id: string) => string,
): string {
  const wayOf = (id: string) => {
    const way = transitions.find(transition => transition.id === id);
    return way ? wayName(lang, stateName(way.from), stateName(way.to)) : id;
  };
  const named = (name: (id: string) => string, kinds: readonly string[]) =>
    kinds.map((kind): [string, ObjectValueWords] => [
      kind,
      { key: `dv_${kind}`, param: "name", name },
    ]);
  return wordValue(
    key,
    lang,
    new Map([
      ...named(signalName, [
        ...["input", "input_rises", "var", "monitor", "monitor_first"],
        ...["output", "output_on_time", "output_changes", "output_first_on"],
      ]),
      ...named(stateName, ["in_state", "entered", "time_in", "first_entered"]),
      ...named(wayOf, ["fired"]),
    ]),
  );
}

const rangeText = (lowest: number, highest: number) =>
  `${formatPlainNumber(lowest)}..${formatPlainNumber(highest)}`;

export const programReasons = reasonWriter<ProgramReason>({
  initialState: "pgr_initial",
  blockNotOffered: "pgr_block",
  fixedPart: "pgr_locked",
  keptPart: "pgr_keep",
  taskFull: "pgr_max",
  fixedSignal: ({ signal }, say, { name }) => say("pgr_signal", { name: name("signal", signal) }),
  signalRange: ({ lowest, highest }, say) =>
    say("pgr_range", { range: rangeText(lowest, highest) }),
  wholeRange: ({ lowest, highest }, say) => say("pgr_whole", { range: rangeText(lowest, highest) }),
  inputType: ({ transition }, say, { name }) =>
    say("pgr_inputType", { transition: name("transition", transition) }),
  testValue: ({ input }, say, { name }) => say("pgr_testValue", { input: name("signal", input) }),
});

export const programStops = reasonWriter<ProgramStop>({
  leavesRange: ({ signal, value, lowest, highest }, say, { name }) =>
    say("pg_outOfRange", {
      what: name("signal", signal),
      v: rounded(value),
      range: rangeText(lowest, highest),
    }),
  operationLimit: "pg_operationLimit",
  runTooLong: "pg_tooLong",
});

/** Why the lesson's own program was stopped. */
export function programRefusal(
  pack: LessonPack,
  design: ProgramDesign,
  refusal: Refusal,
  lang: string,
): string | null {
  const { name } = programWords(pack, design, lang);
  return programStops(refusal, { lang, name: (_kind, id) => name(id) });
}

/** A robot is stopped for what its program does. */
export const robotRefusal = (
  pack: LessonPack,
  { program }: RobotDesign,
  refusal: Refusal,
  lang: string,
): string | null => programRefusal(pack, program, refusal, lang);
