/*
 * Runs a robot design tick by tick on behalf of the shared design engine. The base class drives
 * the hooks here: `build` makes the simulation, `advanceTick` moves it on, and `addState` writes
 * its current moment into a reply. That moment is also all that a snapshot saves, so a restored
 * run needs the same design built first.
 */
import { describeEngine, lazyMember } from "../../protocol/engine.ts";
import type { StepPayload } from "../../protocol/messages.ts";
import { programLimits, programLists } from "../automation/document.ts";
import { requireRunLength } from "../automation/refusals.ts";
import { RunningDesignEngine } from "../designEngine.ts";
import { type RobotDesign, robotFieldLists, robotPartLists } from "./document.ts";
import { type RobotMoment, RobotSimulation } from "./simulation.ts";
import { validateRobotDesign } from "./validate.ts";

/** Simulates a robot that its program drives, and reports it as one body. */
export class RoboticsEngine extends RunningDesignEngine<RobotDesign> {
  readonly descriptor = describeEngine({
    engineId: "vornalis.robotics",
    dimensions: [2],
    features: [
      "differential-drive",
      "distance-sensor",
      "line-sensor",
      "obstacles",
      "program",
      "live-inputs",
      "checkpoints",
    ],
    limits: {
      maxSensors: robotPartLists.sensors.most,
      maxObstacles: robotFieldLists.obstacles.most,
      maxStates: programLists.states.most,
      maxTransitions: programLists.transitions.most,
      maxDurationSeconds: programLimits.duration,
    },
  });
  protected readonly noun = "robot";
  protected readonly integrator = "discrete";
  protected readonly integratorRefusal = "a robot runs in discrete steps: integrator 'discrete'";

  // set by `build`, which the base class calls first
  private simulation!: RobotSimulation;

  /**
   * The order matters: a faulty design is refused before a simulation is made of it, and
   * `addState` reads the new simulation.
   */
  protected override build(design: RobotDesign) {
    validateRobotDesign(design);
    this.simulation = new RobotSimulation(design, this.dt);
    return this.addState({ bodyCount: 1 });
  }

  /**
   * With ticks of 0.02 s, 15000 ticks make 300 s, and one more is refused.
   */
  protected override checkRunLength(ticks: number): void {
    requireRunLength(ticks, this.dt, "robot");
  }

  protected override advanceTick(live: StepPayload["inputs"]): void {
    this.simulation.step(live);
  }

  /**
   * Fills the given reply and returns the same object. Body, values and report all use the one
   * `now` taken here.
   */
  protected override addState<Reply extends object>(reply: Reply): Reply {
    const { simulation } = this;
    const { now } = simulation;
    Object.assign(reply, { bodies: [simulation.body(now)] });
    lazyMember(reply, "values", () => simulation.readings.read(now));
    lazyMember(reply, "design", () => simulation.report(now));
    return reply;
  }

  protected override saveRun(): object {
    return { sim: this.simulation.now };
  }

  /**
   * False means that the snapshot does not fit: its moment is missing or belongs to another tick.
   * The simulation is then left as it was.
   */
  protected override restoreRun(saved: Record<string, unknown>, tick: number): boolean {
    const moment = saved.sim as RobotMoment | undefined;
    if (moment?.tick !== tick) return false;
    // JSON has no infinity, which stands for a field without obstacles
    this.simulation.resume({ ...moment, clearance: moment.clearance ?? Number.POSITIVE_INFINITY });
    return true;
  }
}
