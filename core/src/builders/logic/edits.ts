/*
 * Compares a design with the one the task started from, sorts the differences into kinds of edit
 * and reports those that the task doesn't allow. Parts are matched first, because the wire
 * comparison needs the ids that survived.
 */
import type {
  LogicBuilderTask,
  LogicDesign,
  LogicDesignWire,
  LogicOperation,
  LogicPart,
} from "../../lesson/builderTasks.ts";
import { logicOperations } from "./offer.ts";

/**
 * Checks that the edits allowed by the task lead from its start to this design. Returns one
 * sentence for each kind of edit that isn't allowed.
 */
export function logicEditProblems(
  start: LogicDesign | null,
  design: LogicDesign,
  task: Pick<LogicBuilderTask, "operations">,
): string[] {
  // Without a start, each part counts as added and each wire as made.
  const from = start ?? { version: 1, parts: [], wires: [] };
  const problems: string[] = [];
  const need = (operation: LogicOperation, changed: boolean, problem: string) => {
    const allowed = (task.operations ?? logicOperations).includes(operation);
    if (changed && !allowed) problems.push(`${problem} in this task`);
  };

  const kept = new Set<string>();
  for (const part of from.parts) {
    const { id, item } = part;
    // A part that keeps its id but changes its item counts as deleted and, as its id never gets
    // into kept, also as added.
    const now = design.parts.find(candidate => candidate.id === id && candidate.item === item);
    need("delete", !now, `part '${id}' cannot be removed`);
    if (!now) continue;
    kept.add(id);
    const differs = (...members: (keyof LogicPart)[]) =>
      members.some(member => now[member] !== part[member]);
    need("move", differs("x", "y"), `part '${id}' cannot be moved`);
    need("rotate", differs("rot"), `part '${id}' cannot be turned`);
    const changed = differs("inputs", "initial", "period");
    need("set", changed, `the settings of '${id}' cannot be changed`);
  }
  const added = design.parts.some(({ id }) => !kept.has(id));
  need("add", added, "parts cannot be added");

  // A start wire that lost one of its parts went with it, so it needs no permission to disconnect.
  const betweenKept = ({ from, to }: LogicDesignWire) => kept.has(from.part) && kept.has(to.part);
  const before = new Set(from.wires.filter(betweenKept).map(ends));
  // Wires are compared by their ends, so a wire redrawn under another id is no edit.
  const after = new Set(design.wires.map(ends));
  const removed = Array.from(before).some(wire => !after.has(wire));
  need("disconnect", removed, "wires cannot be removed");
  const made = Array.from(after).some(wire => !before.has(wire));
  need("connect", made, "wires cannot be made");
  return problems;
}

const ends = ({ from, to }: LogicDesignWire) => `${from.part}.${from.port}>${to.part}.${to.port}`;
