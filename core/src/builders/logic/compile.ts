import type { LogicComponent, LogicDocument } from "../../documents/logic.ts";
import { hasInputCount } from "../../engines/digital-logic/ports.ts";
import type {
  LogicBuilderTask,
  LogicDesign,
  LogicPaletteItem,
  LogicPart,
} from "../../lesson/builderTasks.ts";
import type { BuilderIssue } from "../common.ts";
import { findCombinationalLoop, findFeedbackLoops } from "./loops.ts";
import { type LogicOffer, logicOutputTypes, logicPaletteTypes, logicPartPorts } from "./offer.ts";
import { validateLogicDesign } from "./validate.ts";

/** The result of compiling a learner's design. */
export interface LogicCompileResult {
  /** True when no issue is an error. */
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
  /** The same text for designs with the same circuit. Empty when no valid part is wired. */
  signature: string;
}

/** A part that a wire touches, with its palette entry and the parts that feed its inputs. */
interface WiredPart {
  part: LogicPart;
  entry: LogicPaletteItem;
  drivers: string[];
  /** The input ports without a wire. */
  open: string[];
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

  const parts = wiredParts(design, offer);
  const used = parts.map(({ part }) => part.id);
  const unused = design.parts.map(({ id }) => id).filter(id => !used.includes(id));
  const issues: BuilderIssue[] = [];
  const remark = (code: string, ids: string[]) =>
    issues.push({ severity: "info", code, parts: ids });
  if (unused.length > 0) remark("unused_parts", unused);
  if (used.length === 0) {
    const code = design.parts.length > 0 ? "no_wires" : "no_parts";
    return { ...failed, issues: [...issues, { severity: "error", code, parts: [] }], used, unused };
  }

  const broken = new Set<string>();
  for (const { part, open } of parts) {
    if (open.length === 0) continue;
    broken.add(part.id);
    issues.push({ severity: "error", code: "unconnected_input", parts: [part.id], ports: open });
  }
  const loop = loopOf(parts, broken);
  if (loop) issues.push({ severity: "error", code: "combinational_loop", parts: loop });

  const outputs = parts.filter(({ entry }) => logicOutputTypes.includes(entry.type));
  if (outputs.length === 0) remark("no_output", []);
  const idle = parts.filter(
    candidate =>
      !outputs.includes(candidate) &&
      !design.wires.some(({ from }) => from.part === candidate.part.id),
  );
  if (idle.length > 0) {
    remark(
      "dangling_output",
      idle.map(({ part }) => part.id),
    );
  }
  const types = new Map(parts.map(({ part, entry }) => [part.id, entry.type]));
  const feedback = findFeedbackLoops(used, types, design.wires);
  if (feedback[0]) {
    const data = { loops: feedback.length };
    issues.push({ severity: "info", code: "feedback", parts: feedback[0], data });
  }

  // parts that a broken part feeds have no value either
  for (let ring = loop; ring; ring = loopOf(parts, broken)) for (const id of ring) broken.add(id);
  for (const id of broken) {
    for (const { part, drivers } of parts) if (drivers.includes(id)) broken.add(part.id);
  }

  const ok = issues.every(({ severity }) => severity !== "error");
  const whole = documentOf(parts, design);
  const working = parts.filter(({ part }) => !broken.has(part.id));
  return {
    ok,
    issues,
    logic: ok ? whole : null,
    partial: working.length > 0 ? documentOf(working, design) : null,
    complete: working.map(({ part }) => part.id),
    used,
    unused,
    signature: JSON.stringify(whole),
  };
}

function wiredParts({ parts, wires }: LogicDesign, offer: LogicOffer): WiredPart[] {
  return parts.flatMap(part => {
    const entry = offer.byId.get(part.item);
    const touched = wires.some(({ from, to }) => from.part === part.id || to.part === part.id);
    if (!entry || !touched) return [];
    const drivers: string[] = [];
    const open: string[] = [];
    for (const port of logicPartPorts(entry.type, part).in) {
      const wire = wires.find(({ to }) => to.part === part.id && to.port === port);
      if (wire) drivers.push(wire.from.part);
      else open.push(port);
    }
    return [{ part, entry, drivers, open }];
  });
}

function loopOf(parts: readonly WiredPart[], broken: ReadonlySet<string>): string[] | null {
  const whole = parts.filter(({ part }) => !broken.has(part.id));
  return findCombinationalLoop(
    whole.map(({ part, entry }) => ({ id: part.id, type: entry.type })),
    new Map(whole.map(({ part, drivers }) => [part.id, drivers])),
  );
}

function documentOf(parts: readonly WiredPart[], { wires }: LogicDesign): LogicDocument<number> {
  const ids = new Set(parts.map(({ part }) => part.id));
  return {
    schemaVersion: "0.1",
    components: parts.map(componentOf),
    wires: wires
      .filter(({ from, to }) => ids.has(from.part) && ids.has(to.part))
      .map(({ id, from, to }) => ({
        id,
        from: { component: from.part, port: from.port },
        to: { component: to.part, port: to.port },
      })),
  };
}

function componentOf({ part, entry }: WiredPart): LogicComponent<number> {
  const { type, kind } = logicPaletteTypes[entry.type];
  const component: LogicComponent<number> = { id: part.id, type, ...(kind ? { kind } : {}) };
  if (hasInputCount(entry.type)) component.inputs = part.inputs ?? 2;
  if (type === "input") {
    // a button is released until the learner presses it
    component.initial = entry.type === "button" ? 0 : (part.initial ?? entry.initial ?? 0);
  }
  const period = clockPeriodOf(part, entry);
  if (period !== undefined) component.periodSeconds = period;
  return component;
}

/** A clock's period in seconds, or undefined for other parts. */
export function clockPeriodOf(part: LogicPart, entry: LogicPaletteItem): number | undefined {
  return entry.type === "clock" ? (part.period ?? entry.period?.default) : undefined;
}
