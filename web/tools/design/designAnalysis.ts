import type { DesignDocument } from "../../../core/src/designs/kinds.ts";
import type { LessonPack } from "../../../core/src/lesson/pack.ts";
import { plainMessage } from "../../../core/src/protocol/error.ts";
import type { EngineRegistry } from "../../../core/src/protocol/registry.ts";
import { finish, type Steps } from "../../../core/src/protocol/steps.ts";
import { type DesignRunResult, runDesignSteps } from "../../../core/src/run/designRuns.ts";
import { unseenSlice, workFor } from "../../page/slices.ts";

/**
 * A run of a whole design that nobody watches. It can be done in pieces, so that a long one leaves
 * the page time to draw and to answer.
 */
export class DesignAnalysis {
  /** Set when the run has ended. */
  result: DesignRunResult | undefined;
  private readonly steps: Steps<DesignRunResult>;

  constructor(
    pack: LessonPack,
    registry: EngineRegistry,
    readonly design: DesignDocument,
  ) {
    // one tick of a large design may take a good part of a frame
    this.steps = runDesignSteps(pack, registry, design, 1, plainMessage);
  }

  /** Computes one piece, at least one step. Returns whether the run has ended. */
  work(): boolean {
    this.result ??= workFor(this.steps, unseenSlice)?.value;
    return this.result !== undefined;
  }

  /** Computes the rest of the run at once and returns its result. */
  finish(): DesignRunResult {
    this.result ??= finish(this.steps);
    return this.result;
  }
}
