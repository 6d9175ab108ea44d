/*
 * Connects the control loop to the shared life cycle of running designs. `build` checks the design
 * and creates a `ControlLoop`, which from then on holds all the changing state; the other hooks
 * advance it, read it for replies, or save and restore it. The loop must therefore exist before
 * any of them runs.
 */
import { describeEngine } from "../../protocol/engine.ts";
import { RunningDesignEngine, requireRunWithin, requireTimestepUpTo } from "../designEngine.ts";
import { type ControlDesign, controlLimits, controlLists } from "./document.ts";
import { ControlLoop, type SavedLoop } from "./loop.ts";
import { refuseControl } from "./refusals.ts";
import { validateControlDesign } from "./validate.ts";

/** Runs a sampled feedback loop through time. */
export class ControlSystemsEngine extends RunningDesignEngine<ControlDesign> {
  readonly descriptor = describeEngine({
    engineId: "vornalis.control-systems",
    dimensions: [],
    domains: ["control"],
    features: [
      "first-order-plant",
      "second-order-plant",
      "integrator-plant",
      "motor-plant",
      "p",
      "pi",
      "pid",
      "anti-windup",
      "saturation",
      "rate-limit",
      "sampling",
      "disturbances",
    ],
    limits: {
      maxSetpointSteps: controlLists.setpoint.most,
      maxDisturbances: controlLists.disturbances.most,
      maxDurationSeconds: controlLimits.duration,
    },
  });
  protected readonly noun = "loop";
  protected readonly integrator = "discrete";
  protected readonly integratorRefusal =
    "a control loop runs in fixed steps: integrator 'discrete'";

  // set by `build`, which the base class calls first
  private loop!: ControlLoop;

  protected override checkTimestep(dt: number): void {
    requireTimestepUpTo(0.02, dt);
  }

  protected override build(design: ControlDesign) {
    validateControlDesign(design);
    // With steps of 0.02 s, a sample time of 0.1 s gives 5 ticks and passes, while 0.05 s gives
    // 2.5 and is refused. The tolerance absorbs the rounding of the division.
    const ticksPerSample = design.sensor.sample / this.dt;
    const whole = Math.abs(ticksPerSample - Math.round(ticksPerSample)) <= 1e-9;
    // The lower bound is needed as well, because a sample time of 0 gives 0 ticks, which counts as
    // whole.
    if (!whole || ticksPerSample < 1 - 1e-9) {
      refuseControl(
        "the sample time is a whole number of time steps",
        "sensor/sample",
        "sampleTime",
      );
    }
    this.loop = new ControlLoop(design, this.dt);
    return this.addState({ bodyCount: this.loop.bodies().length });
  }

  /**
   * The limit is in seconds, so the ticks it allows depend on the time step: at 0.02 s, 1200 s are
   * 60000 ticks.
   */
  protected override checkRunLength(ticks: number): void {
    requireRunWithin(controlLimits.duration, ticks, this.dt, "a control run lasts");
  }

  protected override advanceTick(): void {
    this.loop.step();
  }

  /**
   * Extends the object it is given and returns that same object. `bodies` is left out when the
   * plant has none to draw.
   */
  protected override addState<Reply extends object>(reply: Reply): Reply {
    const bodies = this.loop.bodies();
    if (bodies.length > 0) Object.assign(reply, { bodies });
    return Object.assign(reply, { values: this.loop.values(), design: this.loop.report() });
  }

  protected override saveRun(): object {
    return { sim: this.loop.save() };
  }

  /**
   * A save without `sim`, or one taken at another tick, gives false before the loop is touched.
   * `ControlLoop.restore` also changes nothing when it returns false, so a failed restore leaves
   * the current run as it was.
   */
  protected override restoreRun(saved: Record<string, unknown>, tick: number): boolean {
    const sim = saved.sim as SavedLoop | undefined;
    return sim?.tick === tick && this.loop.restore(sim);
  }
}
