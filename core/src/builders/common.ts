import type { LessonPack } from "../lesson/pack.ts";
import { engineErrorCode } from "../protocol/client.ts";
import { VornError } from "../protocol/error.ts";
import type { Refusal } from "../protocol/refusal.ts";
import type { EngineRegistry } from "../protocol/registry.ts";
import { parameterDefaults, resolveDesignParams } from "../run/resolve.ts";

/** One finding about a learner's design; the pages word it by its code. */
export interface BuilderIssue {
  /** An `error` keeps the design from running, an `info` is a remark. */
  severity: "error" | "info";
  /** Lower snake case; also the last part of the text key that the pages show. */
  code: string;
  /** The parts concerned (in a circuit, wires as well). */
  parts: string[];
  joints?: string[];
  ports?: string[];
  /** The numbers that the pages fill into the text. */
  data?: Record<string, number>;
  /** An English explanation, for those who write lessons. */
  detail?: string;
}

/** The lesson and the page's engines, with which a builder runs a design. */
export interface BuilderRunContext {
  pack: LessonPack;
  registry: EngineRegistry;
}

/** Why an engine refused a design or stopped. The code is the engine's own. */
export type EngineRefusal = Refusal & { readonly code: string };

/** Returns the engine's refusal with the engine's own code; rethrows any other error. */
export function engineRefusal(thrown: unknown): EngineRefusal {
  // a pack without an engine for its experiment is no fault of the design
  if (!(thrown instanceof VornError) || thrown.code === "ENGINE_UNDECLARED") throw thrown;
  const { code, message, why } = thrown;
  return { code: engineErrorCode(code), message, ...(why ? { why } : {}) };
}

/** Returns the issue list of a design that can't be read. */
export function invalidDesign(detail: string, parts: string[] = []): BuilderIssue[] {
  return [{ severity: "error", code: "invalid_design", parts, detail }];
}

/** Whether the value can be an id. Parts, wires and joints of a design may not share one. */
export function isDesignId(id: unknown): id is string {
  return typeof id === "string" && id.length <= 24 && /^[a-z][a-z0-9]*$/.test(id);
}

/**
 * Formats any value that a file may hold in place of a name or number. A plain template would call
 * the value's own `toString`, which needn't be a function.
 */
export function asText(value: unknown): string {
  return typeof value === "object" ? JSON.stringify(value) : String(value);
}

/** Returns the name of the first member of `value` that isn't among the `known` ones. */
export function unknownField(value: object, known: readonly string[]): string | undefined {
  return Object.keys(value).find(key => !known.includes(key));
}

/**
 * Returns the lesson without parameters and expected results, for a run of the learner's own
 * design. References to a parameter become the parameter's default.
 */
export function withoutParameters(pack: LessonPack): LessonPack {
  const { scene, experiment } = pack;
  const defaults = parameterDefaults(pack);
  return {
    ...pack,
    scene: resolveDesignParams(scene, defaults, "scene"),
    experiment: {
      ...experiment,
      parameters: [],
      expected: [],
      stop: resolveDesignParams(experiment.stop, defaults, "stop"),
    },
  };
}
