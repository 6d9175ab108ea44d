import { EngineError } from "../../protocol/engine.ts";

/**
 * Why a truss cannot stand: a node can move along an axis without stretching a bar, or belongs to
 * no bar at all.
 */
export interface Instability {
  node: string;
  /** Absent for a node that no bar holds. */
  moves?: "x" | "y";
}

const directions = { x: "sideways (x)", y: "up and down (y)" } as const;

/** The engine's refusal. `nodeIndex` is the node's index in the design. */
export function instabilityError({ node, moves }: Instability, nodeIndex: number): EngineError {
  const message = moves
    ? `the structure is a mechanism: node '${node}' can move ${directions[moves]} without stretching a bar - add a bar or a support`
    : `node '${node}' is not held by any member`;
  return new EngineError("unstable_structure", message, `design/nodes/${nodeIndex}`);
}

/**
 * Reads the node and the direction back out of a refusal's message, with or without the place that
 * the engine client appends, so that an editor can say it in the learner's language.
 */
export function readInstability(message: string): Instability | null {
  const mechanism = /node '([^']+)' can move (?:sideways \((x)\)|up and down \((y)\))/.exec(
    message,
  );
  if (mechanism) return { node: mechanism[1]!, moves: mechanism[2] ? "x" : "y" };
  const loose = /^node '([^']+)' is not held by any member/.exec(message);
  return loose ? { node: loose[1]! } : null;
}
