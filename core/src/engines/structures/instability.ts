import { EngineError } from "../../protocol/engine.ts";
import type { StructureStop } from "./refusals.ts";

/**
 * Why a truss cannot stand: a node can move along an axis without stretching a bar, or belongs to
 * no bar at all.
 */
export interface Instability {
  node: string;
  /** Absent for a node that no bar holds. */
  moves?: "x" | "y";
  /** The axis along which it moves farther, if that is the other one. */
  mostly?: "x" | "y";
}

const directions = { x: "sideways (x)", y: "up and down (y)" } as const;

/** The engine's refusal. `nodeIndex` is the node's index in the design. */
export function instabilityError(
  { node, moves, mostly = moves }: Instability,
  nodeIndex: number,
): EngineError {
  const message = moves
    ? `the structure is a mechanism: node '${node}' can move ${directions[moves]} without stretching a bar - add a bar or a support`
    : `node '${node}' is not held by any member`;
  const why: StructureStop = mostly
    ? { reason: "canMove", node, dir: mostly }
    : { reason: "loose", node };
  return new EngineError("unstable_structure", message, `design/nodes/${nodeIndex}`, why);
}
