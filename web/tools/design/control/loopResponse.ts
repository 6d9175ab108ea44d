import {
  type ControlDesign,
  controlLimits,
} from "../../../../core/src/engines/control-systems/document.ts";
import {
  ControlLoop,
  type ControlReport,
} from "../../../../core/src/engines/control-systems/loop.ts";
import type { LessonPack } from "../../../../core/src/lesson/pack.ts";
import { EngineError } from "../../../../core/src/protocol/engine.ts";
import type { Steps } from "../../../../core/src/protocol/steps.ts";
import { workFor } from "../../../page/slices.ts";
import type { ChartPoint } from "../../charts/axes.ts";

/** The signals of a loop over the whole time of its experiment. */
export interface LoopResponse {
  output: readonly ChartPoint[];
  setValue: readonly ChartPoint[];
  /** The actuator's signal in %. */
  signal: readonly ChartPoint[];
  end: ControlReport;
}

const stretches = 250;
const firstSlice = 5; // ms, short enough not to delay the next picture
const slice = 6; // ms of each frame
const ticksWithoutPause = 200;

/** Keeps the lowest and the highest value of each stretch of time, so that no swing is lost. */
class Outline {
  readonly points: ChartPoint[] = [];
  private low: ChartPoint | undefined;
  private high: ChartPoint | undefined;

  add(time: number, value: number): void {
    if (!this.low || value < this.low[1]) this.low = [time, value];
    if (!this.high || value > this.high[1]) this.high = [time, value];
  }

  endStretch(): void {
    const { low, high } = this;
    if (!low || !high) return;
    if (low === high || low[0] === high[0]) this.points.push(low);
    else this.points.push(...(low[0] < high[0] ? [low, high] : [high, low]));
    this.low = undefined;
    this.high = undefined;
  }
}

/** Runs the loop directly, without engine messages, which takes only milliseconds. */
function* responseSteps(design: ControlDesign, dt: number, seconds: number): Steps<LoopResponse> {
  const loop = new ControlLoop(design, dt);
  const ticks = Math.max(1, Math.round(seconds / dt));
  const perStretch = Math.ceil(ticks / stretches);
  const output = new Outline();
  const signal = new Outline();
  const note = () => {
    const { time, y, u } = loop.report();
    output.add(time, y);
    signal.add(time, u);
  };
  note();
  for (let tick = 0, runsOn = true; runsOn; ) {
    runsOn = tick < ticks && advance(loop);
    if (runsOn) tick++;
    note();
    if (!runsOn || tick % perStretch === 0) {
      output.endStretch();
      signal.endStretch();
    }
    if (tick % ticksWithoutPause === 0) yield;
  }
  const end = loop.report();
  const steps = design.setpoint.filter(({ t }) => t <= end.time);
  const setValue = steps.flatMap(({ t, value }, i): ChartPoint[] => [
    [t, value],
    [steps[i + 1]?.t ?? end.time, value],
  ]);
  return { output: output.points, setValue, signal: signal.points, end };
}

/** Computes one tick. Returns false if the output has left the engine's range; its line ends there. */
function advance(loop: ControlLoop): boolean {
  try {
    loop.step();
    return true;
  } catch (refusal) {
    if (!(refusal instanceof EngineError)) throw refusal;
    return false;
  }
}

/**
 * Computes the response of each design once. A long one is computed in pieces between two pictures;
 * meanwhile the previous response is shown, so that a slider can be moved without delay.
 */
export class LoopResponses {
  private known = new WeakMap<object, LoopResponse>();
  /** The length of the runs whose responses are known. */
  private seconds = 0;
  private latest: LoopResponse | undefined;
  private run: { design: ControlDesign; steps: Steps<LoopResponse> } | undefined;

  /** `ready` is called when a response that took longer is complete. */
  constructor(
    private readonly pack: LessonPack,
    private readonly ready: () => void,
  ) {}

  /** Returns the design's response, or the previous one while it is being computed. */
  of(design: ControlDesign): LoopResponse | undefined {
    const seconds = this.runTime;
    if (seconds !== this.seconds) {
      // an author can change the length of the run
      this.known = new WeakMap();
      this.run = undefined;
      this.seconds = seconds;
    }
    const known = this.known.get(design);
    if (known) this.latest = known;
    else if (!this.run) this.begin(design);
    return this.latest;
  }

  /** Returns the design's response if it has been computed. */
  ifKnown(design: ControlDesign): LoopResponse | undefined {
    return this.known.get(design);
  }

  private get runTime(): number {
    const limit = this.pack.experiment.stop.find(condition => condition.type === "time")?.seconds;
    return typeof limit === "number" ? limit : controlLimits.duration;
  }

  private begin(design: ControlDesign): void {
    const { fixedTimestep } = this.pack.experiment.determinism;
    this.run = { design, steps: responseSteps(design, fixedTimestep, this.seconds) };
    if (!this.goOn(firstSlice)) this.goOnLater();
  }

  private goOn(ms: number): boolean {
    const { run } = this;
    const end = run && workFor(run.steps, ms);
    if (!end) return false;
    this.known.set(run.design, end.value);
    this.latest = end.value;
    this.run = undefined;
    return true;
  }

  /** Continues after the next picture. */
  private goOnLater(): void {
    requestAnimationFrame(() => setTimeout(() => this.later()));
  }

  private later(): void {
    if (!this.run) return;
    if (!this.goOn(slice)) {
      this.goOnLater();
      return;
    }
    // the design may have changed in the meantime; `ready` asks for its response
    this.ready();
  }
}
