import type { LessonPack } from "../../../core/src/lesson/pack.ts";
import type { ReferenceHost, ReferenceView } from "./contract.ts";

/** Draws a lesson's own circuit, if that can be done without a fault. */
export type DiagramMaker = (pack: LessonPack, host: ReferenceHost) => ReferenceView | undefined;

/** Fetches what draws the circuits that the lesson has. */
export async function fetchDiagram({ circuit, logic }: LessonPack): Promise<DiagramMaker> {
  const [logicModule, circuitModule] = await Promise.all([
    logic && import("./logicReference.ts"),
    circuit && import("./circuitReference.ts"),
  ]);
  return (pack, host) => {
    const ofLogic = logicModule && new logicModule.LogicReferenceView(pack, host.lang);
    if (ofLogic?.clean) return ofLogic;
    const ofCircuit = circuitModule && new circuitModule.CircuitReferenceView(pack, host);
    return ofCircuit?.clean ? ofCircuit : undefined;
  };
}
