import type {
  Comparison,
  ProgramCondition,
  ProgramOperand,
} from "../../../../core/src/engines/automation/document.ts";
import type { ProgramSignal } from "../../../../core/src/engines/automation/signals.ts";

/** The comparisons in the order in which the editor offers them. */
export const comparisons = ["gt", "ge", "lt", "le", "eq", "ne"] as const;

export type ClauseTest = "on" | "off" | "rises" | "falls" | "after" | Comparison;

export const isComparison = (test: ClauseTest): test is Comparison =>
  comparisons.some(comparison => comparison === test);

/** One simple condition, as the learner puts it together. */
export interface ConditionClause {
  not: boolean;
  /** An input, output or variable; empty for the time in the state. */
  signal: string;
  test: ClauseTest;
  /** The number to compare with, or the seconds in the state; the other tests ignore it. */
  value: number;
}

/** Groups joined by OR; the clauses of a group are joined by AND. */
export type Clauses = readonly (readonly ConditionClause[])[];

export const signalOf = (operand: Exclude<ProgramOperand, number>): string =>
  "input" in operand ? operand.input : "output" in operand ? operand.output : operand.var;

function clauseOf(condition: ProgramCondition): ConditionClause | null {
  const not = "not" in condition;
  const block = not ? condition.not : condition;
  const clause = (signal: string, test: ClauseTest, value = 0) => ({ not, signal, test, value });
  if ("input" in block) return clause(block.input, "on");
  if ("rose" in block) return clause(block.rose, "rises");
  if ("fell" in block) return clause(block.fell, "falls");
  if ("after" in block) return clause("", "after", block.after);
  if ("cmp" in block && typeof block.a !== "number" && typeof block.b === "number") {
    return clause(signalOf(block.a), block.cmp, block.b);
  }
  return null;
}

const complete = <Item>(items: readonly (Item | null)[]): Item[] | null =>
  items.every(item => item !== null) ? (items as Item[]) : null;

/** Returns the condition as clauses, or null when it has another form. */
export function clausesOf(condition: ProgramCondition): Clauses | null {
  const groups = "any" in condition ? condition.any : [condition];
  return complete(
    groups.map(group => complete(("all" in group ? group.all : [group]).map(clauseOf))),
  );
}

/** Builds the condition from its clauses, without needless blocks. */
export function conditionOf(
  clauses: Clauses,
  signals: ReadonlyMap<string, Pick<ProgramSignal, "kind">>,
): ProgramCondition {
  const groups = clauses.map(group => {
    const blocks = group.map(clause =>
      blockOf(clause, signals.get(clause.signal)?.kind ?? "input"),
    );
    return blocks.length === 1 && blocks[0] ? blocks[0] : { all: blocks };
  });
  return groups.length === 1 && groups[0] ? groups[0] : { any: groups };
}

function blockOf(
  { not, signal, test, value }: ConditionClause,
  kind: ProgramSignal["kind"],
): ProgramCondition {
  // an input that is not off is on
  if (test === "on" || test === "off") {
    return not === (test === "off") ? { input: signal } : { not: { input: signal } };
  }
  const block: ProgramCondition =
    test === "after"
      ? { after: value }
      : test === "rises"
        ? { rose: signal }
        : test === "falls"
          ? { fell: signal }
          : { cmp: test, a: operandOf(kind, signal), b: value };
  return not ? { not: block } : block;
}

function operandOf(kind: ProgramSignal["kind"], id: string): ProgramOperand {
  if (kind === "input") return { input: id };
  return kind === "output" ? { output: id } : { var: id };
}
