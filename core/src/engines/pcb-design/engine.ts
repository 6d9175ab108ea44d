import { describeEngine } from "../../protocol/engine.ts";
import { StaticDesignEngine } from "../designEngine.ts";
import { type BoardCheck, checkBoard } from "./check.ts";
import { type PcbDesign, pcbLimits } from "./document.ts";
import { validatePcbDesign } from "./validate.ts";

/** The engine's report for the drawings and panels of a board. */
export type PcbReport = { kind: "pcb" } & Omit<BoardCheck, "values">;

/** Checks a board against its design rules; a board doesn't change while it is simulated. */
export class PcbEngine extends StaticDesignEngine<PcbDesign> {
  readonly descriptor = describeEngine({
    engineId: "vornalis.pcb-design",
    dimensions: [2],
    features: ["drc", "connectivity", "two-layer", "vias", "smd", "through-hole"],
    limits: {
      maxComponents: pcbLimits.components,
      maxPads: pcbLimits.pads,
      maxTraces: pcbLimits.traces,
      maxSegments: pcbLimits.segments,
      maxVias: pcbLimits.vias,
      maxLayers: 2,
    },
  });
  protected readonly noun = "board";
  protected readonly integratorRefusal = "a board check is static: integrator 'static'";

  protected override solve(design: PcbDesign) {
    validatePcbDesign(design);
    const { values, ...report } = checkBoard(design);
    return { values, design: { kind: "pcb", ...report } satisfies PcbReport };
  }
}
