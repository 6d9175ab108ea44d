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
  const field = new WireField(terminals, [...parts.map(symbolOf), ...parts.flatMap(wordsOf)]);
  const ways = new Map<string, Point[]>();
  for (const { id, a, b } of wires) {
    const straight = [place(a), place(b)] as [Point, Point];
    const find = (ways: Iterable<Point[]>) => field.clearest(onBoard(ways, board), netOf(a));
    const upright = find(uprightWays(...straight)) ?? straight;
    const way = field.confuses(upright, netOf(a))
      ? (find([upright, ...leaningWays(...straight)]) ?? upright)
      : upright;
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

function symbolOf({ type, x, y, rot }: CircuitPart): WireObstacle {
  const [along, across] = [0.6, type === "resistor" ? 0.3 : 0.9];
  return { kind: "symbol", x, y, half: rot % 180 === 0 ? [along, across] : [across, along] };
}

/** Where a part's name and its results usually stand: over and under it, or beside one that is upright. */
function wordsOf({ type, x, y, rot }: CircuitPart): WireObstacle[] {
  const [away, half] = type === "resistor" ? [0.95, 0.3] : [1.3, 0.4];
  if (rot % 180 !== 0) return [{ kind: "words", x: x + away + 0.4, y, half: [0.7, 0.6] }];
  return [-away, away].map(aside => ({ kind: "words", x, y: y + aside, half: [0.8, half] }));
}

function* onBoard(ways: Iterable<Point[]>, { width, height }: BoardSize): Generator<Point[]> {
  const fits = ([x, y]: Point) => x >= -0.5 && y >= -0.5 && x <= width + 0.5 && y <= height + 0.5;
  for (const way of ways) if (way.every(fits)) yield way;
}

/** The ways from a to b that run along the board's grid, the plainest first; the very first is straight. */
function* uprightWays(a: Point, b: Point): Generator<Point[]> {
  yield [a, b];
  const [[ax, ay], [bx, by]] = [a, b];
  const slanting = ax !== bx && ay !== by;
  if (slanting) {
    yield [a, [ax, by], b];
    yield [a, [bx, ay], b];
  }
  const [middleX, middleY] = [(ax + bx) / 2, (ay + by) / 2];
  for (const aside of [...(slanting ? [0] : []), ...bows.flatMap(bow => [-bow, bow])]) {
    const [x, y] = [middleX + aside, middleY + aside];
    if (ax !== bx) yield [a, [ax, y], [bx, y], b];
    if (ay !== by) yield [a, [x, ay], [x, by], b];
  }
}

/** Ways that lean in or out at both ends, where a terminal stands in the way of the upright ones. */
function* leaningWays(a: Point, b: Point): Generator<Point[]> {
  const [dx, dy] = [b[0] - a[0], b[1] - a[1]];
  const length = Math.hypot(dx, dy);
  if (length < 1e-9) return;
  for (const lean of [0, 0.5, -0.5, 0.8]) {
    for (const bow of bows) {
      for (const side of [-bow, bow]) {
        const corner = ([x, y]: Point, inwards: number): Point => [
          x + (inwards * dx - side * dy) / length,
          y + (inwards * dy + side * dx) / length,
        ];
        yield [a, corner(a, lean), corner(b, -lean), b];
      }
    }
  }
}
