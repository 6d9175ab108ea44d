import type {
  BoardSize,
  CircuitDesignWire,
  CircuitPart,
  CircuitPortRef,
} from "../../lesson/builderTasks.ts";
import { reachable } from "../../protocol/reachable.ts";
import { WireField, type WireObstacle } from "../wireField.ts";
import { circuitPortPosition, circuitPortsByType } from "./parts.ts";

type Point = [x: number, y: number];

const symbolHalf = [0.6, 0.3] as const; // along a part and across it
const leadMiddle = 0.2; // from a terminal to the symbol, as a share of the way to the part's middle
/** How far a wire goes round, in board units; the quarters lie between the terminals. */
const bows = [1, 0.75, 1.25, 1.5, 1.75, 2.25, 2.75, 3.25];

/**
 * Where each wire is drawn, by id: straight from terminal to terminal or, where it would run over
 * something that it isn't joined to, round it.
 */
export function circuitWireWays(
  { parts, wires }: { parts: readonly CircuitPart[]; wires: readonly CircuitDesignWire[] },
  board: BoardSize,
): Map<string, Point[]> {
  const byId = new Map(parts.map(part => [part.id, part]));
  const nets = netsOf(wires);
  const netOf = (port: CircuitPortRef) => nets.get(nameOf(port)) ?? nameOf(port);
  const place = ({ part, port }: CircuitPortRef) => circuitPortPosition(byId.get(part)!, port);
  const terminals = parts.flatMap(part =>
    circuitPortsByType[part.type].flatMap(port => {
      const terminal = { part: part.id, port };
      const [x, y] = place(terminal);
      const lead: Point = [x + leadMiddle * (part.x - x), y + leadMiddle * (part.y - y)];
      return [[x, y] as Point, lead].map(at => ({ at, net: netOf(terminal) }));
    }),
  );
  const field = new WireField(terminals, parts.map(symbolOf));
  const ways = new Map<string, Point[]>();
  for (const { id, a, b } of wires) {
    const straight = [place(a), place(b)] as [Point, Point];
    const way = field.clearest(waysBetween(...straight, board), netOf(a)) ?? straight;
    field.lay(way, netOf(a));
    ways.set(id, way);
  }
  return ways;
}

const nameOf = ({ part, port }: CircuitPortRef) => `${part}.${port}`;

/** The wired terminals, each with the name that it shares with all that are joined to it. */
function netsOf(wires: readonly CircuitDesignWire[]): Map<string, string> {
  const links = wires.map(({ a, b }) => [nameOf(a), nameOf(b)] as const);
  const nets = new Map<string, string>();
  for (const [start] of links) {
    if (nets.has(start)) continue;
    for (const terminal of reachable([start], links)) nets.set(terminal, start);
  }
  return nets;
}

function symbolOf({ x, y, rot }: CircuitPart): WireObstacle {
  const [along, across] = symbolHalf;
  return { kind: "symbol", x, y, half: rot % 180 === 0 ? [along, across] : [across, along] };
}

/** The ways from a to b on the board, the plainest first. */
function* waysBetween(a: Point, b: Point, { width, height }: BoardSize): Generator<Point[]> {
  yield [a, b];
  const [dx, dy] = [b[0] - a[0], b[1] - a[1]];
  const length = Math.hypot(dx, dy);
  if (length < 1e-9) return;
  if (dx !== 0 && dy !== 0) {
    yield [a, [a[0], b[1]], b];
    yield [a, [b[0], a[1]], b];
  }
  const fits = ([x, y]: Point) => x >= -0.5 && y >= -0.5 && x <= width + 0.5 && y <= height + 0.5;
  // upright at both ends, then leaning in or out where a terminal stands in the way
  for (const lean of [0, 0.5, -0.5, 0.8]) {
    for (const bow of bows) {
      for (const side of [-bow, bow]) {
        const corner = ([x, y]: Point, inwards: number): Point => [
          x + (inwards * dx - side * dy) / length,
          y + (inwards * dy + side * dx) / length,
        ];
        const corners = [corner(a, lean), corner(b, -lean)];
        if (corners.every(fits)) yield [a, ...corners, b];
      }
    }
  }
}
