import { choice, closed, listOf, number, oneOf, ref } from "../documents/common.ts";

const expressionOperators = [
  "add",
  "sub",
  "mul",
  "div",
  "neg",
  "abs",
  "min",
  "max",
  "sqrt",
  "pow",
  "sin",
  "cos",
  "tan",
  "atan",
  "atan2",
  "rad",
  "deg",
  "gt",
  "ge",
  "lt",
  "le",
  "eq",
  "and",
  "or",
  "not",
  "if",
  "floor",
] as const;
export type ExpressionOperator = (typeof expressionOperators)[number];

/**
 * A computation as a tree of plain data: numbers, named values and operators. Truth values are the
 * numbers 0 and 1.
 */
export type LessonExpression =
  | number
  /** An experiment parameter. */
  | { param: string }
  /** An experiment measurement. */
  | { measure: string }
  /** A value of the lesson's `derived` list, defined earlier in it. */
  | { derived: string }
  /** A metric of the learner's own design; only in the checks of builder challenges. */
  | { metric: string }
  | { op: ExpressionOperator; args: LessonExpression[] };

export const expressionDefinition = oneOf(
  number,
  closed({ param: ref("id") }),
  closed({ measure: ref("id") }),
  closed({ derived: ref("id") }),
  closed({ metric: ref("id") }),
  closed({ op: choice(...expressionOperators), args: listOf(ref("expr"), 1, 3) }),
);
