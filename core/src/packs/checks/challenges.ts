import type { BuilderIssue } from "../../builders/common.ts";
import type { BuilderExample } from "../../lesson/builderTasks.ts";
import type { LessonExpression } from "../../lesson/lessonExpression.ts";
import { checkArity, checkParameterName } from "./lesson.ts";
import type { PackReview } from "./review.ts";

/** A builder's name in messages, and the metrics that its challenges may check. */
export interface BuilderFigures {
  name: string;
  metrics: readonly string[];
}

/** Checks the ids and expressions of the circuit and mechanism builders' challenges. */
export function checkChallenges(
  review: PackReview,
  challenges: readonly { id: string; check: LessonExpression }[],
  figures: BuilderFigures,
  base: string,
): void {
  review.uniqueIds(challenges, "challenge", i => `${base}/challenges/${i}`);
  challenges.forEach(({ check }, i) => {
    checkFigures(review, check, figures, `${base}/challenges/${i}/check`);
  });
}

/** Refuses anything but the builder's metrics, parameters and numbers in a challenge's check. */
export function checkFigures(
  review: PackReview,
  node: LessonExpression,
  figures: BuilderFigures,
  where: string,
): void {
  if (typeof node === "number") return;
  if ("metric" in node) {
    if (figures.metrics.includes(node.metric)) return;
    review.report("LESSON_REF", `unknown ${figures.name} metric '${node.metric}'`, where);
  } else if ("param" in node) {
    checkParameterName(review, node.param, where);
  } else if ("op" in node) {
    checkArity(review, node, where);
    node.args.forEach((arg, k) => {
      checkFigures(review, arg, figures, `${where}/args/${k}`);
    });
  } else {
    const message = "challenge checks may use metrics, parameters and numbers only";
    review.report("LESSON_REF", message, where);
  }
}

/** Reports the builder's issues with a design of the lesson. Returns true when there are none. */
export function checkDesign(
  review: PackReview,
  issues: readonly BuilderIssue[],
  where: string,
): boolean {
  for (const { code, detail } of issues) {
    review.report("BUILDER_DESIGN", detail ?? code, where);
  }
  return issues.length === 0;
}

/** The lesson's examples must be valid and compile. Its starting design must only be valid. */
export function checkDesigns<Design>(
  review: PackReview,
  { examples = [], initial }: { examples?: BuilderExample<Design>[]; initial?: Design },
  model: {
    validate(design: Design): BuilderIssue[];
    compile(design: Design): { issues: BuilderIssue[] };
  },
  base: string,
): void {
  examples.forEach(({ design }, i) => {
    const where = `${base}/examples/${i}`;
    if (!checkDesign(review, model.validate(design), where)) return;
    for (const { severity, code, parts } of model.compile(design).issues) {
      if (severity !== "error") continue;
      const message = `example does not work: ${code} (${parts.join(", ")})`;
      review.report("BUILDER_DESIGN", message, where);
    }
  });
  if (initial) checkDesign(review, model.validate(initial), `${base}/initial`);
}
