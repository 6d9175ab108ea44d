import { designKindRules } from "../../../../core/src/designs/kinds.ts";
import { lessonSubject } from "../builtLesson.ts";
import type { LessonKindModel } from "../kinds.ts";
import * as shape from "../storedShapes.ts";
import { checkDesignLesson } from "./check.ts";
import { compileDesignLesson } from "./compile.ts";
import { newDesignLesson } from "./lesson.ts";
import { openDesignLesson } from "./open.ts";
import { designLessonKinds, designProfile } from "./profiles.ts";
import { designSubject } from "./subject.ts";

const { boolean, list, mapOf, nullable, number, object, oneOf, record, text } = shape;

const design = record({ kind: oneOf(...designLessonKinds) });

/** The same for all kinds, as they share a member of the draft. */
const storedLesson = record(
  {
    ...shape.experimentMembers,
    kind: oneOf(...designLessonKinds),
    design,
    params: list(shape.setting({ target: record({ obj: text, id: text, field: text }) })),
    measures: list(record({ key: text, label: shape.bilingualText })),
    editor: record(
      {
        on: boolean,
        operations: list(text),
        areas: list(number),
        loads: list(record({ fx: number, fy: number })),
        supportTypes: list(text),
        fixedNodes: list(text),
        start: nullable(design),
        challenges: list(
          record({
            ...shape.challengeTexts,
            goals: list(record({ key: text, op: text, value: number })),
            solution: design,
          }),
        ),
      },
      { opts: object, keep: object },
    ),
  },
  { names: mapOf(shape.bilingualText), run: number, playback: number },
);

export const designLessons: readonly LessonKindModel[] = designLessonKinds.map(kind => {
  const { engine } = designKindRules(kind);
  const { domain, determinism, run } = designProfile(kind);
  return {
    kind,
    engine,
    domain,
    labelKey: `profile_${kind}`,
    determinism: {
      engine,
      ...determinism,
      solverIterations: 1,
      seed: 0,
      precision: "float64",
    },
    section: "design",
    create: () => ({ design: newDesignLesson(kind) }),
    stored: { member: "design", schema: storedLesson },
    subject: ({ design }) => (design ? lessonSubject(designSubject(design)) : null),
    compile: compileDesignLesson,
    check: checkDesignLesson,
    open: openDesignLesson,
    // the Lab draws the design itself; the scene only stands behind it
    shows: () => null,
    longRuns: run !== undefined,
  };
});
