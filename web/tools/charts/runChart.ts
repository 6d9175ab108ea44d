import type { DesignDocument } from "../../../core/src/designs/kinds.ts";
import type { LessonPack } from "../../../core/src/lesson/pack.ts";
import type { DesignReport } from "../../../core/src/protocol/messages.ts";
import type { LabKey } from "../../i18n/labTexts.ts";

/** Follows one guided run and draws it over time. */
export interface RunChart {
  /** The key of the text that heads the chart. */
  readonly titleKey: LabKey;
  /** Adds the run's present state and draws all so far. Returns false while there is too little to draw. */
  draw(
    container: HTMLElement,
    pack: LessonPack,
    design: DesignDocument,
    state: DesignReport,
    lang: string,
  ): boolean;
  /** The number of states kept for each line, for automation. */
  samples(): Record<string, number>;
}
