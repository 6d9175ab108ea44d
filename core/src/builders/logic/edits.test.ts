/*
 * Checks that each edit in the table is reported exactly once when the task allows nothing, and
 * not at all when the task allows just that operation or gives no list. Every row alters one
 * shared start design, so a row also fails if its edit is mistaken for a second kind of edit as
 * well.
 */
import { expect, test } from "vitest";
import type { LogicDesign, LogicOperation, LogicPart } from "../../lesson/builderTasks.ts";
import { logicEditProblems } from "./edits.ts";

const start: LogicDesign = {
  version: 1,
  parts: [
    { id: "s1", item: "s1", x: 4, y: 4, rot: 0, initial: 0 },
    { id: "n1", item: "not", x: 8, y: 4, rot: 0 },
  ],
  wires: [{ id: "w1", from: { part: "s1", port: "y" }, to: { part: "n1", port: "a" } }],
};

/**
 * Replaces only the switch and keeps the wire, so no edit of another kind slips in.
 */
const changed = (changes: Partial<LogicPart>): LogicDesign => ({
  ...start,
  parts: [{ ...start.parts[0]!, ...changes }, start.parts[1]!],
});

test.each<[LogicOperation, LogicDesign, problem: string]>([
  ["move", changed({ x: 5 }), "part 's1' cannot be moved in this task"],
  ["rotate", changed({ rot: 90 }), "part 's1' cannot be turned in this task"],
  ["set", changed({ initial: 1 }), "the settings of 's1' cannot be changed in this task"],
  ["disconnect", { ...start, wires: [] }, "wires cannot be removed in this task"],
  [
    "add",
    { ...start, parts: [...start.parts, { ...start.parts[1]!, id: "n2" }] },
    "parts cannot be added in this task",
  ],
  // its wire goes with it
  [
    "delete",
    { ...start, parts: start.parts.slice(0, 1), wires: [] },
    "part 'n1' cannot be removed in this task",
  ],
])("only a task that allows '%s' can lead to such a design", (operation, design, problem) => {
  expect(logicEditProblems(start, design, { operations: [] })).toEqual([problem]);
  expect(logicEditProblems(start, design, { operations: [operation] })).toEqual([]);
  // With no list in the task, logicOperations stands in for it.
  expect(logicEditProblems(start, design, {})).toEqual([]);
});
