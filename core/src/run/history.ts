import type { LogicDocument } from "../documents/logic.ts";
import type { ResolvedScene } from "../engines/rigid-body/scene.ts";
import type { LessonPack } from "../lesson/pack.ts";
import { subtractVectors, type Vector3, vectorLength } from "../protocol/math.ts";
import type { BodyState, EngineState, JointState } from "../protocol/messages.ts";
import { type LogicSignals, logicSignalValue } from "./logicSignals.ts";

export interface SignalHistory {
  highTicks: number;
  risingEdges: number;
  /** The first tick at which the signal was 1; −1 when it never was. */
  firstHighTick: number;
  previous: number;
}

interface BodyHistory {
  position: Vector3;
  traveled: number;
  speed: number;
  speedBefore: number;
}

/** The engine's first report. Each engine has only some of the members. */
export interface StartReport {
  bodies?: readonly BodyState[];
  joints?: Readonly<Record<string, JointState>>;
  logic?: LogicSignals;
}

/**
 * Keeps what a run's stop conditions and measurements need of the past ticks. Engines may compute
 * their bodies and joints only when they are read, so this reads them only when they are needed.
 */
export class RunHistory {
  private readonly bodies = new Map<string, BodyHistory>();
  private readonly joints = new Map<string, { lowest: number; highest: number }>();
  private readonly signals = new Map<string, SignalHistory>();
  private readonly logic: LogicDocument | null;
  private readonly followsBodies: boolean;
  private readonly followsJoints: boolean;

  constructor(
    { experiment, logic }: Pick<LessonPack, "experiment" | "logic">,
    scene: ResolvedScene | undefined,
    start: StartReport,
  ) {
    const { stop, measurements } = experiment;
    const measures = (quantity: string) => measurements.some(m => m.quantity === quantity);
    this.followsBodies =
      stop.some(condition => "body" in condition) || measures("distance_traveled");
    this.followsJoints = measures("joint_travel");
    this.logic = logic;
    for (const { quantity, signal } of measurements) {
      if (!quantity.startsWith("logic_") || signal === undefined) continue;
      const value = logicSignalValue(logic, start.logic, signal);
      const firstHighTick = value === 1 ? 0 : -1;
      this.signals.set(signal, { highTicks: 0, risingEdges: 0, firstHighTick, previous: value });
    }
    if (this.followsJoints) this.widenJoints(start.joints);
    if (!this.followsBodies) return;
    for (const { id, transform, linearVelocity } of scene?.bodies ?? []) {
      this.place(id, transform.position, linearVelocity);
    }
    // the engine's own start positions take precedence over the scene's
    for (const { id, position, linearVelocity } of start.bodies ?? []) {
      this.place(id, position, linearVelocity);
    }
  }

  /** Records the state after one more tick. */
  observe(state: EngineState): void {
    for (const [signal, seen] of this.signals) {
      const value = logicSignalValue(this.logic, state.logic as LogicSignals, signal);
      if (value === 1) {
        seen.highTicks++;
        if (seen.previous === 0) seen.risingEdges++;
        if (seen.firstHighTick < 0) seen.firstHighTick = state.tick;
      }
      seen.previous = value;
    }
    if (this.followsJoints) this.widenJoints(state.joints);
    if (!this.followsBodies) return;
    for (const { id, position, linearVelocity } of state.bodies ?? []) {
      const body = this.bodies.get(id) ?? this.place(id, position);
      body.traveled += vectorLength(subtractVectors(position, body.position));
      body.position = position;
      body.speedBefore = body.speed;
      body.speed = vectorLength(linearVelocity);
    }
  }

  private place(id: string, position: Vector3, velocity: Vector3 = [0, 0, 0]): BodyHistory {
    const speed = vectorLength(velocity);
    const body = { position, traveled: 0, speed, speedBefore: speed };
    this.bodies.set(id, body);
    return body;
  }

  private widenJoints(joints: StartReport["joints"] = {}): void {
    for (const id of Object.keys(joints)) {
      const { position } = joints[id]!;
      const range = this.joints.get(id);
      if (range) {
        range.lowest = Math.min(range.lowest, position);
        range.highest = Math.max(range.highest, position);
      } else {
        this.joints.set(id, { lowest: position, highest: position });
      }
    }
  }

  /** The length of the body's path; 0 for an unknown one. */
  traveled(body: string): number {
    return this.bodies.get(body)?.traveled ?? 0;
  }

  /** Whether the body's speed fell below the threshold in the last tick. */
  slowedBelow(body: string, threshold: number): boolean {
    const seen = this.bodies.get(body);
    return seen !== undefined && seen.speedBefore >= threshold && seen.speed < threshold;
  }

  /** How far apart the joint's outermost positions were; NaN for an unknown one. */
  jointTravel(joint: string): number {
    const range = this.joints.get(joint);
    return range ? range.highest - range.lowest : Number.NaN;
  }

  /** The history of a measured signal. */
  signal(signal: string): Readonly<SignalHistory> | undefined {
    return this.signals.get(signal);
  }
}
