import type { DesignValueMap } from "../../protocol/messages.ts";
import type { ControlActuator, ControlDesign } from "./document.ts";
import { MinMaxTree } from "./minMaxTree.ts";

/** Moments closer than this are the same. */
export const sameTime = 1e-12; // s

const blockDuration = 0.1; // s
const settlingBand = 0.02; // of the step

/** How the output responded to the last set-point step and to the last disturbance after it. */
export interface ResponseFigures {
  maxY: number;
  minY: number;
  /** The largest difference between set value and output, either way. */
  maxErr: number;
  maxU: number;
  minU: number;
  /** Seconds with the actuator at a limit. */
  sat: number;
  /** How often the controller has computed. */
  samples: number;
  /** The set value before and after the last step, and when it comes. */
  r0: number;
  r1: number;
  tStep: number;
  /**
   * The time of the first disturbance after the step, up to which the step's response is judged.
   */
  tWin: number;
  /** The time of the last disturbance after the step; -1 without one. */
  tDist: number;
  /** The farthest the output went beyond `r1`, and how long after the step. */
  peak: number;
  peakT: number;
  /** When 10 % and 90 % of the step were first reached; -1 until then. */
  cross10: number;
  cross90: number;
  /** When the output was last outside the settling band, and whether it still is. */
  lastOut: number;
  outAtEnd: boolean;
  /** The farthest from `r1` since the last disturbance, and when it was last outside the band. */
  distPeak: number;
  lastOutD: number;
}

/** The differences between set value and output within a tenth of a second. */
export interface ErrorBlock {
  lo: number;
  hi: number;
  sum: number;
  n: number;
}

/** Collects figures while a loop runs and judges its response from them. */
export class ResponseMonitor {
  readonly figures: ResponseFigures;
  readonly blocks: readonly ErrorBlock[];

  private readonly dt: number;
  private readonly actuator: ControlActuator;
  private readonly mutableBlocks: ErrorBlock[];
  private readonly ticksPerBlock: number;
  private readonly spreads = new MinMaxTree();

  constructor(
    design: ControlDesign,
    dt: number,
    figures: ResponseFigures,
    blocks: ErrorBlock[] = [],
  ) {
    this.dt = dt;
    this.actuator = design.actuator;
    this.figures = figures;
    this.blocks = this.mutableBlocks = blocks;
    this.ticksPerBlock = Math.max(1, Math.round(blockDuration / dt));
    for (const [i, { hi, lo }] of blocks.entries()) this.spreads.set(i, hi, lo);
  }

  /** Records the output, the set value and the actuator's signal at the end of a tick. */
  observe(tick: number, y: number, setValue: number, u: number): void {
    const { figures: st, actuator } = this;
    const t = tick * this.dt;
    const error = setValue - y;
    st.maxY = Math.max(st.maxY, y);
    st.minY = Math.min(st.minY, y);
    st.maxErr = Math.max(st.maxErr, Math.abs(error));
    st.maxU = Math.max(st.maxU, u);
    st.minU = Math.min(st.minU, u);
    if (u >= actuator.max || u <= actuator.min) st.sat += this.dt;

    const step = st.r1 - st.r0;
    const outside = Math.abs(y - st.r1) > settlingBand * this.stepSize();
    if (t >= st.tStep - sameTime && t <= st.tWin + sameTime) {
      const overshoot = step < 0 ? st.r1 - y : y - st.r1;
      if (overshoot > st.peak) {
        st.peak = overshoot;
        st.peakT = t - st.tStep;
      }
      if (step !== 0) {
        const done = (y - st.r0) / step;
        if (st.cross10 < 0 && done >= 0.1) st.cross10 = t;
        if (st.cross90 < 0 && done >= 0.9) st.cross90 = t;
      }
      if (outside) st.lastOut = t;
      st.outAtEnd = outside;
    }
    if (st.tDist >= 0 && t > st.tDist + sameTime) {
      st.distPeak = Math.max(st.distPeak, Math.abs(y - st.r1));
      if (outside) st.lastOutD = t;
    }

    const index = Math.floor((tick - 1) / this.ticksPerBlock);
    let block = this.mutableBlocks[index];
    if (!block) {
      block = { lo: error, hi: error, sum: 0, n: 0 };
      this.mutableBlocks.push(block);
    }
    block.lo = Math.min(block.lo, error);
    block.hi = Math.max(block.hi, error);
    block.sum += error;
    block.n++;
    this.spreads.set(index, block.hi, block.lo);
  }

  /**
   * Judges the response after `tick` ticks. `error` is the current error, used until any are
   * recorded.
   */
  judge(tick: number, error: number) {
    const { figures: st } = this;
    const step = Math.abs(st.r1 - st.r0);
    return {
      overshoot: step === 0 ? 0 : (st.peak / step) * 100,
      rise_time: st.cross10 >= 0 && st.cross90 >= 0 ? st.cross90 - st.cross10 : -1,
      settling_time: st.outAtEnd ? -1 : Math.max(0, st.lastOut - st.tStep),
      peak_time: st.peakT,
      saturated_time: st.sat,
      recovery_time: this.recoveryTime(tick * this.dt),
      disturbance_peak: st.distPeak,
      stable: this.isStable() ? 1 : 0,
      steady_error: this.steadyError(error),
    } satisfies DesignValueMap;
  }

  /** The scale of the settling band and of the stability test. */
  private stepSize(): number {
    const { r0, r1 } = this.figures;
    return r1 === r0 ? Math.max(1, Math.abs(r1)) : Math.abs(r1 - r0);
  }

  private recoveryTime(t: number): number {
    const { tDist, lastOutD } = this.figures;
    if (tDist < 0) return 0;
    if (t <= tDist + sameTime) return -1;
    if (lastOutD < 0) return 0;
    return lastOutD >= t - 1e-9 ? -1 : lastOutD - tDist;
  }

  /** The mean error over the last tenth of the run. */
  private steadyError(error: number): number {
    const { blocks } = this;
    if (blocks.length === 0) return error;
    let [sum, n] = [0, 0];
    for (
      let i = Math.min(blocks.length - 1, Math.floor(0.9 * blocks.length));
      i < blocks.length;
      i++
    ) {
      sum += blocks[i]!.sum;
      n += blocks[i]!.n;
    }
    return sum / n;
  }

  /**
   * A loop that oscillates is stable when it does so less and less: its error varies less in the
   * last third of the time since the last event than in the third before.
   */
  private isStable(): boolean {
    const { tStep, tDist } = this.figures;
    const count = this.blocks.length;
    if (count === 0) return true;
    const event = Math.max(tStep, tDist) / (this.ticksPerBlock * this.dt);
    const first = Math.min(count - 1, Math.max(0, Math.floor(event)));
    const spreadOf = (from: number, to: number) => {
      const start = first + Math.floor((count - first) * from);
      const end = first + Math.floor((count - first) * to);
      return this.spreads.spread(start, Math.min(Math.max(start + 1, end), count));
    };
    const last = spreadOf(2 / 3, 1);
    return last <= 0.002 * this.stepSize() || last < 0.9 * spreadOf(1 / 3, 2 / 3);
  }
}

/** The figures at the start, when the output is `y`. */
export function initialFigures(design: ControlDesign, y: number, u: number): ResponseFigures {
  const { setpoint, disturbances = [] } = design;
  const last = setpoint.at(-1)!;
  const later = disturbances.map(({ t }) => t).filter(t => t > last.t + sameTime);
  return {
    maxY: y,
    minY: y,
    maxErr: Math.abs(setpoint[0]!.value - y),
    maxU: u,
    minU: u,
    sat: 0,
    samples: 0,
    r0: setpoint.at(-2)?.value ?? y,
    r1: last.value,
    tStep: last.t,
    tWin: Math.min(...later),
    tDist: Math.max(-1, ...later),
    peak: 0,
    peakT: 0,
    cross10: -1,
    cross90: -1,
    lastOut: -1,
    // before the step, the output doesn't count as settled
    outAtEnd: true,
    distPeak: 0,
    lastOutD: -1,
  };
}
