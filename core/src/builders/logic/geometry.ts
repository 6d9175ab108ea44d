import type { BoardSize, LogicPart, LogicPartType } from "../../lesson/builderTasks.ts";
import { logicPartPorts } from "./offer.ts";

/** A place or direction on the board, in grid units. */
export type BoardPoint = [x: number, y: number];

type Shape = Pick<LogicPart, "inputs">;
type Turned = Shape & Pick<LogicPart, "rot">;
type Placed = Turned & Pick<LogicPart, "x" | "y">;

const portReach = 1.5; // from a part's centre to its ports, along the signal

/** Where the ports of an unturned part are, seen from its centre. */
export function logicPortOffsets(type: LogicPartType, part: Shape): Map<string, BoardPoint> {
  const ports = logicPartPorts(type, part);
  const side = (names: readonly string[], x: number) =>
    names.map((name, i): [string, BoardPoint] => [name, [x, i - (names.length - 1) / 2]]);
  return new Map([...side(ports.in, -portReach), ...side(ports.out, portReach)]);
}

/** Width and height of an unturned part's body, without its ports. */
export function logicPartSize(type: LogicPartType, part: Shape): [width: number, height: number] {
  const ports = logicPartPorts(type, part);
  return [2, Math.max(1.4, Math.max(ports.in.length, ports.out.length) + 0.2)];
}

/** A port's position on the board, or the part's own when it has no such port. */
export function logicPortPosition(type: LogicPartType, part: Placed, port: string): BoardPoint {
  const [dx, dy] = turn(logicPortOffsets(type, part).get(port) ?? [0, 0], part.rot);
  return [part.x + dx, part.y + dy];
}

/** The direction in which a wire leaves a port. */
export function logicPortHeading(type: LogicPartType, part: Turned, port: string): BoardPoint {
  return turn([logicPartPorts(type, part).in.includes(port) ? -1 : 1, 0], part.rot);
}

/**
 * Half the room that a part takes on the board with its ports, along x and y. `portRadius` is the room that
 * each port takes around its point.
 */
export function logicHalfExtents(
  type: LogicPartType,
  part: Turned,
  portRadius = 0,
): { x: number; y: number } {
  const [width, height] = logicPartSize(type, part);
  let [along, across] = [width / 2, height / 2];
  for (const [dx, dy] of logicPortOffsets(type, part).values()) {
    along = Math.max(along, Math.abs(dx) + portRadius);
    across = Math.max(across, Math.abs(dy) + portRadius);
  }
  return part.rot % 180 === 0 ? { x: along, y: across } : { x: across, y: along };
}

export function isOnBoard(board: BoardSize, type: LogicPartType, part: Placed): boolean {
  const half = logicHalfExtents(type, part);
  const fits = (place: number, reach: number, size: number) =>
    place - reach >= -1e-9 && place + reach <= size + 1e-9;
  return fits(part.x, half.x, board.width) && fits(part.y, half.y, board.height);
}

/** The place on the half-unit grid, and on the board, that is closest to x and y. */
export function snapLogicPart(
  { board }: { board: BoardSize },
  type: LogicPartType,
  part: Turned,
  x: number,
  y: number,
): { x: number; y: number } {
  const half = logicHalfExtents(type, part);
  const snap = (place: number, reach: number, size: number) => {
    const lowest = Math.ceil(2 * reach) / 2;
    const highest = Math.floor(2 * (size - reach)) / 2;
    if (lowest > highest) return (lowest + highest) / 2;
    return Math.min(highest, Math.max(lowest, Math.round(2 * place) / 2));
  };
  return { x: snap(x, half.x, board.width), y: snap(y, half.y, board.height) };
}

/** Turns an offset by a quarter turn or several; the results are exact. */
function turn([x, y]: BoardPoint, degrees: number): BoardPoint {
  const [cos, sin] = [
    [1, 0],
    [0, 1],
    [-1, 0],
    [0, -1],
  ][degrees / 90] ?? [1, 0];
  return [x * cos! - y * sin! + 0, x * sin! + y * cos! + 0];
}
