/*
 * Adapts the truss analysis to the shared engine protocol: a design is validated, then analysed,
 * and the resulting values and report become the engine's answer, while the advertised size limits
 * come from the document's own list definitions.
 */
import { describeEngine } from "../../protocol/engine.ts";
import { StaticDesignEngine } from "../designEngine.ts";
import { analyzeTruss } from "./analysis.ts";
import { type StructureDesign, structureLists } from "./document.ts";
import { validateStructureDesign } from "./validate.ts";

/** Solves a plane truss once, at `init`. */
export class StructuresEngine extends StaticDesignEngine<StructureDesign> {
  readonly descriptor = describeEngine({
    engineId: "vornalis.structures",
    dimensions: [2],
    features: [
      "plane-truss",
      "linear-elastic",
      "supports",
      "point-loads",
      "self-weight",
      "yield",
      "euler-buckling",
    ],
    limits: {
      maxNodes: structureLists.nodes.most,
      maxMembers: structureLists.members.most,
      maxSupports: structureLists.supports.most,
      maxLoads: structureLists.loads.most,
    },
  });
  protected readonly noun = "structure";
  protected readonly integratorRefusal = "a truss analysis is static: integrator 'static'";

  /**
   * Validation throws at the first fault, so the analysis starts only on a design that passed. The
   * report takes the place of the design in the answer.
   */
  protected override solve(design: StructureDesign) {
    validateStructureDesign(design);
    const { values, report } = analyzeTruss(design);
    return { values, design: report };
  }
}
