import type { LogicDocument } from "../../documents/logic.ts";
import type { LogicBuilderTask, LogicDesign } from "../../lesson/builderTasks.ts";
import { finish } from "../../protocol/steps.ts";
import type { LogicSignals } from "../../run/logicSignals.ts";
import type { BuilderIssue, BuilderRunContext, EngineRefusal } from "../common.ts";
import { compileLogicDesign, type LogicCompileResult } from "./compile.ts";
import { withLogicEngine } from "./engineRun.ts";
import type { LogicOffer } from "./offer.ts";

/** The engine's answer to loading a circuit. */
export type LogicVerdict =
  | { ok: true; state: LogicSignals | null }
  /** `loop` has the parts of a combinational loop, if that is the reason. */
  | ({ ok: false; loop: string[] } & EngineRefusal);

export interface LogicPreview {
  compiled: LogicCompileResult;
  /** Null when there was nothing to load. */
  verdict: LogicVerdict | null;
  /** The signals before the first tick. */
  preview: LogicSignals | null;
  /** The circuit that they belong to: the learner's, or the part of it that works. */
  previewDoc: LogicDocument<number> | null;
  /** From the compiler and the engine. */
  issues: BuilderIssue[];
}

/** Loads the working part of a learner's circuit, to show its signals before any run. */
export function previewLogicDesign(
  context: BuilderRunContext,
  design: LogicDesign,
  task: LogicBuilderTask,
  offer: LogicOffer,
): LogicPreview {
  const compiled = compileLogicDesign(design, task, offer);
  const issues = [...compiled.issues];
  const previewDoc = compiled.logic ?? compiled.partial;
  if (!previewDoc) return { compiled, verdict: null, preview: null, previewDoc, issues };

  const verdict = loadOnce(context, previewDoc);
  if (verdict.ok) return { compiled, verdict, preview: verdict.state, previewDoc, issues };
  return {
    compiled: { ...compiled, ok: false, logic: null },
    verdict,
    preview: null,
    previewDoc: null,
    issues: withRefusal(issues, verdict),
  };
}

function loadOnce(context: BuilderRunContext, logic: LogicDocument<number>): LogicVerdict {
  const steps = withLogicEngine(context, logic, function* (run) {
    yield;
    return run.logicState();
  });
  const answer = finish(steps);
  if (answer.ok) return { ok: true, state: answer.result };
  const gates = answer.why?.gates;
  return { ...answer, loop: Array.isArray(gates) ? gates : [] };
}

function withRefusal(
  issues: BuilderIssue[],
  { code, message, loop }: { loop: string[] } & EngineRefusal,
): BuilderIssue[] {
  if (code !== "combinational_loop") {
    const detail = `${code}: ${message}`;
    return [...issues, { severity: "error", code: "engine_refused", parts: [], detail }];
  }
  if (!issues.some(issue => issue.code === code)) {
    return [...issues, { severity: "error", code, parts: loop }];
  }
  // the compiler may have named another loop
  return issues.map(issue =>
    issue.code === code && loop.length > 0 ? { ...issue, parts: loop } : issue,
  );
}
