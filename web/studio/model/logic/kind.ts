import { logicOperations } from "../../../../core/src/builders/logic/offer.ts";
import { lessonSubject } from "../builtLesson.ts";
import type { LessonKindModel } from "../kinds.ts";
import * as shape from "../storedShapes.ts";
import { logicDeterminism } from "./builder.ts";
import { checkLogic } from "./check.ts";
import { compileLogic } from "./compile.ts";
import { learnerGates, logicQuantities, newLogicLesson } from "./lesson.ts";
import { openLogic } from "./open.ts";
import { logicSubject } from "./subject.ts";

const { boolean, list, mapOf, nullable, number, oneOf, record, text } = shape;

const bit = oneOf(0, 1);
const port = record({ part: text, port: text });
const design = record({
  version: oneOf(1),
  parts: list(
    record(
      { id: text, item: text, x: number, y: number, rot: oneOf(0, 90, 180, 270) },
      { inputs: number, initial: bit, period: number },
    ),
  ),
  wires: list(record({ id: text, from: port, to: port })),
});
const step = record({
  set: mapOf(bit),
  wait: number,
  expect: mapOf(bit),
  rises: mapOf(number),
  hint: shape.bilingualText,
});

const names = { label: shape.bilingualText, hint: shape.bilingualText };

const storedLesson = record({
  ...shape.experimentMembers,
  design,
  names: mapOf(shape.bilingualText),
  schedule: list(record({ at: number, input: text, value: number })),
  params: list(shape.tunedParam),
  measures: list(
    record(
      { signal: text, quantity: oneOf(...logicQuantities), label: shape.bilingualText },
      { id: text },
    ),
  ),
  run: number,
  builder: record(
    {
      on: boolean,
      gates: record(Object.fromEntries(learnerGates.map(type => [type, number]))),
      inputs: record({ min: number, max: number, def: number }),
      periods: list(number),
      period: number,
      operations: list(text),
      maxWires: number,
      run: number,
      start: nullable(design),
      challenges: list(
        record({
          ...shape.challengeTexts,
          conditions: shape.conditions,
          trials: list(record({ steps: list(step) })),
          solution: design,
        }),
      ),
    },
    {
      palette: list(record({ id: shape.id, type: text, max: number, ...names })),
      examples: list(record({ id: shape.id, title: shape.bilingualText, design })),
    },
  ),
});

export const logicLessons: readonly LessonKindModel[] = [
  {
    kind: "logic",
    engine: logicDeterminism.engine,
    domain: "electricity",
    labelKey: "profile_logic",
    determinism: logicDeterminism,
    section: "design",
    create: () => ({ logic: newLogicLesson() }),
    stored: { member: "logic", schema: storedLesson },
    subject: ({ logic }) => (logic ? lessonSubject(logicSubject(logic)) : null),
    compile: compileLogic,
    check: checkLogic,
    open: openLogic,
    usual: { initial: 0, inputs: 2, set: {}, expect: {}, rises: {}, operations: logicOperations },
    // the scene shows each part and lights the wires
    shows: ({ logic }) =>
      logic && [
        logic.design.parts.map(({ id, item }) => [id, item]),
        logic.design.wires.map(({ from, to }) => [from, to]),
      ],
  },
];
