import { describeEngine, lazyMember } from "../../protocol/engine.ts";
import type { StepPayload } from "../../protocol/messages.ts";
import { programLimits } from "../automation/document.ts";
import { requireRunLength } from "../automation/refusals.ts";
import { DesignEngine } from "../designEngine.ts";
import { type RobotDesign, robotLimits } from "./document.ts";
import { type RobotMoment, RobotSimulation } from "./simulation.ts";
import { validateRobotDesign } from "./validate.ts";

/** Drives a robot by its program and reports it as one body. */
export class RoboticsEngine extends DesignEngine<RobotDesign> {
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
      maxSensors: robotLimits.sensors,
      maxObstacles: robotLimits.obstacles,
      maxStates: programLimits.states,
      maxTransitions: programLimits.transitions,
      maxDurationSeconds: programLimits.duration,
    },
  });
  protected readonly noun = "robot";
  protected readonly integrator = "discrete";
  protected readonly integratorRefusal = "a robot runs in discrete steps: integrator 'discrete'";

  // set by `build`, which the frame calls before anything that reads it
  private simulation!: RobotSimulation;

  protected override build(design: RobotDesign) {
    validateRobotDesign(design);
    this.simulation = new RobotSimulation(design, this.dt);
    return { bodyCount: 1, ...this.state() };
  }

  protected override advance(ticks: number, { inputs }: StepPayload): void {
    requireRunLength(this.tick + ticks, this.dt, "robot");
    for (let i = 0; i < ticks; i++) {
      this.tick++;
      this.simulation.step(i === 0 ? inputs : {});
    }
  }

  protected override state() {
    const { simulation } = this;
    const { now } = simulation;
    const members = { bodies: [simulation.body(now)] };
    lazyMember(members, "values", () => simulation.readings.read(now));
    lazyMember(members, "design", () => simulation.report(now));
    return members;
  }

  protected override save(): object {
    return { doc: this.designHash(), sim: this.simulation.now };
  }

  protected override restoreSaved(saved: Record<string, unknown>, tick: number): boolean {
    const moment = saved.sim as RobotMoment | undefined;
    if (saved.doc !== this.designHash() || moment?.tick !== tick) return false;
    // JSON has no infinity, which stands for a field without obstacles
    this.simulation.resume({ ...moment, clearance: moment.clearance ?? Number.POSITIVE_INFINITY });
    this.tick = tick;
    return true;
  }
}
