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
const ticksPerLook = 200; // ticks between two readings of the clock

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
class ResponseRun {
  readonly design: ControlDesign;
  response: LoopResponse | undefined;
  private readonly loop: ControlLoop;
  private readonly ticks: number;
  private tick = 0;
  private readonly output = new Outline();
  private readonly signal = new Outline();

  constructor(design: ControlDesign, dt: number, seconds: number) {
    this.design = design;
    this.loop = new ControlLoop(design, dt);
    this.ticks = Math.max(1, Math.round(seconds / dt));
    this.note();
  }

  private note(): void {
    const { time, y, u } = this.loop.report();
    this.output.add(time, y);
    this.signal.add(time, u);
  }

  /** Computes for some milliseconds. Returns whether the response is complete. */
  work(ms: number): boolean {
    const end = performance.now() + ms;
    const perStretch = Math.ceil(this.ticks / stretches);
    while (!this.response) {
      const runsOn = this.tick < this.ticks && this.advance();
      this.note();
      if (!runsOn || this.tick % perStretch === 0) {
        this.output.endStretch();
        this.signal.endStretch();
      }
      if (!runsOn) this.finish();
      else if (this.tick % ticksPerLook === 0 && performance.now() >= end) return false;
    }
    return true;
  }

  /**
   * Computes one step. Returns false if the output has left the engine's range; its line ends
   * there.
   */
  private advance(): boolean {
    try {
      this.loop.step();
      this.tick++;
      return true;
    } catch (refusal) {
      if (!(refusal instanceof EngineError)) throw refusal;
      return false;
    }
  }

  private finish(): void {
    const end = this.loop.report();
    const steps = this.design.setpoint.filter(({ t }) => t <= end.time);
    const setValue = steps.flatMap(({ t, value }, i): ChartPoint[] => [
      [t, value],
      [steps[i + 1]?.t ?? end.time, value],
    ]);
    this.response = { output: this.output.points, setValue, signal: this.signal.points, end };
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
  private run: ResponseRun | undefined;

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
    this.run = new ResponseRun(design, fixedTimestep, this.seconds);
    if (!this.goOn(firstSlice)) this.goOnLater();
  }

  private goOn(ms: number): boolean {
    const { run } = this;
    if (!run?.work(ms) || !run.response) return false;
    this.known.set(run.design, run.response);
    this.latest = run.response;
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
