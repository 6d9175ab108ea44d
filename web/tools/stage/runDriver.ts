import { VornError } from "../../../core/src/protocol/error.ts";
import type { ParameterValues } from "../../../core/src/run/resolve.ts";
import type { RunSession } from "../../../core/src/run/session.ts";

export interface RunDriverOptions {
  maxTicksPerFrame?: number;
  maxFrameSeconds?: number;
}

/** What the driver needs of a run: a whole `RunSession`, or a test's stand-in for one. */
export type DrivenRun = Pick<RunSession, "state" | "timeStep" | "start" | "step" | "reset">;

/**
 * Plays a run in real time. The page tells it how long each frame took; it does the ticks that are
 * due, but never more than a frame can bear, so a slow device runs slower instead of falling behind.
 */
export class RunDriver<Run extends DrivenRun = RunSession> {
  readonly session: Run;
  readonly maxTicksPerFrame: number;
  readonly maxFrameSeconds: number;
  /** Simulated seconds per real second. */
  speed = 1;
  playing = false;
  /** Simulated seconds that are due but not yet done. */
  acc = 0;

  constructor(session: Run, options: RunDriverOptions = {}) {
    this.session = session;
    this.maxTicksPerFrame = options.maxTicksPerFrame ?? 100;
    this.maxFrameSeconds = options.maxFrameSeconds ?? 0.1;
  }

  /** Starts an idle run or goes on with a paused one. */
  play(): void {
    const { session } = this;
    if (session.state === "stopped") {
      throw new VornError("INVALID_STATE", "the run has finished; reset first");
    }
    if (session.state === "idle") session.start();
    this.playing = true;
  }

  pause(): void {
    this.playing = false;
  }

  reset(values: ParameterValues = {}): void {
    this.playing = false;
    this.acc = 0;
    this.session.reset(values);
  }

  /**
   * Does the ticks that are due after so many real seconds and returns their number. When a tick is
   * refused, the refusal passes through with `playing` still set: the caller pauses.
   */
  frame(seconds: number): number {
    const { session } = this;
    if (!this.playing || session.state !== "running") return 0;
    this.acc += Math.min(Math.max(seconds, 0), this.maxFrameSeconds) * this.speed;
    const dt = session.timeStep;
    // 0.9 / 0.01 is a hair below 90
    const due = Math.min(Math.floor(this.acc / dt + 1e-9), this.maxTicksPerFrame);
    this.acc -= due * dt;
    if (this.acc > dt * this.maxTicksPerFrame) this.acc = 0;

    let done = 0;
    while (done < due && session.state === "running") {
      session.step();
      done++;
    }
    if (session.state !== "running") this.playing = false;
    return done;
  }
}
