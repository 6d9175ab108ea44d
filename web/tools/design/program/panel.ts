import type { ProgramDesign } from "../../../../core/src/engines/automation/document.ts";
import type { ProgramEditorOptions } from "../../../../core/src/engines/automation/editing.ts";
import type { DesignPanelHost } from "../panel.ts";
import { ProgramPanel } from "./programPanel.ts";

// Pages fetch this file for a program of its own; a robot's editor brings the panel along.
export const makePanel = (ui: DesignPanelHost<ProgramDesign, ProgramEditorOptions>) =>
  new ProgramPanel(ui);
