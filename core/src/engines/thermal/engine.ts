import { describeEngine, EngineError } from "../../protocol/engine.ts";
import { DesignEngine } from "../designEngine.ts";
import { type ThermalDesign, thermalLimits } from "./document.ts";
import { ThermalNetwork, type ThermalState } from "./network.ts";
import { ThermalReadings } from "./readings.ts";
import { restoreThermalState, saveThermalState } from "./savedState.ts";
import { validateThermalDesign } from "./validate.ts";

/** Runs a thermal network through time. */
export class ThermalEngine extends DesignEngine<ThermalDesign> {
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
      maxNodes: thermalLimits.bodies,
      maxLinks: thermalLimits.links,
      maxLayers: thermalLimits.layers,
      maxSensors: thermalLimits.sensors,
      maxDurationSeconds: thermalLimits.duration,
    },
  });
  protected readonly noun = "network";
  protected readonly integrator = "implicit-euler";
  protected readonly integratorRefusal =
    "a thermal network is stepped by the implicit Euler scheme: integrator 'implicit-euler'";

  // set by `build`, which the frame calls before anything that reads them
  private loaded!: ThermalDesign;
  private network!: ThermalNetwork;
  private readings!: ThermalReadings;
  private now!: ThermalState;

  protected override checkTimestep(dt: number): void {
    if (!(dt > 0 && dt <= 10)) {
      throw new EngineError(
        "invalid_argument",
        "the time step is above 0 and at most 10 s",
        "determinism/fixedTimestep",
      );
    }
  }

  protected override build(design: ThermalDesign) {
    validateThermalDesign(design);
    this.loaded = design;
    this.network = new ThermalNetwork(design, this.dt);
    this.readings = new ThermalReadings(design, this.network);
    this.now = this.network.start;
    return { bodyCount: 0, ...this.state() };
  }

  protected override advance(ticks: number): void {
    const { duration } = thermalLimits;
    if (this.tick + ticks > Math.floor(duration / this.dt + 1e-9)) {
      throw new EngineError("limit_exceeded", `a thermal run lasts at most ${duration} s`);
    }
    for (let i = 0; i < ticks; i++) {
      this.now = this.network.next(this.now);
      this.tick = this.now.tick;
      this.network.requireModelled(this.now);
    }
  }

  protected override state() {
    return this.readings.read(this.now);
  }

  protected override save(): object {
    return { doc: this.designHash(), sim: saveThermalState(this.loaded, this.now) };
  }

  protected override restoreSaved(saved: Record<string, unknown>, tick: number): boolean {
    if (saved.doc !== this.designHash()) return false;
    const state = restoreThermalState(this.loaded, saved.sim);
    if (state?.tick !== tick) return false;
    this.now = state;
    this.tick = tick;
    return true;
  }
}
