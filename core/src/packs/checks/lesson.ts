import type { ExperimentParameter } from "../../documents/experiment.ts";
import type { LessonControl, LessonDocument, StageTool } from "../../lesson/lesson.ts";
import type { LessonExpression } from "../../lesson/lessonExpression.ts";
import { operatorArity, placeholderPattern } from "../../run/expressions.ts";
import { idsOf, interval, type PackReview } from "./review.ts";

export function checkLesson(review: PackReview): void {
  const { lesson } = review.pack;
  if (!lesson) return;
  checkControls(review, lesson);
  checkComputations(review, lesson);
  const tasks = [lesson.builder, lesson.mechanismBuilder, lesson.logicBuilder, lesson.designEditor];
  if (tasks.filter(task => task !== undefined).length > 1) {
    const message =
      "a lesson offers one builder: a circuit, a mechanism, a logic circuit builder or a design editor";
    review.report("BUILDER_CONFLICT", message, "lesson#");
  }
}

export function checkLessonTools(review: PackReview): void {
  const { lesson } = review.pack;
  lesson?.tools?.forEach((tool, i) => {
    checkTool(review, tool, `lesson#/tools/${i}`);
  });
  if (lesson?.teacher) {
    review.needsFormat("0.6", "lesson.teacher (notes for the teacher)", "lesson#/teacher");
  }
  if (lesson?.playback) review.needsFormat("0.6", "lesson.playback", "lesson#/playback");
}

function checkControls(review: PackReview, { controls = {} }: LessonDocument): void {
  for (const [id, control] of Object.entries(controls)) {
    const where = `lesson#/controls/${id}`;
    const parameter = review.parameters.get(id);
    if (parameter) checkControl(review, control, parameter, where);
    else review.report("LESSON_REF", `control for unknown parameter '${id}'`, where);
  }
}

function checkControl(
  review: PackReview,
  control: LessonControl,
  { min, max, default: initial }: ExperimentParameter,
  where: string,
): void {
  const refuse = (message: string, place = where) =>
    review.report("LESSON_CONTROL", message, place);
  const isOutside = (value: number) => value < min || value > max;

  if (control.type === "switch") {
    for (const field of ["offValue", "onValue"] as const) {
      const value = control[field];
      if (!isOutside(value)) continue;
      const range = interval(min, max);
      refuse(`${field}=${value} is outside the parameter range ${range}`, `${where}/${field}`);
    }
    const { offValue, onValue } = control;
    if (offValue === onValue) refuse("offValue and onValue must differ");
    if (initial !== offValue && initial !== onValue) {
      refuse(`the default ${initial} must be the offValue or the onValue`);
    }
    return;
  }
  const [list, word] = control.type === "choice" ? ["options", "option"] : ["presets", "preset"];
  const offered = control.type === "choice" ? control.options : (control.presets ?? []);
  const values = offered.map(({ value }) => value);
  if (control.type === "choice" && new Set(values).size < values.length) {
    refuse("duplicate option values");
  }
  values.forEach((value, k) => {
    if (!isOutside(value)) return;
    refuse(`${word} value ${value} is outside the parameter range`, `${where}/${list}/${k}`);
  });
  if (control.type === "choice" && !values.includes(initial)) {
    refuse(`the default ${initial} must be one of the options`);
  }
}

/** The derived values and the explanations that use them. */
function checkComputations(
  review: PackReview,
  { derived = [], explanations = [] }: LessonDocument,
): void {
  const measurements = idsOf(review.pack.experiment.measurements);
  /** Whether each value defined so far needs run results. */
  const needsResults = new Map<string, boolean>();

  /** Reports an expression's problems. Returns whether it needs run results. */
  function check(node: LessonExpression, where: string): boolean {
    if (typeof node === "number") return false;
    const refuse = (message: string) => review.report("LESSON_REF", message, where);
    if ("metric" in node) refuse("'metric' values exist only in builder challenges");
    else if ("param" in node) checkParameterName(review, node.param, where);
    else if ("measure" in node) {
      if (!measurements.has(node.measure)) refuse(`unknown measurement '${node.measure}'`);
      return true;
    } else if ("derived" in node) {
      const needs = needsResults.get(node.derived);
      if (needs === undefined) {
        refuse(`derived value '${node.derived}' is not defined before this point`);
      }
      return needs ?? false;
    } else {
      checkArity(review, node, where);
      return node.args.map((arg, k) => check(arg, `${where}/args/${k}`)).includes(true);
    }
    return false;
  }

  derived.forEach(({ id, expr }, i) => {
    const where = `lesson#/derived/${i}`;
    if (needsResults.has(id)) {
      review.report("ID_DUPLICATE", `duplicate derived id '${id}'`, where);
    }
    needsResults.set(id, check(expr, `${where}/expr`));
  });

  const strings = review.pack.locales.get(review.pack.manifest.defaultLocale);
  explanations.forEach(({ phases, when, textKey, values = {} }, i) => {
    const where = `lesson#/explanations/${i}`;
    let needs = when !== undefined && check(when, `${where}/when`);
    for (const [name, { expr }] of Object.entries(values)) {
      if (check(expr, `${where}/values/${name}/expr`)) needs = true;
    }
    if (needs && (phases ?? ["setup"]).includes("setup")) {
      const message =
        "explanation uses measurements but may be shown in phase 'setup'; restrict 'phases'";
      review.report("LESSON_PHASE", message, where);
    }
    const placeholders = (strings?.get(textKey) ?? "").matchAll(placeholderPattern);
    for (const name of new Set(Array.from(placeholders, ([, name]) => name!))) {
      if (Object.hasOwn(values, name)) continue;
      const message = `text '${textKey}' uses {${name}} but the explanation defines no such value`;
      review.report("LESSON_PLACEHOLDER", message, where);
    }
  });
}

export function checkParameterName(review: PackReview, name: string, where: string): void {
  if (!review.parameters.has(name)) {
    review.report("LESSON_REF", `unknown parameter '${name}'`, where);
  }
}

export function checkArity(
  review: PackReview,
  { op, args }: { op: string; args: readonly unknown[] },
  where: string,
): void {
  const arity = operatorArity(op);
  if (args.length !== arity) {
    review.report("LESSON_ARITY", `op '${op}' takes ${arity} argument(s)`, where);
  }
}

function checkTool(review: PackReview, tool: StageTool, where: string): void {
  const body = review.pack.scene.bodies?.find(({ id }) => id === tool.body);
  if (!body) {
    const message = `body '${tool.body}' does not exist in the scene`;
    review.report("REF_UNKNOWN", message, `${where}/body`);
    return;
  }
  const { parent, position, rotation } = body.transform;
  if (tool.type === "rotate-handle") {
    const { parameter } = tool;
    checkParameterName(review, parameter, `${where}/parameter`);
    const angle = rotation && "eulerDeg" in rotation ? rotation.eulerDeg[2] : 0;
    if (body.type !== "static" || typeof angle === "number" || angle.$param !== parameter) {
      const message = `rotate-handle needs a static body whose Euler Z rotation is bound to parameter '${parameter}'`;
      review.report("LESSON_TOOL", message, where);
    }
  } else {
    if (body.type !== "dynamic" || parent === undefined || typeof position?.[0] !== "number") {
      const message = "slide-start needs a dynamic body with a parent and a literal x position";
      review.report("LESSON_TOOL", message, where);
    }
    if (tool.min >= tool.max) review.report("LESSON_TOOL", "min must be lower than max", where);
  }
}
