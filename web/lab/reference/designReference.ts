import type { DesignDocument } from "../../../core/src/designs/kinds.ts";
import type { EditorContext } from "../../tools/editing/lessonEditor.ts";
import type { ReferenceView } from "./contract.ts";

/** What the drawing of a lesson's own design gets; its host's session is the guided run. */
export interface DesignReferenceContext extends EditorContext {
  /** The design with the present values of the parameters. */
  design(): DesignDocument;
}

export type DesignReferenceFactory = (context: DesignReferenceContext) => ReferenceView;

/** Fetches what draws a design read-only. While there is nothing, design lessons have no drawing. */
export const designReference: (() => Promise<DesignReferenceFactory>) | undefined = undefined;
