import {
  addMembers,
  Engine,
  EngineError,
  isIdentifier,
  requireMethod,
} from "../protocol/engine.ts";
import type {
  DesignReport,
  DesignValueMap,
  InitPayload,
  StepPayload,
} from "../protocol/messages.ts";
import { platform } from "../protocol/platform.ts";
import {
  type BareReason,
  fullReason,
  type GeneralReason,
  type Reason,
} from "../protocol/refusal.ts";

/** Base class of the engines that read a pack's design. Runs the checks that open every `init`. */
abstract class DesignEngine<Design extends object> extends Engine {
  protected abstract readonly integrator: string;
  /** The refusal of any other integrator. */
  protected abstract readonly integratorRefusal: string;

  private design: Design | undefined;
  private hash: string | undefined;

  /** Validates the design and builds the model; `dt` is set already. */
  protected abstract build(design: Design, payload: InitPayload): { bodyCount: number };
  /**
   * Refuses a time step the engine cannot take; most accept whatever the experiment's schema
   * allows.
   */
  protected checkTimestep(_dt: number): void {}

  protected override load(payload: InitPayload): { bodyCount: number } {
    const { design, determinism } = payload;
    if (!design || !determinism) {
      throw new EngineError("invalid_argument", "init needs 'design' and 'determinism'");
    }
    requireMethod(determinism, this.integrator, this.integratorRefusal);
    this.checkTimestep(determinism.fixedTimestep);
    this.dt = determinism.fixedTimestep;
    const ready = this.build(design as Design, payload);
    this.design = design as Design;
    return ready;
  }

  /** Identifies the loaded design in snapshots; only they need it, so it is computed on demand. */
  protected designHash(): string {
    this.hash ??= platform().sha256Hex(JSON.stringify(this.design));
    return this.hash;
  }

  protected override clear(): void {
    this.design = undefined;
    this.hash = undefined;
  }
}

/** A design engine that solves the design once, at `init`. Its ticks only count. */
export abstract class StaticDesignEngine<Design extends object> extends DesignEngine<Design> {
  protected override readonly integrator = "static";

  private solved: object = {};

  /** Solves a design. Every later reply shares the returned objects. */
  protected abstract solve(design: Design): { values: DesignValueMap; design: DesignReport };

  protected override build(design: Design): { bodyCount: number } {
    this.solved = this.solve(design);
    return this.addState({ bodyCount: 0 });
  }

  protected override advance(ticks: number): void {
    this.tick += ticks;
  }

  protected override addState<Reply extends object>(reply: Reply): Reply {
    return addMembers(reply, this.solved);
  }

  protected override save(): object {
    return { tick: this.tick, design: this.designHash() };
  }

  protected override restoreSaved(saved: Record<string, unknown>, tick: number): boolean {
    if (saved.design !== this.designHash() || saved.tick !== tick) return false;
    this.tick = tick;
    return true;
  }

  protected override clear(): void {
    super.clear();
    this.solved = {};
  }
}

/** A design engine that simulates a run tick by tick. */
export abstract class RunningDesignEngine<Design extends object> extends DesignEngine<Design> {
  /** Throws when a run of this many ticks is longer than the engine allows. */
  protected abstract checkRunLength(ticks: number): void;
  /**
   * Advances one tick. `live` holds the inputs set by the learner. A tick that throws still counts.
   */
  protected abstract advanceTick(live: StepPayload["inputs"]): void;
  /** The run's part of a snapshot, one member. */
  protected abstract saveRun(): object;
  /**
   * Restores what `saveRun` returned. Returns false, and changes nothing, when it isn't from that
   * tick.
   */
  protected abstract restoreRun(saved: Record<string, unknown>, tick: number): boolean;

  protected override advance(ticks: number, { inputs }: StepPayload): void {
    this.checkRunLength(this.tick + ticks);
    for (let i = 0; i < ticks; i++) {
      this.tick++;
      this.advanceTick(i === 0 ? inputs : undefined);
    }
  }

  protected override save(): object {
    return { doc: this.designHash(), ...this.saveRun() };
  }

  protected override restoreSaved(saved: Record<string, unknown>, tick: number): boolean {
    if (saved.doc !== this.designHash() || !this.restoreRun(saved, tick)) return false;
    this.tick = tick;
    return true;
  }
}

/** Refuses a time step above `longest` seconds. */
export function requireTimestepUpTo(longest: number, dt: number): void {
  if (dt > 0 && dt <= longest) return;
  throw new EngineError(
    "invalid_argument",
    `the time step is above 0 and at most ${longest} s`,
    "determinism/fixedTimestep",
  );
}

/** Refuses a run longer than `seconds`. The message is `sentence` followed by the limit. */
export function requireRunWithin(seconds: number, ticks: number, dt: number, sentence: string) {
  if (ticks <= Math.floor(seconds / dt + 1e-9)) return;
  const why: GeneralReason = { reason: "runTooLong", seconds };
  throw new EngineError("limit_exceeded", `${sentence} at most ${seconds} s`, "", why);
}

/**
 * Refuses a design; `place` is the path of the faulty member inside it. Without a reason of its own
 * the refusal only tells pages that the value is impossible there.
 */
export function refuseDesign(
  message: string,
  place: string,
  why: Reason | string = "value",
  code = "invalid_design",
): never {
  throw new EngineError(code, message, `design/${place}`, fullReason(why));
}

/** `refuseDesign` for a kind that has reasons of its own. */
export type Refuse<Why extends Reason> = (
  message: string,
  place: string,
  why?: Why | BareReason<Why> | GeneralReason | BareReason<GeneralReason>,
  code?: string,
) => never;

/** Whether a value can be the id of an element of a design. */
export function isDesignId(value: unknown): value is string {
  return isIdentifier(value) && value.length <= 64;
}

export function isPositive(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value) && value > 0;
}
