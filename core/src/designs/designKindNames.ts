/** The kinds of design, each read by an engine of its own. */
export const designKindNames = [
  "pcb",
  "structure",
  "program",
  "robot",
  "thermal",
  "optics",
  "fluid",
  "control",
] as const;
export type DesignKind = (typeof designKindNames)[number];
