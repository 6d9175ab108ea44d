import type { RunSession } from "../../../core/src/run/session.ts";
import type { Drawing } from "./lessonEditor.ts";

/**
 * A read-only drawing of a guided lesson's circuit or design that can cover the 3D stage. The lesson's
 * theory, the text `exp.reference`, is something else.
 */
export interface ReferenceView {
  readonly reference: true;
  /** The drawing while it is mounted. */
  readonly editor: Drawing | undefined;
  /** Whether it could be laid out without a problem; only then is it shown. */
  readonly clean: boolean;
  mount(): void;
  unmount(): void;
  /** Redraws in the current language. */
  translate(): void;
  /** Redraws with the current parameters. */
  refresh(): void;
  /** Shows the run's current state. */
  afterFrame(session: RunSession): void;
}
