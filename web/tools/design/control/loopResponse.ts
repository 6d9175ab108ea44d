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

/** How a loop answers over the whole time of its experiment. */
export interface LoopResponse {
  output: readonly ChartPoint[];
  setValue: readonly ChartPoint[];
  /** The actuator's signal in %. */
  signal: readonly ChartPoint[];
  end: ControlReport;
}

const stretches = 250;
const firstSlice = 5; // ms, which a picture can wait
const slice = 6; // ms of each frame
const ticksPerLook = 200; // between two looks at the clock

/** The extremes of each stretch of time, in their order: no swing is lost between two samples. */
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

/** A run of the loop alone, without the messages between engine and page: it takes milliseconds. */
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

  /** Goes on for so many milliseconds; tells whether the response is there. */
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

  /** False when the output has run away, which is where its line ends. */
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
 * The responses of the designs that a learner goes through, each computed once. They follow a
 * setting while it is being moved: a long one is computed in pieces, and the latest that is ready
 * stands in for it.
 */
export class LoopResponses {
  private readonly known = new WeakMap<object, LoopResponse>();
  private latest: LoopResponse | undefined;
  private run: ResponseRun | undefined;

  /** `ready` is called when a response is there that was late. */
  constructor(
    private readonly pack: LessonPack,
    private readonly ready: () => void,
  ) {}

  /** The design's response, or the one before while it is computed. */
  of(design: ControlDesign): LoopResponse | undefined {
    const known = this.known.get(design);
    if (known) this.latest = known;
    else if (!this.run) this.begin(design);
    return this.latest;
  }

  /** The design's response if it has been computed. */
  ifKnown(design: ControlDesign): LoopResponse | undefined {
    return this.known.get(design);
  }

  private begin(design: ControlDesign): void {
    const { determinism, stop } = this.pack.experiment;
    const seconds = stop.find(condition => condition.type === "time")?.seconds;
    this.run = new ResponseRun(
      design,
      determinism.fixedTimestep,
      typeof seconds === "number" ? seconds : controlLimits.duration,
    );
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

  /** After the next picture: a setting that is being moved must not wait for the response. */
  private goOnLater(): void {
    requestAnimationFrame(() => setTimeout(() => this.later()));
  }

  private later(): void {
    if (!this.goOn(slice)) {
      this.goOnLater();
      return;
    }
    // another design may have been asked for in the meantime
    this.ready();
  }
}
