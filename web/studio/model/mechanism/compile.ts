import { compileMechanismDesign } from "../../../../core/src/builders/mechanism/compile.ts";
import { mechanismOperations } from "../../../../core/src/builders/mechanism/offer.ts";
import { groundId } from "../../../../core/src/builders/mechanism/validate.ts";
import type { Bindable, ParamRef } from "../../../../core/src/documents/common.ts";
import type { MechanismDocument } from "../../../../core/src/documents/mechanism.ts";
import type { MechanismBuilderTask } from "../../../../core/src/lesson/builderTasks.ts";
import type { Steps } from "../../../../core/src/protocol/steps.ts";
import {
  boundNumbers,
  compileBuiltExperiment,
  compileChallengeTexts,
  lessonSubject,
  reportBuilder,
} from "../builtLesson.ts";
import type { StudioDraft } from "../draft.ts";
import { conditionsToExpression } from "../goals.ts";
import type { CompiledKind, LessonCompiler } from "../kinds.ts";
import {
  authorMechanismTask,
  cachedMechanismAnalysis,
  cachedMechanismAnalysisSteps,
  learnersWorkshop,
  offerOf,
  planeKey,
} from "./builder.ts";
import type { MechanismLesson } from "./lesson.ts";
import { mechanismLessonScene } from "./scene.ts";
import { mechanismSubject, mechanismTunables } from "./subject.ts";

/** Lets the mechanism make a turn, for a picture that shows all of it. */
export function* prepareMechanism({ kin }: StudioDraft): Steps<void> {
  if (kin) yield* cachedMechanismAnalysisSteps(kin.design, authorMechanismTask(kin.design));
}

export function compileMechanism(
  { kin: lesson }: StudioDraft,
  compiler: LessonCompiler,
): CompiledKind | null {
  if (!lesson) return null;
  const subject = mechanismSubject(lesson);
  const { adjustables } = lessonSubject(subject);
  const mechanism = compileDocument(lesson, compiler);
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
  lesson: MechanismLesson,
  { report }: LessonCompiler,
): MechanismDocument | null {
  const { design, frame } = lesson;
  const task = authorMechanismTask(design);
  const { mechanism, issues } = compileMechanismDesign(design, task, offerOf(task));
  // a learner may leave a part lying about, a lesson may not
  const faults = issues.filter(
    ({ severity, code }) => severity === "error" || code === "unused_parts",
  );
  for (const { code, parts, detail, data } of faults) {
    const vars = {
      ...data,
      mi: code,
      parts: parts.join(),
      ...(detail === undefined ? {} : { detail }),
    };
    report("kin_mechanism", { section: "design", field: "design" }, vars);
  }
  if (!mechanism || faults.length > 0) return null;

  const document: MechanismDocument = structuredClone(mechanism);
  if (frame) document.frame = structuredClone(frame);
  const set = boundNumbers(mechanismTunables(lesson), lesson.params);
  const bound = (id: string, value: Bindable): Bindable => set.get(id) ?? value;
  for (const { id, points } of document.links) {
    for (const [name, point] of Object.entries(points)) {
      if (id === groundId) {
        const support = name.replace(/_pin$/, "");
        point[0] = bound(`${support}_x`, point[0]);
        point[1] = bound(`${support}_y`, point[1]);
      } else if (name === "b") point[0] = bound(`len_${id}`, point[0]);
      else if (name === "m") point[0] = halfOf(set.get(`len_${id}`)) ?? point[0];
    }
  }
  for (const driver of document.drivers ?? []) {
    driver.startDeg = bound("motor_start", driver.startDeg);
    driver.speedDegPerSecond = bound("motor_speed", driver.speedDegPerSecond);
  }
  return document;
}

function halfOf(length: ParamRef | undefined): ParamRef | undefined {
  if (!length) return undefined;
  const { $param, scale = 1, offset = 0 } = length;
  return { $param, scale: scale / 2, ...(offset === 0 ? {} : { offset: offset / 2 }) };
}

function compileBuilder(lesson: MechanismLesson, compiler: LessonCompiler): MechanismBuilderTask {
  const { builder } = lesson;
  const { texts, report } = compiler;
  const task = learnersWorkshop(lesson);
  const { operations = mechanismOperations } = task;
  reportBuilder({ operations, challenges: builder.challenges }, compiler);
  if (task.palette.length === 0) report("kin_no_parts", { section: "editor", field: "palette" });
  if (task.joints.length === 0) {
    report("editor_no_operations", { section: "editor", field: "joints" });
  }
  const { planes, ...rest } = task;
  const where = { section: "editor", field: "planes" } as const;
  const named = planes.map(({ label, ...plane }) => {
    const labelKey = texts.optional(planeKey(plane.id), label, where);
    return { ...plane, ...(labelKey ? { labelKey } : {}) };
  });
  const challenges = builder.challenges.map((challenge, index) => {
    const { conditions, solution, raw } = challenge;
    if (conditions.length === 0 && raw === undefined) {
      const where = { section: "editor", field: "goals", index } as const;
      report("challenge_no_conditions", where, { n: index + 1 });
    }
    const check = raw ?? conditionsToExpression(conditions);
    return { ...compileChallengeTexts(challenge, index, compiler), check, solution };
  });
  const { start, examples = [] } = builder;
  const shown = examples.map(({ id, title, design }) => ({
    id,
    titleKey: texts.add(`ex.${id}`, title, { section: "editor", field: "examples" }),
    design,
  }));
  return {
    planes: named,
    ...rest,
    challenges,
    ...(shown.length > 0 ? { examples: shown } : {}),
    ...(start ? { initial: start } : {}),
  };
}
