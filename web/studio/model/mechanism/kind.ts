import { lessonSubject } from "../builtLesson.ts";
import type { LessonKindModel } from "../kinds.ts";
import * as shape from "../storedShapes.ts";
import { mechanismDeterminism, mechanismPlanes } from "./builder.ts";
import { checkMechanism } from "./check.ts";
import { compileMechanism } from "./compile.ts";
import { newMechanismLesson } from "./lesson.ts";
import { openMechanism } from "./open.ts";
import { mechanismSubject } from "./subject.ts";

const { boolean, list, nullable, number, oneOf, record, text } = shape;

const point = record({ part: text, point: text });
const design = record({
  version: oneOf(1),
  plane: text,
  parts: list(
    record(
      {
        id: text,
        type: oneOf("support", "link", "slider"),
        x: number,
        y: number,
        angleDeg: number,
      },
      { length: number },
    ),
  ),
  joints: list(
    record(
      { id: text, type: oneOf("revolute", "prismatic", "fixed"), a: point, b: point },
      { angleDeg: number },
    ),
  ),
  driver: nullable(record({ joint: text, startDeg: number, speedDegPerSecond: number })),
});
const numberChoice = record({ min: number, max: number, step: number, def: number });

const storedLesson = record({
  ...shape.experimentMembers,
  design,
  params: list(shape.setting({ target: record({ obj: text, id: text, field: text }) })),
  measures: list(record({ key: text, label: shape.bilingualText })),
  run: number,
  builder: record({
    on: boolean,
    supports: number,
    links: number,
    sliders: number,
    length: numberChoice,
    joints: list(text),
    operations: list(text),
    planes: list(oneOf(...mechanismPlanes.keys())),
    speed: numberChoice,
    turns: number,
    maxJoints: number,
    start: nullable(design),
    challenges: list(
      record({ ...shape.challengeTexts, conditions: shape.conditions, solution: design }),
    ),
  }),
});

export const mechanismLessons: readonly LessonKindModel[] = [
  {
    kind: "kinematics",
    engine: mechanismDeterminism.engine,
    domain: "mechanics",
    labelKey: "profile_kinematics",
    determinism: mechanismDeterminism,
    section: "design",
    create: () => ({ kin: newMechanismLesson() }),
    stored: { member: "kin", schema: storedLesson },
    subject: ({ kin }) => (kin ? lessonSubject(mechanismSubject(kin)) : null),
    compile: compileMechanism,
    check: checkMechanism,
    open: openMechanism,
  },
];
