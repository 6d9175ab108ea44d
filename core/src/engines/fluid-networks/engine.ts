import { describeEngine, EngineError } from "../../protocol/engine.ts";
import { isPositive, StaticDesignEngine } from "../designEngine.ts";
import { type FluidDesign, fluidLists } from "./document.ts";
import { solvePipeNetwork } from "./solution.ts";

/** Solves a steady pipe network once, at `init`. */
export class FluidNetworksEngine extends StaticDesignEngine<FluidDesign> {
  readonly descriptor = describeEngine({
    engineId: "vornalis.fluid-networks",
    dimensions: [3],
    domains: ["fluids"],
    features: [
      "pipe-network",
      "hagen-poiseuille",
      "laminar-check",
      "tanks",
      "outlets",
      "valves",
      "ideal-pumps",
    ],
    limits: { maxNodes: fluidLists.nodes.most, maxLinks: fluidLists.pipes.most },
  });
  protected readonly noun = "network";
  protected readonly integratorRefusal = "a steady network is solved once: integrator 'static'";

  protected override checkTimestep(dt: number): void {
    if (!isPositive(dt)) {
      throw new EngineError(
        "invalid_argument",
        "fixedTimestep must be a positive number",
        "determinism/fixedTimestep",
      );
    }
  }

  protected override solve(design: FluidDesign) {
    const { values, report } = solvePipeNetwork(design);
    return { values, design: report };
  }
}
