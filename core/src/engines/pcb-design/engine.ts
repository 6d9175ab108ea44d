import { describeEngine, lazyMember } from "../../protocol/engine.ts";
import { StaticDesignEngine } from "../designEngine.ts";
import { type BoardCheck, BoardInspection } from "./check.ts";
import { type PcbDesign, pcbLimits, pcbLists } from "./document.ts";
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
      maxComponents: pcbLists.components.most,
      maxPads: pcbLimits.pads,
      maxTraces: pcbLists.traces.most,
      maxSegments: pcbLimits.segments,
      maxVias: pcbLists.vias.most,
      maxLayers: 2,
    },
  });
  protected readonly noun = "board";
  protected readonly integratorRefusal = "a board check is static: integrator 'static'";

  protected override solve(design: PcbDesign) {
    validatePcbDesign(design);
    // a crowded board takes long: a page can draw a frame between the start and the first reading
    let check: BoardInspection | BoardCheck = new BoardInspection(design);
    const checked = () => {
      if (check instanceof BoardInspection) check = check.finish();
      return check;
    };
    const solved: object = {};
    lazyMember(solved, "values", () => checked().values);
    lazyMember(solved, "design", (): PcbReport => {
      const { values: _, ...report } = checked();
      return { kind: "pcb", ...report };
    });
    return solved;
  }
}
