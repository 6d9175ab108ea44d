import { compileMechanismDesign } from "../../../../core/src/builders/mechanism/compile.ts";
import { groundId } from "../../../../core/src/builders/mechanism/validate.ts";
import type { MechanismDocument } from "../../../../core/src/documents/mechanism.ts";
import type { MechanismBuilderTask } from "../../../../core/src/lesson/builderTasks.ts";
import {
  compileBuiltExperiment,
  compileChallengeTexts,
  lessonSubject,
  reportBuilder,
} from "../builtLesson.ts";
import type { StudioDraft } from "../draft.ts";
import { conditionsToExpression } from "../goals.ts";
import type { CompiledKind, LessonCompiler } from "../kinds.ts";
import type { AdjustableValue } from "../subject.ts";
import {
  authorMechanismTask,
  cachedMechanismAnalysis,
  mechanismBuilderTask,
  offerOf,
  planeName,
} from "./builder.ts";
import type { MechanismLesson } from "./lesson.ts";
import { mechanismLessonScene } from "./scene.ts";
import { mechanismSubject } from "./subject.ts";

export function compileMechanism(
  { kin: lesson }: StudioDraft,
  compiler: LessonCompiler,
): CompiledKind | null {
  if (!lesson) return null;
  const subject = mechanismSubject(lesson);
  const { adjustables } = lessonSubject(subject);
  const mechanism = compileDocument(lesson, adjustables, compiler);
  const { experiment, controls } = compileBuiltExperiment("mechanism", subject, compiler);
  const builder = lesson.builder.on ? compileBuilder(lesson, compiler) : null;
  const { design } = lesson;
  const motion = mechanism && cachedMechanismAnalysis(design, authorMechanismTask(design)).motion;
  return {
    documents: { mechanism },
    scene: mechanism && mechanismLessonScene(lesson, adjustables, motion),
    experiment,
    lesson: { ...controls, ...(builder ? { mechanismBuilder: builder } : {}) },
    features: [
      "kinematics",
      "planar",
      "rotation-driver",
      ...design.joints.map(({ type }) => type),
      ...(builder?.joints ?? []),
    ],
  };
}

/** The mechanism with what the learner sets tied to its parameters; null when it can't work. */
function compileDocument(
  { design }: MechanismLesson,
  adjustables: readonly AdjustableValue[],
  { report }: LessonCompiler,
): MechanismDocument | null {
  const task = authorMechanismTask(design);
  const { mechanism, issues } = compileMechanismDesign(design, task, offerOf(task));
  // a learner may leave a part lying about, a lesson may not
  const faults = issues.filter(
    ({ severity, code }) => severity === "error" || code === "unused_parts",
  );
  for (const { code, parts, detail } of faults) {
    const vars = { mi: code, parts: parts.join(), ...(detail === undefined ? {} : { detail }) };
    report("kin_mechanism", { section: "design", field: "design" }, vars);
  }
  if (!mechanism || faults.length > 0) return null;

  const document: MechanismDocument = structuredClone(mechanism);
  const set = new Set(adjustables.map(({ id }) => id));
  for (const { id, points } of document.links) {
    for (const [name, point] of Object.entries(points)) {
      if (id === groundId) {
        const support = name.replace(/_pin$/, "");
        if (set.has(`${support}_x`)) point[0] = { $param: `${support}_x` };
        if (set.has(`${support}_y`)) point[1] = { $param: `${support}_y` };
      } else if (set.has(`len_${id}`)) {
        if (name === "b") point[0] = { $param: `len_${id}` };
        if (name === "m") point[0] = { $param: `len_${id}`, scale: 0.5 };
      }
    }
  }
  for (const driver of document.drivers ?? []) {
    if (set.has("motor_start")) driver.startDeg = { $param: "motor_start" };
    if (set.has("motor_speed")) driver.speedDegPerSecond = { $param: "motor_speed" };
  }
  return document;
}

function compileBuilder(lesson: MechanismLesson, compiler: LessonCompiler): MechanismBuilderTask {
  const { builder } = lesson;
  const { texts, report } = compiler;
  const task = mechanismBuilderTask(lesson);
  reportBuilder({ operations: task.operations, challenges: builder.challenges }, compiler);
  if (task.palette.length === 0) report("kin_no_parts", { section: "editor", field: "palette" });
  if (task.joints.length === 0) {
    report("editor_no_operations", { section: "editor", field: "joints" });
  }
  const { planes, ...rest } = task;
  const named = planes.map(({ id, frame }) => {
    const where = { section: "editor", field: "planes" } as const;
    return { id, frame, labelKey: texts.add(`bld.plane.${id}`, {}, where, planeName(id)) };
  });
  const challenges = builder.challenges.map((challenge, index) => {
    const { conditions, solution } = challenge;
    if (conditions.length === 0) {
      const where = { section: "editor", field: "goals", index } as const;
      report("challenge_no_conditions", where, { n: index + 1 });
    }
    const check = conditionsToExpression(conditions);
    return { ...compileChallengeTexts(challenge, index, compiler), check, solution };
  });
  const { start } = builder;
  return { planes: named, ...rest, challenges, ...(start ? { initial: start } : {}) };
}
