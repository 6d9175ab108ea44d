import type { MechanismDesign } from "../../lesson/builderTasks.ts";
import { normalizeDegrees, roundTo } from "../../protocol/math.ts";
import { finish, type Steps } from "../../protocol/steps.ts";
import type { BuilderIssue, BuilderRunContext, EngineRefusal } from "../common.ts";
import type { MechanismCompileResult } from "./compile.ts";
import { guessPoses, type PoseMap } from "./guesses.ts";
import { misplacedJoints } from "./joints.ts";
import { type MotionSample, TrialEngine } from "./trialEngine.ts";

/** Where the engine put the parts with the motor at its start angle. */
export interface MechanismAssembly extends Pick<MotionSample, "bodies" | "joints"> {
  ok: boolean;
  /** Why there is no assembly. */
  issue: BuilderIssue | null;
  /** The motor's angle in degrees. */
  startDeg: number;
  /** The moving parts in the working plane. */
  poses: PoseMap;
  /** Whether the parts had to be put together otherwise than they were drawn. */
  reguessed: boolean;
}

/** Finds places for the parts at which all joints meet with the motor at its start angle. */
export function* assembleMechanism(
  trials: TrialEngine,
  design: MechanismDesign,
  compiled: MechanismCompileResult,
): Steps<MechanismAssembly> {
  const startDeg = design.driver?.startDeg ?? 0;
  const drawn: PoseMap = new Map(
    design.parts
      .filter(({ type }) => type !== "support")
      .map(({ id, x, y, angleDeg }) => [id, { x, y, angleDeg }]),
  );
  const guesses = (angle: number, trialCount: number) => [
    drawn,
    ...guessPoses(design, compiled.used, angle, trialCount),
  ];
  const found = (sample: MotionSample, reguessed: boolean): MechanismAssembly => {
    const { bodies, joints } = sample;
    const poses = trials.posesOf(sample);
    return { ok: true, issue: null, startDeg, poses, bodies, joints, reguessed };
  };
  const failed = (code: string, detail: string, data?: BuilderIssue["data"]): MechanismAssembly => {
    const about = concerned(design, compiled);
    const issue = { severity: "error" as const, code, ...about, ...(data ? { data } : {}), detail };
    const nothing = { poses: new Map(), bodies: [], joints: {}, reguessed: false };
    return { ok: false, issue, startDeg, ...nothing };
  };

  const refusals: EngineRefusal[] = [];
  for (const guess of guesses(startDeg, 9)) {
    const attempt = trials.assemble(startDeg, guess);
    if (attempt.ok) return found(attempt.sample, guess !== drawn);
    refusals.push(attempt);
    yield;
  }
  const detail = refusals[0]?.message ?? "";
  const misplaced = misplacedJoints(design);
  if (misplaced) return failed(misplaced.code, detail, misplaced.data);
  // the drawn places may be far from any solution, so a later guess may be the one at a dead centre
  const stuck = refusals.find(({ code }) => code === "singular_configuration");
  if (stuck) return failed("dead_centre", stuck.message, { angle: startDeg });

  // assemble it elsewhere and turn the motor back, or on to the start angle of the next turn
  for (let k = 1; k <= 23; k++) {
    const angle = startDeg + 15 * k;
    for (const guess of guesses(angle, 3)) {
      const attempt = trials.assemble(angle, guess);
      yield;
      if (!attempt.ok) continue;
      const { sample } = attempt;
      const back = endOf(sample, yield* trials.turn(sample, startDeg));
      if (back.reached) return found(back.last, true);
      const on = endOf(sample, yield* trials.turn(sample, startDeg + 360));
      if (on.reached) return found(on.last, true);
      return failed("cannot_assemble_here", detail, {
        angle: roundTo(normalizeDegrees((startDeg * Math.PI) / 180), 1),
        ...reachableRange(back.last.angle, on.last.angle),
      });
    }
  }
  return failed("cannot_assemble", detail);
}

const endOf = (from: MotionSample, turned: { samples: MotionSample[]; reached: boolean }) => ({
  last: turned.samples.at(-1) ?? from,
  reached: turned.reached,
});

/** Shifts the range by whole turns so that its middle lies above -180 and not above 180 degrees. */
function reachableRange(lowest: number, highest: number): { lo: number; hi: number } {
  const turns = 360 * Math.ceil(((lowest + highest) / 2 - 180) / 360);
  return { lo: roundTo(lowest - turns, 1), hi: roundTo(highest - turns, 1) };
}

/** The moving parts and the motor's joint, which every issue about a motion names. */
export function concerned(
  design: MechanismDesign,
  { used }: Pick<MechanismCompileResult, "used">,
): Pick<BuilderIssue, "parts" | "joints"> {
  const moving = design.parts.filter(({ id, type }) => type !== "support" && used.includes(id));
  return {
    parts: moving.map(({ id }) => id),
    joints: design.driver ? [design.driver.joint] : [],
  };
}

/**
 * Turns the assembly's motor to another angle. `clamped` tells that the links stopped it on the
 * way.
 */
export function reassembleAt(
  context: BuilderRunContext,
  compiled: MechanismCompileResult,
  assembly: MechanismAssembly,
  angle: number,
): { assembly: MechanismAssembly; clamped: boolean } {
  const trials = new TrialEngine(context, compiled);
  const { startDeg, bodies, joints } = assembly;
  const start: MotionSample = { angle: startDeg, bodies, joints };
  const { samples, reached } = finish(trials.turn(start, angle));
  const last = samples.at(-1) ?? start;
  const turned = {
    ...assembly,
    startDeg: last.angle,
    poses: trials.posesOf(last),
    bodies: last.bodies,
    joints: last.joints,
    reguessed: false,
  };
  return { assembly: turned, clamped: !reached };
}

/** The design with its parts and its motor where the assembly has them. */
export function designWithPoses(
  design: MechanismDesign,
  { poses, startDeg }: Pick<MechanismAssembly, "poses" | "startDeg">,
): MechanismDesign {
  return {
    ...structuredClone(design),
    parts: design.parts.map(part => ({ ...part, ...poses.get(part.id) })),
    driver: design.driver && { ...design.driver, startDeg },
  };
}
