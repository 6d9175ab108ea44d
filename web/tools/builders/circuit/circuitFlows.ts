import type { CircuitCompileResult } from "../../../../core/src/builders/circuit/compile.ts";
import {
  circuitPortPosition,
  circuitPortsByType,
} from "../../../../core/src/builders/circuit/parts.ts";
import type { CircuitReading } from "../../../../core/src/builders/circuit/readings.ts";
import { circuitWireWays } from "../../../../core/src/builders/circuit/wireWays.ts";
import type { BoardSize, CircuitDesign } from "../../../../core/src/lesson/builderTasks.ts";
import type { FlowSegment } from "../../stage/flows.ts";
import { circuitBoardToScene } from "./circuitScene.ts";

type BoardPoint = [x: number, y: number];

/** A current as the 3D view shows it, and where it runs on the board. */
export interface CircuitFlow extends FlowSegment {
  a2d: BoardPoint;
  b2d: BoardPoint;
}

const noCurrent = 1e-12; // amperes
const above = 0.12; // metres over the board

/**
 * Where currents run, wires first; each points the way that its current flows. A wire that goes
 * round something has one for each of its legs.
 */
export function circuitFlows(
  { parts, wires }: CircuitDesign,
  { board }: { board: BoardSize },
  { used }: Pick<CircuitCompileResult, "used">,
  readings: ReadonlyMap<string, CircuitReading>,
): CircuitFlow[] {
  const flow = (id: string, start: BoardPoint, end: BoardPoint, leg = 0): CircuitFlow[] => {
    const current = readings.get(id)?.current ?? 0;
    if (Math.abs(current) <= noCurrent) return [];
    const [a2d, b2d] = current > 0 ? [start, end] : [end, start];
    const from = circuitBoardToScene(board, ...a2d, above);
    const to = circuitBoardToScene(board, ...b2d, above);
    const name = leg === 0 ? id : `${id}_${leg}`;
    return [{ id: name, from, to, current: Math.abs(current), a2d, b2d }];
  };
  return [
    ...[...circuitWireWays({ parts, wires }, board)].flatMap(([id, way]) =>
      way.slice(1).flatMap((end, leg) => flow(id, way[leg]!, end, leg)),
    ),
    ...parts
      .filter(({ id }) => used.includes(id))
      .flatMap(part => {
        const ends = circuitPortsByType[part.type].map(port => circuitPortPosition(part, port));
        // inside a battery the current goes on from the minus to the plus
        if (part.type === "voltage-source") ends.reverse();
        return flow(part.id, ends[0]!, ends[1]!);
      }),
  ];
}
