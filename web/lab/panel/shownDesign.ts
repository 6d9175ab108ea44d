import type { DesignDocument } from "../../../core/src/designs/kinds.ts";
import { VornError } from "../../../core/src/protocol/error.ts";
import type { DesignReport } from "../../../core/src/protocol/messages.ts";
import { resolveDesignParams } from "../../../core/src/run/resolve.ts";
import type { LabApp } from "../app.ts";

/** The design that the page is about, with its latest report. */
export interface ShownDesign {
  design: DesignDocument;
  report: DesignReport | null;
}

/** The learner's design while building, else the lesson's own with the parameters filled in. */
export function shownDesign(app: LabApp): ShownDesign | null {
  if (app.building) return app.editor?.designState?.() ?? null;
  const { pack, session, params } = app;
  if (!pack?.design || !session) return null;
  try {
    const design = resolveDesignParams(pack.design, params);
    return { design, report: session.designState()?.design ?? null };
  } catch (refusal) {
    // the learner is told at Start
    if (refusal instanceof VornError) return null;
    throw refusal;
  }
}
