import type { LessonPack } from "../../../core/src/lesson/pack.ts";
import { CircuitReferenceView } from "./circuitReference.ts";
import type { ReferenceHost, ReferenceView } from "./contract.ts";
import { LogicReferenceView } from "./logicReference.ts";

/** Returns the diagram of a lesson's own circuit, if it can be drawn without a fault. */
export function makeDiagram(pack: LessonPack, host: ReferenceHost): ReferenceView | undefined {
  if (pack.logic) {
    const diagram = new LogicReferenceView(pack, host.lang);
    if (diagram.clean) return diagram;
  }
  if (pack.circuit) {
    const diagram = new CircuitReferenceView(pack, host);
    if (diagram.clean) return diagram;
  }
  return undefined;
}
