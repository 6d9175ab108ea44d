import { Engine, EngineError, requireIntegrator, requirePrecision } from "../protocol/engine.ts";
import type { EngineState, InitPayload } from "../protocol/messages.ts";
import { platform } from "../protocol/platform.ts";

/** The frame of the engines that read a pack's design: the checks that open every `init`. */
export abstract class DesignEngine<Design extends object> extends Engine {
  protected abstract readonly integrator: string;
  /** The refusal of any other integrator. */
  protected abstract readonly integratorRefusal: string;

  private design: Design | undefined;
  private hash: string | undefined;

  /** Validates the design and builds the model; `dt` is set already. */
  protected abstract build(design: Design, payload: InitPayload): { bodyCount: number };
  /** Refuses a time step the engine cannot take; most take it as the experiment bounds it. */
  protected checkTimestep(_dt: number): void {}

  protected override load(payload: InitPayload): { bodyCount: number } {
    const { design, determinism } = payload;
    if (!design || !determinism) {
      throw new EngineError("invalid_argument", "init needs 'design' and 'determinism'");
    }
    requirePrecision(determinism.precision);
    requireIntegrator(determinism.integrator, this.integrator, this.integratorRefusal);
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

/** A design engine whose answer never changes after `init`: its ticks only count. */
export abstract class StaticDesignEngine<Design extends object> extends DesignEngine<Design> {
  protected override readonly integrator = "static";

  /** What the solved design answers to every step; the same object serves them all. */
  protected solved: Omit<EngineState, "tick" | "time"> = {};

  protected override advance(ticks: number): void {
    this.tick += ticks;
  }

  protected override state(): Omit<EngineState, "tick" | "time"> {
    return this.solved;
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

/** Refuses a design; `place` is the path of the faulty member inside it. */
export function refuseDesign(message: string, place: string, code = "invalid_design"): never {
  throw new EngineError(code, message, `design/${place}`);
}

/** Whether a text can name an element of a design. */
export function isDesignId(value: unknown): value is string {
  return typeof value === "string" && /^[a-z][a-z0-9_]{0,63}$/.test(value);
}

export function isPositive(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value) && value > 0;
}
