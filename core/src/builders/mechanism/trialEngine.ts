import type { ResolvedMechanism } from "../../engines/kinematics/mechanism.ts";
import { requiredEngine } from "../../lesson/pack.ts";
import type { EngineClient } from "../../protocol/client.ts";
import { VornError } from "../../protocol/error.ts";
import type { BodyState, EngineRequirement, JointState } from "../../protocol/messages.ts";
import { finish, type Steps } from "../../protocol/steps.ts";
import { resolveMechanism } from "../../run/resolve.ts";
import { initPayload } from "../../run/session.ts";
import { type BuilderRunContext, type EngineRefusal, engineRefusal } from "../common.ts";
import type { MechanismCompileResult } from "./compile.ts";
import type { PoseMap } from "./guesses.ts";
import { planePose } from "./plane.ts";
import { groundId } from "./validate.ts";

/** The engine's report on the assembled mechanism at one angle of the motor. */
export interface MotionSample {
  /** The motor's angle in degrees. */
  angle: number;
  bodies: BodyState[];
  /** Radians for pivots, metres for slides, and their rates. */
  joints: Record<string, JointState>;
}

export type Attempt = { ok: true; sample: MotionSample } | ({ ok: false } & EngineRefusal);

/** The state of the mechanism in an engine's reply. */
type Report = Pick<MotionSample, "bodies" | "joints">;

const stepDeg = 2;
const bisections = 6;

/** Tries a compiled mechanism in the lesson's engine, in a fresh one each time. */
export class TrialEngine {
  private readonly requirement: EngineRequirement;
  private readonly mechanism: ResolvedMechanism;

  constructor(
    private readonly context: BuilderRunContext,
    private readonly compiled: MechanismCompileResult,
  ) {
    this.requirement = requiredEngine(context.pack);
    if (!compiled.mechanism) {
      throw new VornError("DESIGN_INVALID", "the mechanism does not compile");
    }
    this.mechanism = resolveMechanism(compiled.mechanism, {});
  }

  /** Puts the mechanism together at rest, searching from the guessed places. */
  assemble(angle: number, guesses: PoseMap): Attempt {
    let sample: MotionSample | undefined;
    const { fixedTimestep } = this.context.pack.experiment.determinism;
    const steps = this.run(guesses, angle, 0, fixedTimestep, function* ({ bodies, joints }) {
      sample = { angle, bodies, joints };
      yield;
    });
    const refusal = finish(steps);
    return sample ? { ok: true, sample } : { ok: false, code: "", message: "", ...refusal };
  }

  /**
   * Loads the mechanism with its motor turning, then calls `use` with the start state and a
   * function that advances one tick. Returns the engine's refusal, if there was one.
   */
  *run(
    guesses: PoseMap,
    startDeg: number,
    speedDegPerSecond: number,
    fixedTimestep: number,
    use: (start: Report, tick: () => Report) => Steps<void>,
  ): Steps<EngineRefusal | null> {
    const { pack, registry } = this.context;
    const { links, drivers = [] } = this.mechanism;
    const mechanism: ResolvedMechanism = {
      ...this.mechanism,
      links: links.map(link => {
        const pose = guesses.get(link.id);
        if (!pose) return link;
        return { ...link, guess: { position: [pose.x, pose.y, 0], angleDeg: pose.angleDeg } };
      }),
      drivers: drivers.map(driver => ({ ...driver, startDeg, speedDegPerSecond })),
    };
    const payload = initPayload(pack, { mechanism }, {});
    payload.determinism.fixedTimestep = fixedTimestep;
    let client: EngineClient | undefined;
    try {
      const engine = registry.create(this.requirement, { validateTraffic: false }).client;
      client = engine;
      const start = engine.call<Report>("init", payload, "ready");
      yield* use(start, () => engine.call("step", { ticks: 1 }, "state"));
      return null;
    } catch (thrown) {
      return engineRefusal(thrown);
    } finally {
      dispose(client);
    }
  }

  /**
   * Turns the motor in small steps, each assembled from the one before, as far as the links go. The
   * samples don't include `from`.
   */
  *turn(from: MotionSample, to: number): Steps<{ samples: MotionSample[]; reached: boolean }> {
    const travel = to - from.angle;
    const steps = Math.ceil(Math.abs(travel) / stepDeg - 1e-9);
    const samples: MotionSample[] = [];
    let last = from;
    for (let i = 1; i <= steps; i++) {
      const angle = i === steps ? to : from.angle + Math.sign(travel) * stepDeg * i;
      const next = this.follow(last, angle);
      if (!next) {
        const farthest = this.lastBefore(last, angle);
        if (farthest !== last) samples.push(farthest);
        return { samples, reached: false };
      }
      samples.push(next);
      last = next;
      yield;
    }
    return { samples, reached: true };
  }

  /** The last angle on the way to a failing one at which the links still meet. */
  private lastBefore(good: MotionSample, failing: number): MotionSample {
    let [last, beyond] = [good, failing];
    for (let i = 0; i < bisections; i++) {
      const middle = (last.angle + beyond) / 2;
      const next = this.follow(last, middle);
      if (next) last = next;
      else beyond = middle;
    }
    return last;
  }

  private follow(from: MotionSample, angle: number): MotionSample | undefined {
    const attempt = this.assemble(angle, this.posesOf(from));
    if (!attempt.ok) return undefined;
    const { sample } = attempt;
    // a fresh engine doesn't know the whole turns that a pivot has made before
    for (const { id, type } of this.mechanism.joints) {
      const [before, now] = [from.joints[id], sample.joints[id]];
      if (type !== "revolute" || !before || !now) continue;
      const turns = Math.round((before.position - now.position) / (2 * Math.PI));
      if (turns !== 0) now.position += turns * 2 * Math.PI;
    }
    return sample;
  }

  /** Where the moving parts are in the working plane. */
  posesOf({ bodies }: Pick<MotionSample, "bodies">): PoseMap {
    const moving = bodies.filter(({ id }) => id !== groundId);
    return new Map(moving.map(body => [body.id, planePose(this.compiled.frame, body)]));
  }
}

function dispose(client: EngineClient | undefined): void {
  try {
    client?.call("dispose", {}, "ok");
  } catch {
    // an engine that fails to shut down doesn't change the attempt's result
  }
}
