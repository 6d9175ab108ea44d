import type { ProgramDesign } from "../../../../core/src/engines/automation/document.ts";
import type { ProgramReport } from "../../../../core/src/engines/automation/machine.ts";
import type { RobotDesign } from "../../../../core/src/engines/robotics/document.ts";
import { sensorReading } from "../../../../core/src/engines/robotics/sensors.ts";
import type { RobotReport } from "../../../../core/src/engines/robotics/simulation.ts";
import type { LessonPack } from "../../../../core/src/lesson/pack.ts";
import { radiansPerDegree } from "../../../../core/src/protocol/math.ts";
import { type ProgramWords, programStateName, programWords } from "./texts.ts";

/** A program and its state in a run. It may be the whole design or a robot's program. */
export interface ProgramRun {
  doc: ProgramDesign;
  report: ProgramReport | null;
  /** What a robot's sensors read at its start, by the inputs that they set. */
  sensed: ReadonlyMap<string, number>;
  words(pack: LessonPack, lang: string): ProgramWords;
  stateName(pack: LessonPack, id: string, lang: string): string;
}

export function plainProgram(
  doc: ProgramDesign,
  report: ProgramReport | null,
  sensed: ReadonlyMap<string, number> = new Map(),
): ProgramRun {
  return {
    doc,
    report,
    sensed,
    words: (pack, lang) => programWords(pack, doc, lang),
    stateName: (pack, id, lang) => programStateName(pack, doc, id, lang),
  };
}

export function robotProgram(
  { program, links, robot, field }: RobotDesign,
  report: RobotReport | null,
): ProgramRun {
  const { start, sensors } = robot;
  const pose = { ...start, heading: start.heading * radiansPerDegree };
  const readings = new Map(sensors.map(one => [one.id, sensorReading(one, pose, field)]));
  const sensed = new Map(links.sensors?.map(link => [link.input, readings.get(link.sensor) ?? 0]));
  return plainProgram(program, report?.program ?? null, sensed);
}
