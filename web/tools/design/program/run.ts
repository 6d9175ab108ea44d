import type { ProgramDesign } from "../../../../core/src/engines/automation/document.ts";
import type { ProgramReport } from "../../../../core/src/engines/automation/machine.ts";
import type { RobotDesign } from "../../../../core/src/engines/robotics/document.ts";
import type { RobotReport } from "../../../../core/src/engines/robotics/simulation.ts";

/** A program at work, whether it is the whole design or drives a robot. */
export interface ProgramRun {
  doc: ProgramDesign;
  report: ProgramReport | null;
  /** The inputs that a robot's sensors feed. */
  sensed: ReadonlySet<string>;
}

export function plainProgram(doc: ProgramDesign, report: ProgramReport | null): ProgramRun {
  return { doc, report, sensed: new Set() };
}

export function robotProgram(
  { program, links }: RobotDesign,
  report: RobotReport | null,
): ProgramRun {
  const sensed = new Set(links.sensors?.map(({ input }) => input));
  return { doc: program, report: report?.program ?? null, sensed };
}
