import { mechanismOperations } from "../../../../core/src/builders/mechanism/offer.ts";
import { boundNumbers, lessonSubject } from "../builtLesson.ts";
import type { LessonKindModel } from "../kinds.ts";
import * as shape from "../storedShapes.ts";
import { mechanismDeterminism, mechanismPlanes } from "./builder.ts";
import { checkMechanism } from "./check.ts";
import { compileMechanism } from "./compile.ts";
import { type MechanismLesson, newMechanismLesson } from "./lesson.ts";
import { openMechanism } from "./open.ts";
import { mechanismSubject, mechanismTunables } from "./subject.ts";

const { boolean, list, nullable, number, object, oneOf, record, text } = shape;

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
const frame = record({ position: list(number, 3) });
const numberChoice = record({ min: number, max: number, step: number, def: number });

const plane = record({ id: text, frame, label: shape.bilingualText });

const storedLesson = record(
  {
    ...shape.experimentMembers,
    design,
    params: list(shape.tunedParam),
    measures: list(
      record(
        { key: text, label: shape.bilingualText },
        { id: shape.id, what: record({ quantity: text, joint: text, unit: text }) },
      ),
    ),
    run: number,
    builder: record(
      {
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
      },
      {
        workshop: record({
          planes: list(plane),
          area: object,
          palette: list(record({ type: text, max: number })),
          joints: list(text),
        }),
        examples: list(record({ id: shape.id, title: shape.bilingualText, design })),
      },
    ),
  },
  { frame },
);

/** The scene follows the parameters by itself, but not what only the author can change. */
function shownParts(lesson: MechanismLesson): unknown {
  const { design, frame, params } = lesson;
  const tunables = mechanismTunables(lesson);
  const set = boundNumbers(tunables, params);
  return {
    frame,
    parts: design.parts.map(({ id, type, angleDeg }) => [id, type, type === "support" && angleDeg]),
    numbers: tunables
      .filter(({ target: { obj } }) => obj === "link" || obj === "support")
      .map(({ id, value }) => set.get(id) ?? value),
    joints: design.joints.map(({ type, a, b }) => [type, a, b]),
  };
}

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
    usual: { angleDeg: 0, operations: mechanismOperations },
    shows: ({ kin }) => kin && shownParts(kin),
  },
];
