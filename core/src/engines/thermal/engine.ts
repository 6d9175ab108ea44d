import { describeEngine, lazyMember } from "../../protocol/engine.ts";
import { RunningDesignEngine, requireRunWithin, requireTimestepUpTo } from "../designEngine.ts";
import { type ThermalDesign, thermalLimits, thermalLists } from "./document.ts";
import { ThermalNetwork, type ThermalState } from "./network.ts";
import { ThermalReadings } from "./readings.ts";
import { restoreThermalState, saveThermalState } from "./savedState.ts";
import { validateThermalDesign } from "./validate.ts";

/** Runs a thermal network through time. */
export class ThermalEngine extends RunningDesignEngine<ThermalDesign> {
  readonly descriptor = describeEngine({
    engineId: "vornalis.thermal",
    dimensions: [],
    domains: ["thermal"],
    features: [
      "lumped-thermal",
      "conduction-layers",
      "surface-film",
      "fixed-temperature",
      "heaters",
      "sensors",
      "steady-state",
      "implicit-euler",
    ],
    limits: {
      maxNodes: thermalLists.bodies.most,
      maxLinks: thermalLists.links.most,
      maxLayers: thermalLimits.layers,
      maxSensors: thermalLists.sensors.most,
      maxDurationSeconds: thermalLimits.duration,
    },
  });
  protected readonly noun = "network";
  protected readonly integrator = "implicit-euler";
  protected readonly integratorRefusal =
    "a thermal network is stepped by the implicit Euler scheme: integrator 'implicit-euler'";

  // set by `build`, which the base class calls first
  private loaded!: ThermalDesign;
  private network!: ThermalNetwork;
  private readings!: ThermalReadings;
  private now!: ThermalState;

  protected override checkTimestep(dt: number): void {
    requireTimestepUpTo(10, dt);
  }

  protected override build(design: ThermalDesign) {
    validateThermalDesign(design);
    this.loaded = design;
    this.network = new ThermalNetwork(design, this.dt);
    this.readings = new ThermalReadings(design, this.network);
    this.now = this.network.start;
    return this.addState({ bodyCount: 0 });
  }

  protected override checkRunLength(ticks: number): void {
    requireRunWithin(thermalLimits.duration, ticks, this.dt, "a thermal run lasts");
  }

  protected override advanceTick(): void {
    this.now = this.network.next(this.now);
    this.network.requireModelled(this.now);
  }

  protected override addState<Reply extends object>(reply: Reply): Reply {
    const { readings, now } = this;
    lazyMember(reply, "values", () => readings.values(now));
    lazyMember(reply, "design", () => readings.report(now));
    return reply;
  }

  protected override saveRun(): object {
    return { sim: saveThermalState(this.loaded, this.now) };
  }

  protected override restoreRun(saved: Record<string, unknown>, tick: number): boolean {
    const state = restoreThermalState(this.loaded, saved.sim);
    if (state?.tick !== tick) return false;
    this.now = state;
    return true;
  }
}
