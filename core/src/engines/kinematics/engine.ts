import {
  describeEngine,
  Engine,
  EngineError,
  lazyMember,
  requireIterations,
  requireMethod,
  requireTimestep,
} from "../../protocol/engine.ts";
import type { InitPayload } from "../../protocol/messages.ts";
import { type Mechanism, mechanismLimits, readMechanism } from "./mechanism.ts";
import { LinkageMotion, type MotionState } from "./motion.ts";
import { readBodies, readJoints } from "./readings.ts";

/** Moves a planar linkage with a rotating driver; positions only, no forces. */
export class KinematicsEngine extends Engine {
  override readonly descriptor = describeEngine({
    engineId: "vornalis.kinematics",
    dimensions: [3],
    domains: ["kinematics"],
    features: ["kinematics", "planar", "revolute", "prismatic", "fixed", "rotation-driver"],
    limits: mechanismLimits,
  });
  protected override readonly noun = "engine and mechanism";
  protected override readonly longestMessage = 500;

  private running: { mechanism: Mechanism; motion: LinkageMotion; state: MotionState } | undefined;

  protected override load({ determinism, mechanism: given }: InitPayload) {
    if (!determinism || !given) {
      throw new EngineError("invalid_argument", "init needs 'mechanism' and 'determinism'");
    }
    requireMethod(determinism, "kinematic", "a kinematic engine needs integrator 'kinematic'");
    this.dt = requireTimestep(determinism.fixedTimestep);
    const newton = "Newton iterations per solve";
    const iterations = requireIterations(determinism.solverIterations, 5, newton);

    const mechanism = readMechanism(given);
    const motion = new LinkageMotion(mechanism, iterations);
    const assembled = motion.assemble();
    motion.requireFullTurn(assembled);
    this.running = { mechanism, motion, state: motion.stateAt(assembled, 0) };
    const linkCount = mechanism.links.length;
    const counts = { bodyCount: linkCount - 1, linkCount, jointCount: mechanism.joints.length };
    return this.addState(counts);
  }

  protected override advance(ticks: number): void {
    const running = this.running!;
    for (let i = 0; i < ticks; i++) {
      const next = (this.tick + 1) * this.dt;
      const q = running.motion.follow(running.state, next);
      running.state = running.motion.stateAt(q, next);
      this.tick++;
    }
  }

  protected override addState<Reply extends object>(reply: Reply): Reply {
    const { mechanism, state } = this.running!;
    lazyMember(reply, "bodies", () => readBodies(mechanism, state));
    lazyMember(reply, "joints", () => readJoints(mechanism, state));
    return reply;
  }

  protected override save(): object {
    const { q, qd, qdd, t } = this.running!.state;
    return { tick: this.tick, q, qd, qdd, t };
  }

  protected override restoreSaved(saved: Record<string, unknown>, tick: number): boolean {
    const running = this.running!;
    const { size } = running.mechanism;
    const [q, qd, qdd] = [saved.q, saved.qd, saved.qdd].map(list =>
      Array.isArray(list) && list.length === size && list.every(Number.isFinite)
        ? (list as number[])
        : undefined,
    );
    if (saved.tick !== tick || !q || !qd || !qdd) return false;
    running.state = { q, qd, qdd, t: saved.t as number };
    this.tick = tick;
    return true;
  }

  protected override clear(): void {
    this.running = undefined;
  }
}
