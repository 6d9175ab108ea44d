/** A kind of lesson as authors choose it. */
interface OfferedKind {
  readonly kind: string;
  /** The id of the engine that runs its lessons. */
  readonly engine: string;
  /** The part of the library to which its lessons belong. */
  readonly subject: string;
}

/**
 * The kinds in the order in which authors choose among them. What each can do is in `kinds.ts`, which
 * brings all compilers along; the choice itself needs no more than this.
 */
export const offeredKinds = [
  { kind: "electrical", engine: "vornalis.electrical-dc", subject: "circuits" },
  { kind: "mechanical", engine: "vornalis.rigid-body", subject: "mechanics" },
  { kind: "structure", engine: "vornalis.structures", subject: "structures" },
  { kind: "program", engine: "vornalis.automation", subject: "automation" },
  { kind: "robot", engine: "vornalis.robotics", subject: "robotics" },
  { kind: "pcb", engine: "vornalis.pcb-design", subject: "pcb" },
  { kind: "kinematics", engine: "vornalis.kinematics", subject: "mechanisms" },
  { kind: "logic", engine: "vornalis.digital-logic", subject: "logic" },
  { kind: "thermal", engine: "vornalis.thermal", subject: "thermal" },
  { kind: "optics", engine: "vornalis.optics", subject: "optics" },
  { kind: "fluid", engine: "vornalis.fluid-networks", subject: "fluids" },
  { kind: "control", engine: "vornalis.control-systems", subject: "control" },
] as const satisfies readonly OfferedKind[];

export type LessonKind = (typeof offeredKinds)[number]["kind"];

/** The kind of a draft; one with an unknown engine is treated as a circuit lesson. */
export const draftKind = ({ engine }: { readonly engine: string }): LessonKind =>
  (offeredKinds.find(offered => offered.engine === engine) ?? offeredKinds[0]).kind;
