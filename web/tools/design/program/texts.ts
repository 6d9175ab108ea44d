import type { ProgramDesign } from "../../../../core/src/engines/automation/document.ts";
import { isRunTooLong, readOutOfRange } from "../../../../core/src/engines/automation/refusals.ts";
import type { RobotDesign } from "../../../../core/src/engines/robotics/document.ts";
import { type LessonPack, packText } from "../../../../core/src/lesson/pack.ts";
import { labText } from "../../../i18n/labTexts.ts";

/** The words of which texts about a program are made. */
export interface ProgramWords {
  and: string;
  or: string;
  not: string;
  on: string;
  off: string;
  after(seconds: string | number): string;
  /** What the lesson calls an input, output, variable or monitor. */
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

/** Says in the learner's language why a program was stopped; null when there are no words for it. */
export function programEngineError(
  code: string,
  message: string,
  lang: string,
  signalName: (id: string) => string,
): string | null {
  switch (code.replace(/^ENGINE_/, "").toLowerCase()) {
    case "value_out_of_range": {
      const change = readOutOfRange(message);
      if (!change) return null;
      const { id, value: v, range } = change;
      return labText(lang, "pg_outOfRange", { what: signalName(id), v, range });
    }
    case "operation_limit":
      return labText(lang, "pg_operationLimit");
    case "limit_exceeded":
      return isRunTooLong(message) ? labText(lang, "pg_tooLong") : null;
    default:
      return null;
  }
}

/** The same for the lesson's own program. */
export function programRefusal(
  pack: LessonPack,
  design: ProgramDesign,
  code: string,
  message: string,
  lang: string,
): string | null {
  return programEngineError(code, message, lang, programWords(pack, design, lang).name);
}

/** A robot is stopped for what its program does. */
export function robotRefusal(
  pack: LessonPack,
  { program }: RobotDesign,
  code: string,
  message: string,
  lang: string,
): string | null {
  return programRefusal(pack, program, code, message.replace(/^program: /, ""), lang);
}
