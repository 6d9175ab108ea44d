import { describeEngine, EngineError } from "../../protocol/engine.ts";
import { DesignEngine, refuseDesign } from "../designEngine.ts";
import { type ControlDesign, controlLimits } from "./document.ts";
import { ControlLoop, type SavedLoop } from "./loop.ts";
import { validateControlDesign } from "./validate.ts";

/** Runs a sampled feedback loop through time. */
export class ControlSystemsEngine extends DesignEngine<ControlDesign> {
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
      maxSetpointSteps: controlLimits.setpoint,
      maxDisturbances: controlLimits.disturbances,
      maxDurationSeconds: controlLimits.duration,
    },
  });
  protected readonly noun = "loop";
  protected readonly integrator = "discrete";
  protected readonly integratorRefusal =
    "a control loop runs in fixed steps: integrator 'discrete'";

  // set by `build`, which the frame calls before anything that reads it
  private loop!: ControlLoop;

  protected override checkTimestep(dt: number): void {
    if (!(dt > 0 && dt <= 0.02)) {
      throw new EngineError(
        "invalid_argument",
        "the time step is above 0 and at most 0.02 s",
        "determinism/fixedTimestep",
      );
    }
  }

  protected override build(design: ControlDesign) {
    validateControlDesign(design);
    const ticksPerSample = design.sensor.sample / this.dt;
    const whole = Math.abs(ticksPerSample - Math.round(ticksPerSample)) <= 1e-9;
    if (!whole || ticksPerSample < 1 - 1e-9) {
      refuseDesign("the sample time is a whole number of time steps", "sensor/sample");
    }
    this.loop = new ControlLoop(design, this.dt);
    return { bodyCount: this.loop.bodies().length, ...this.state() };
  }

  protected override advance(ticks: number): void {
    const { duration } = controlLimits;
    if (this.tick + ticks > Math.floor(duration / this.dt + 1e-9)) {
      throw new EngineError("limit_exceeded", `a control run lasts at most ${duration} s`);
    }
    try {
      for (let i = 0; i < ticks; i++) this.loop.step();
    } finally {
      this.tick = this.loop.tick;
    }
  }

  protected override state() {
    const bodies = this.loop.bodies();
    return {
      ...(bodies.length > 0 ? { bodies } : {}),
      values: this.loop.values(),
      design: this.loop.report(),
    };
  }

  protected override save(): object {
    return { doc: this.designHash(), sim: this.loop.save() };
  }

  protected override restoreSaved(saved: Record<string, unknown>, tick: number): boolean {
    const sim = saved.sim as SavedLoop | undefined;
    if (saved.doc !== this.designHash() || sim?.tick !== tick || !this.loop.restore(sim)) {
      return false;
    }
    this.tick = tick;
    return true;
  }
}
