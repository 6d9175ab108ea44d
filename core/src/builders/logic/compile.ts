import type {
  LogicBuilderTask,
  LogicDesign,
  LogicPart,
  LogicPartType,
} from "../../packs/documents/builderTasks.ts";
import type { LogicComponent, LogicDocument } from "../../packs/documents/logic.ts";
import type { BuilderIssue } from "../common.ts";
import { findCombinationalLoop, findFeedbackLoops } from "./loops.ts";
import {
  hasInputCount,
  type LogicOffer,
  logicOutputTypes,
  logicPaletteTypes,
  logicPartPorts,
} from "./offer.ts";
import { validateLogicDesign } from "./validate.ts";

/** What became of a learner's design. */
export interface LogicCompileResult {
  /** No issue is an error. */
  ok: boolean;
  issues: BuilderIssue[];
  /** The whole circuit, when it is ok. */
  logic: LogicDocument<number> | null;
  /** The circuit without the parts that cannot work; null when nothing is left. */
  partial: LogicDocument<number> | null;
  /** The parts of `partial`. */
  complete: string[];
  /** The parts that a wire touches, and the others. */
  used: string[];
  unused: string[];
  /** Equal for designs with the same circuit; empty when there is none to speak of. */
  signature: string;
}

/** Turns a learner's design into a document for the logic engine and says what is wrong with it. */
export function compileLogicDesign(
  design: LogicDesign,
  task: LogicBuilderTask,
  offer: LogicOffer,
): LogicCompileResult {
  const failed = { ok: false, logic: null, partial: null, complete: [], signature: "" };
  const invalid = validateLogicDesign(design, task, offer);
  if (invalid.length > 0) return { ...failed, issues: invalid, used: [], unused: [] };

  const wired = new Set(design.wires.flatMap(({ from, to }) => [from.part, to.part]));
  const used = design.parts.filter(({ id }) => wired.has(id)).map(({ id }) => id);
  const unused = design.parts.filter(({ id }) => !wired.has(id)).map(({ id }) => id);
  const issues: BuilderIssue[] = [];
  const remark = (code: string, parts: string[], more: Partial<BuilderIssue> = {}) =>
    issues.push({ severity: "info", code, parts, ...more });
  const error = (code: string, parts: string[], more: Partial<BuilderIssue> = {}) =>
    issues.push({ severity: "error", code, parts, ...more });

  if (unused.length > 0) remark("unused_parts", unused);
  if (used.length === 0) {
    error(design.parts.length > 0 ? "no_wires" : "no_parts", []);
    return { ...failed, issues, used, unused };
  }

  const parts = design.parts.filter(({ id }) => wired.has(id));
  const types = new Map(parts.map(part => [part.id, offer.byId.get(part.item)!.type]));
  const drivers = new Map<string, string[]>();
  const broken = new Set<string>();
  for (const part of parts) {
    const feeding = new Map(
      design.wires.filter(({ to }) => to.part === part.id).map(({ from, to }) => [to.port, from.part]),
    );
  }
}
