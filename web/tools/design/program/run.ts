import type { ProgramDesign } from "../../../../core/src/engines/automation/document.ts";
import type { ProgramReport } from "../../../../core/src/engines/automation/machine.ts";
import type { RobotDesign } from "../../../../core/src/engines/robotics/document.ts";
import type { RobotReport } from "../../../../core/src/engines/robotics/simulation.ts";
import type { LessonPack } from "../../../../core/src/lesson/pack.ts";
import { type ProgramWords, programStateName, programWords } from "./texts.ts";

/** A program and its state in a run. It may be the whole design or a robot's program. */
export interface ProgramRun {
  doc: ProgramDesign;
  report: ProgramReport | null;
  /** The inputs that are set by a robot's sensors. */
  sensed: ReadonlySet<string>;
  words(pack: LessonPack, lang: string): ProgramWords;
  stateName(pack: LessonPack, id: string, lang: string): string;
}

export function plainProgram(
  doc: ProgramDesign,
  report: ProgramReport | null,
  sensed: ReadonlySet<string> = new Set(),
): ProgramRun {
  return {
    ...{ doc, report, sensed },
    words: (pack, lang) => programWords(pack, doc, lang),
    stateName: (pack, id, lang) => programStateName(pack, doc, id, lang),
  };
}

export function robotProgram(
  { program, links }: RobotDesign,
  report: RobotReport | null,
): ProgramRun {
  const sensed = new Set(links.sensors?.map(({ input }) => input));
  return plainProgram(program, report?.program ?? null, sensed);
}
