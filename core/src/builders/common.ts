import type { LessonPack } from "../lesson/pack.ts";
import { engineErrorCode } from "../protocol/client.ts";
import { VornError } from "../protocol/error.ts";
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

/** What a builder needs to run a design in an engine: the lesson and the page's engines. */
export interface BuilderRunContext {
  pack: LessonPack;
  registry: EngineRegistry;
}

/** Why an engine did not take a design, or stopped; the code is the engine's own. */
export interface EngineRefusal {
  code: string;
  message: string;
}

/** What an engine's client threw as the engine said it; anything else is thrown on. */
export function engineRefusal(thrown: unknown): EngineRefusal {
  // a pack without an engine for its experiment is no fault of the design
  if (!(thrown instanceof VornError) || thrown.code === "ENGINE_UNDECLARED") throw thrown;
  return { code: engineErrorCode(thrown.code), message: thrown.message };
}

/** The findings of a design that failed its first check. */
export function invalidDesign(detail: string, parts: string[] = []): BuilderIssue[] {
  return [{ severity: "error", code: "invalid_design", parts, detail }];
}

/** Parts, wires and joints of a learner's design are named in this way, in one id space. */
export function isDesignId(id: unknown): id is string {
  return typeof id === "string" && id.length <= 24 && /^[a-z][a-z0-9]*$/.test(id);
}

/** The first member of `value` that isn't among the `known` ones. */
export function unknownField(value: object, known: readonly string[]): string | undefined {
  return Object.keys(value).find(key => !known.includes(key));
}

/**
 * The lesson for a run of the learner's own design, which has no parameters and no expected results.
 * What refers to a parameter (the scene, the end of the run) has the parameter's default instead.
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
