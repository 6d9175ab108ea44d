import {
  circuitPortPosition,
  circuitPortsByType,
} from "../../../../core/src/builders/circuit/parts.ts";
import type { CircuitReading } from "../../../../core/src/builders/circuit/readings.ts";
import { circuitWireWays } from "../../../../core/src/builders/circuit/wireWays.ts";
import type {
  BoardSize,
  CircuitDesign,
  CircuitPart,
} from "../../../../core/src/lesson/builderTasks.ts";
import type { Vector3 } from "../../../../core/src/protocol/math.ts";
import type { ResolvedVisual } from "../../../../core/src/run/resolve.ts";
import type { Rgb } from "../../stage/materials.ts";
import {
  box,
  type DesignScene,
  designScene,
  mainView,
  solid,
  surface,
  toDegrees,
  topView,
} from "../../stage/scenes.ts";
import { zeroThreshold } from "../../texts/quantity.ts";

/** Metres to a board unit. */
export const circuitSceneScale = 0.3;
const u = circuitSceneScale;

const materials = [
  surface("board", [0.16, 0.42, 0.3], 0, 0.9),
  surface("battery", [0.15, 0.15, 0.18], 0.2, 0.5),
  surface("plus", [0.85, 0.2, 0.15], 0, 0.5),
  surface("metal", [0.8, 0.8, 0.82], 0.9, 0.3),
  surface("switch_base", [0.2, 0.35, 0.85], 0, 0.5),
  surface("lever_closed", [0.15, 0.7, 0.3], 0.2, 0.4),
  surface("lever_open", [0.9, 0.25, 0.2], 0.2, 0.4),
  surface("wire", [0.85, 0.45, 0.15], 0.6, 0.4),
];

/** The place in the scene of a point of the board, at a height above it. */
export function circuitBoardToScene(board: BoardSize, x: number, y: number, height: number) {
  return [(x - board.width / 2) * u, height, (y - board.height / 2) * u] satisfies Vector3;
}

/** From sand to red by a resistor's share of the largest power in the circuit, if there is any. */
export function heatColour(power: number, largest: number): Rgb {
  const share = largest >= zeroThreshold("W") ? Math.min(1, Math.max(0, power / largest)) : 0;
  return [0.85 + 0.15 * share, 0.72 - 0.42 * share, 0.5 - 0.35 * share];
}

/**
 * The learner's circuit on a board in the room. Readings colour the resistors by how hot they get.
 * The Studio reads designs back from such scenes, by their ids, sizes and turns.
 */
export function circuitScene(
  design: CircuitDesign,
  { board }: { board: BoardSize },
  readings: ReadonlyMap<string, Pick<CircuitReading, "power">> | null = null,
): DesignScene {
  const { parts, wires } = design;
  const { width, height } = board;
  const resistors = parts.filter(({ type }) => type === "resistor");
  const powerOf = ({ id }: CircuitPart) => readings?.get(id)?.power ?? 0;
  const largest = Math.max(0, ...resistors.map(powerOf));
  const reach = Math.max(width, height) * u;
  return designScene({
    materials: [
      ...materials,
      ...resistors.map(part =>
        surface(`res_${part.id}`, heatColour(powerOf(part), largest), 0, 0.6),
      ),
    ],
    visuals: [
      solid("board", "board", box(width * u + 0.3, 0.1, height * u + 0.3), [0, -0.05, 0]),
      ...parts.flatMap(part => partVisuals(part, board)),
      ...[...circuitWireWays({ parts, wires }, board)].flatMap(([id, way]) =>
        way.slice(1).flatMap((end, leg) => {
          const name = leg === 0 ? `v_${id}` : `v_${id}_${leg}`;
          return wireVisual(name, way[leg]!, end, board);
        }),
      ),
    ],
    views: [
      mainView([0, 0.85 * reach, 0.95 * reach], [0, 0, 0]),
      topView([0, 0], height * u + 0.6),
    ],
  });
}

function partVisuals(part: CircuitPart, board: BoardSize): ResolvedVisual[] {
  const { id, type, rot, closed } = part;
  const first = circuitPortsByType[type][0];
  /** A box at a height; `along` is how far it stands towards the first port, in board units. */
  const piece = (
    name: string,
    material: string,
    [x, y, z]: Vector3,
    above: number,
    { along = 0, turn = 0 } = {},
  ) => {
    const [portX, portY] = circuitPortPosition(part, first);
    const at = [part.x + (portX - part.x) * along, part.y + (portY - part.y) * along] as const;
    const place = circuitBoardToScene(board, ...at, above);
    return solid(`v_${id}${name}`, material, box(x, y, z), place, [0, turn - rot, 0]);
  };
  const body = () => {
    switch (type) {
      case "voltage-source":
        return [
          piece("", "battery", [1.2 * u, 0.26, 0.42 * u], 0.13),
          piece("_plus", "plus", [0.12 * u, 0.14, 0.2 * u], 0.13, { along: 0.62 }),
        ];
      case "resistor":
        return [piece("", `res_${id}`, [1.1 * u, 0.16, 0.32 * u], 0.09)];
      case "switch":
        return [
          piece("", "switch_base", [1.3 * u, 0.06, 0.4 * u], 0.03),
          piece("_lever", closed ? "lever_closed" : "lever_open", [1.05 * u, 0.05, 0.08 * u], 0.1, {
            turn: closed ? 0 : 35,
          }),
        ];
    }
  };
  const studs = circuitPortsByType[type].map(port => {
    const place = circuitBoardToScene(board, ...circuitPortPosition(part, port), 0.04);
    return solid(`v_${id}_${port}`, "metal", box(0.16 * u, 0.08, 0.16 * u), place);
  });
  return [...body(), ...studs].map(visual => ({ ...visual, component: id }));
}

/** Nothing for a wire between terminals that lie on each other. */
function wireVisual(
  name: string,
  from: readonly [number, number],
  to: readonly [number, number],
  board: BoardSize,
): ResolvedVisual[] {
  const [dx, dy] = [to[0] - from[0], to[1] - from[1]];
  const length = Math.hypot(dx, dy);
  if (length < 1e-9) return [];
  const middle = circuitBoardToScene(board, from[0] + dx / 2, from[1] + dy / 2, 0.025);
  const turn: Vector3 = [0, -toDegrees(Math.atan2(dy, dx)), 0];
  return [solid(name, "wire", box(length * u, 0.03, 0.05 * u), middle, turn)];
}
