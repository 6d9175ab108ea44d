import type { MechanismDesign } from "../../lesson/builderTasks.ts";
import { roundTo } from "../../protocol/math.ts";
import type { JointState } from "../../protocol/messages.ts";
import type { Steps } from "../../protocol/steps.ts";
import type { EngineRefusal } from "../common.ts";
import type { MechanismAssembly } from "./assembly.ts";
import type { MotionSample, TrialEngine } from "./trialEngine.ts";

/** The motion of a mechanism while its motor makes one turn. */
export interface MechanismMotion {
  /** Whether the motor can go all the way round. */
  fullTurn: boolean;
  /** The lowest and the highest angle that it reaches when it cannot; null when that isn't known. */
  range: [lowest: number, highest: number] | null;
  /** The refusal with which the engine ended the turn. */
  blocked: EngineRefusal | null;
  /** In the order of the sweep, one for each degree of a full turn. */
  samples: MotionSample[];
}

/** Keeps the sweep's one degree per tick well below the engine's speed limit. */
const shortestTick = 0.001; // s
const degreesWithoutPause = 60;

/** Turns the motor once round from the assembly, or as far as it goes both ways. */
export function* sweepMotion(
  trials: TrialEngine,
  design: MechanismDesign,
  { startDeg, poses, bodies, joints }: MechanismAssembly,
  fixedTimestep: number,
): Steps<MechanismMotion> {
  const speed = design.driver?.speedDegPerSecond ?? 0;
  const way = speed < 0 ? -1 : 1;
  const tick = Math.max(fixedTimestep, shortestTick);
  const sweepSpeed = way / tick;
  const ratio = speed / sweepSpeed;

  const samples: MotionSample[] = [];
  const blocked = yield* trials.run(poses, startDeg, sweepSpeed, tick, function* (start, step) {
    for (let k = 0; k <= 360; k++) {
      const report = k === 0 ? start : step();
      setSpeed(report.joints, ratio);
      // the engine computes body poses when they are first read, and few callers read them all
      samples.push({
        angle: startDeg + way * k,
        joints: report.joints,
        get bodies() {
          return report.bodies;
        },
      });
      if ((k + 1) % degreesWithoutPause === 0) yield;
    }
  });
  if (!blocked) return { fullTurn: true, range: null, blocked, samples };

  const start: MotionSample = { angle: startDeg, bodies, joints };
  const up = yield* trials.turn(start, startDeg + 360);
  const down = yield* trials.turn(start, startDeg - 360);
  if (up.reached && down.reached) {
    return { fullTurn: false, range: null, blocked, samples: [start] };
  }
  const reached = [...down.samples.reverse(), start, ...up.samples];
  const [lowest = start, highest = start] = [reached[0], reached.at(-1)];
  const range: [number, number] = [roundTo(lowest.angle, 1), roundTo(highest.angle, 1)];
  return { fullTurn: false, range, blocked, samples: reached };
}

/** Gives the joints the rates that they have when the motor turns `ratio` times as fast. */
function setSpeed(joints: Record<string, JointState>, ratio: number): void {
  for (const joint of Object.values(joints)) {
    joint.velocity *= ratio;
    joint.acceleration *= ratio * ratio;
  }
}
