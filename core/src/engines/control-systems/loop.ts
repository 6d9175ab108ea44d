import { EngineError } from "../../protocol/engine.ts";
import type { BodyState, DesignValueMap } from "../../protocol/messages.ts";
import { roundReading } from "../readings.ts";
import type { ControlDesign } from "./document.ts";
import { type PlantMotion, plantBodies, plantMotion } from "./plant.ts";
import type { ControlStop } from "./refusals.ts";
import {
  type ErrorBlock,
  initialFigures,
  type ResponseFigures,
  ResponseMonitor,
  sameTime,
} from "./response.ts";

/** The part of a loop's state that editors draw. */
export interface ControlReport {
  kind: "control";
  /** Seconds. */
  time: number;
  /** The output and the set value, in the plant's unit. */
  y: number;
  r: number;
  /** The actuator's signal in %. */
  u: number;
  /** The measurement at the controller's last sample, and its distance to the set value. */
  measured: number;
  error: number;
}

/** The state of a running loop, without the figures about its response. */
interface LoopState {
  tick: number;
  /** The output and its rate. */
  y: number;
  v: number;
  /** The actuator's signal in %, which holds between samples. */
  u: number;
  /** The integral term in %. */
  integ: number;
  /** The filtered slope of the measurement. */
  dmeas: number;
  /** The measurement at the previous sample; null before the first. */
  ymPrev: number | null;
  /** The set value at the start of the last tick. */
  r: number;
  /** The measurement and the set value at the last sample. */
  ym: number;
  rSample: number;
}

export interface SavedLoop extends LoopState {
  st: ResponseFigures;
  blocks: readonly ErrorBlock[];
}

const largestOutput = 1e9;

/** A sampled feedback loop that runs in fixed time steps. */
export class ControlLoop {
  private readonly design: ControlDesign;
  private readonly dt: number;
  private readonly ticksPerSample: number;
  private readonly move: PlantMotion;
  private state: LoopState;
  private response: ResponseMonitor;

  constructor(design: ControlDesign, dt: number) {
    const { plant, sensor, controller, setpoint } = design;
    this.design = design;
    this.dt = dt;
    this.ticksPerSample = Math.max(1, Math.round(sensor.sample / dt));
    this.move = plantMotion(plant, dt);
    const y = plant.start ?? plant.rest ?? 0;
    const u = this.limited(controller.bias ?? 0);
    const r = setpoint[0]!.value;
    this.state = {
      tick: 0,
      y,
      v: 0,
      u,
      integ: 0,
      dmeas: 0,
      ymPrev: null,
      r,
      ym: y,
      rSample: r,
    };
    this.response = new ResponseMonitor(design, dt, initialFigures(design, y, u));
  }

  /** Advances one tick. Throws when the output runs away; that tick still counts. */
  step(): void {
    const { state } = this;
    const start = state.tick * this.dt;
    state.r = this.setValueAt(start);
    if (state.tick % this.ticksPerSample === 0) this.control(this.disturbanceAt(start, "output"));
    this.move(state, state.u + this.disturbanceAt(start, "input"));
    state.tick++;
    if (!(Math.abs(state.y) <= largestOutput)) {
      throw new EngineError(
        "value_out_of_range",
        `the plant's output passed ${largestOutput}: the loop is unstable with these settings - lower the gains`,
        "design/controller",
        { reason: "unstable" } satisfies ControlStop,
      );
    }
    const setValue = this.setValueAt(state.tick * this.dt);
    this.response.observe(state.tick, state.y, setValue, state.u);
  }

  values(): DesignValueMap {
    const { tick, y, r, u } = this.state;
    const { figures } = this.response;
    const judged = this.response.judge(tick, r - y);
    return {
      time: roundReading(tick * this.dt),
      y: roundReading(y),
      r: roundReading(r),
      error: roundReading(r - y),
      u: roundReading(u),
      max_y: roundReading(figures.maxY),
      min_y: roundReading(figures.minY),
      max_error: roundReading(figures.maxErr),
      steady_error: roundReading(judged.steady_error),
      max_u: roundReading(figures.maxU),
      min_u: roundReading(figures.minU),
      overshoot: roundReading(judged.overshoot),
      rise_time: roundReading(judged.rise_time),
      settling_time: roundReading(judged.settling_time),
      peak_time: roundReading(judged.peak_time),
      saturated_time: roundReading(judged.saturated_time),
      recovery_time: roundReading(judged.recovery_time),
      disturbance_peak: roundReading(judged.disturbance_peak),
      stable: judged.stable,
      samples: figures.samples,
    };
  }

  report(): ControlReport {
    const { tick, y, r, u, ym, rSample } = this.state;
    return {
      kind: "control",
      time: roundReading(tick * this.dt),
      y: roundReading(y),
      r: roundReading(r),
      u: roundReading(u),
      measured: roundReading(ym),
      error: roundReading(rSample - ym),
    };
  }

  bodies(): BodyState[] {
    return plantBodies(this.design.plant.quantity, this.state.y);
  }

  save(): SavedLoop {
    return { ...this.state, st: this.response.figures, blocks: this.response.blocks };
  }

  /**
   * Restores a saved state of the same design. Returns false, and changes nothing, when it can't be
   * read.
   */
  restore(saved: SavedLoop): boolean {
    const { tick, y, v, u, integ, dmeas, ymPrev, r, ym, rSample, st, blocks } = saved;
    const readable =
      Number.isInteger(tick) &&
      [y, v, u, integ, dmeas, r, ym, rSample, ymPrev ?? 0].every(Number.isFinite) &&
      typeof st === "object" &&
      st !== null &&
      Array.isArray(blocks);
    if (!readable) return false;
    // JSON turns an infinite `tWin` into null
    const figures = { ...st, tWin: st.tWin ?? Number.POSITIVE_INFINITY };
    const copies = blocks.map(({ lo, hi, sum, n }) => ({ lo, hi, sum, n }));
    this.response = new ResponseMonitor(this.design, this.dt, figures, copies);
    this.state = { tick, y, v, u, integ, dmeas, ymPrev, r, ym, rSample };
    return true;
  }

  /** Measures the output and sets the actuator's signal, at a sample. */
  private control(disturbance: number): void {
    const { state } = this;
    const { type, kp = 0, ki = 0, kd = 0, tf = 0, bias = 0, antiWindup } = this.design.controller;
    const period = this.ticksPerSample * this.dt;
    state.ym = state.y + disturbance;
    state.rSample = state.r;
    let output = bias;
    if (type !== "open") {
      const error = state.r - state.ym;
      output += kp * error;
      // a derivative of the measurement, not of the error, doesn't kick when the set value steps
      if (type === "pid" && state.ymPrev !== null) {
        const slope = (state.ym - state.ymPrev) / period;
        state.dmeas += (period / (tf + period)) * (slope - state.dmeas);
      }
      if (type === "pid") output -= kd * state.dmeas;
      if (type !== "p") {
        const growth = ki * error * period;
        const { min, max } = this.design.actuator;
        const before = output + state.integ;
        const saturated = (before >= max && growth > 0) || (before <= min && growth < 0);
        if (!(antiWindup && saturated)) state.integ += growth;
        output += state.integ;
      }
    }
    const { rate } = this.design.actuator;
    const wanted = this.limited(output);
    const reach = rate === undefined ? Number.POSITIVE_INFINITY : rate * period;
    state.u = Math.min(state.u + reach, Math.max(state.u - reach, wanted));
    state.ymPrev = state.ym;
    this.response.figures.samples++;
  }

  private limited(signal: number): number {
    const { min, max } = this.design.actuator;
    return Math.min(max, Math.max(min, signal));
  }

  private setValueAt(time: number): number {
    const { setpoint } = this.design;
    let { value } = setpoint[0]!;
    for (const step of setpoint) if (step.t <= time + sameTime) value = step.value;
    return value;
  }

  private disturbanceAt(time: number, place: "input" | "output"): number {
    let sum = 0;
    for (const { t, value, at } of this.design.disturbances ?? []) {
      if (at === place && t <= time + sameTime) sum += value;
    }
    return sum;
  }
}
