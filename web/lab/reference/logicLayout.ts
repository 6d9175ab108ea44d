import {
  type BoardPoint,
  logicHalfExtents,
  logicPartSize,
  logicPortPosition,
} from "../../../core/src/builders/logic/geometry.ts";
import {
  type LogicOffer,
  logicPaletteTypes,
  logicPartPorts,
  logicPartType,
} from "../../../core/src/builders/logic/offer.ts";
import { routeLogicWire } from "../../../core/src/builders/logic/route.ts";
import type {
  LogicComponent,
  LogicDocument,
  LogicPort,
} from "../../../core/src/documents/logic.ts";
import type { SceneDocument } from "../../../core/src/documents/scene.ts";
import { hasInputCount } from "../../../core/src/engines/digital-logic/ports.ts";
import type {
  LogicBuilderTask,
  LogicDesign,
  LogicDesignWire,
  LogicPart,
  LogicPartType,
} from "../../../core/src/lesson/builderTasks.ts";
import { type PlanPoint, planPosition } from "./planSegment.ts";

/** A lesson's own circuit as a design that the builder's board can show but not change. */
export interface LogicScheme {
  spec: LogicBuilderTask;
  offer: LogicOffer;
  design: LogicDesign;
  /** No problem was met; otherwise the diagram is not fit to be shown. */
  ok: boolean;
  problems: string[];
}

interface PlacedPart {
  part: LogicPart;
  at: PlanPoint;
  /** Half the room that the part takes, in board units. */
  half: { x: number; y: number };
}

const margin = 2.5; // board units from the outermost parts to the board's edge
const leastScale = 6; // board units to a metre of the scene
const gap = { x: 1.5, y: 0.8 }; // board units between neighbours

/** Puts the parts where their visuals stand in the scene, seen from above, and as far apart as they need. */
export function layoutLogicScheme(
  { components, wires }: LogicDocument,
  scene: SceneDocument | undefined,
): LogicScheme {
  const problems: string[] = [];
  const items = new Set<LogicPartType>();
  const placed: PlacedPart[] = [];
  for (const component of components) {
    const { id } = component;
    const type = logicSymbolOf(component);
    if (!type) {
      problems.push(`${id}: no symbol for ${component.type}`);
      continue;
    }
    items.add(type);
    const visual = scene?.visuals.find(candidate => candidate.id === `v_${id}`);
    const at = visual && planPosition(visual);
    if (!at) {
      problems.push(`${id} is not on the board`);
      continue;
    }
    const part: LogicPart = { id, item: type, x: 0, y: 0, rot: 0 };
    if (hasInputCount(type)) part.inputs = inputCount(component, wires);
    if (typeof component.periodSeconds === "number") part.period = component.periodSeconds;
    placed.push({ part, at, half: logicHalfExtents(type, part) });
  }

  const scale = spread(placed, problems);
  const left = Math.min(...placed.map(({ at }) => at[0]));
  const top = Math.min(...placed.map(({ at }) => at[1]));
  const snap = (place: number) => Math.round(place * 4) / 4;
  for (const { part, at } of placed) {
    part.x = snap(margin + (at[0] - left) * scale);
    part.y = snap(margin + (at[1] - top) * scale);
  }
  const parts = placed.map(({ part }) => part);
  straighten(parts, wires);
  const reach = (places: number[]) => Math.max(4, ...places.map(place => place + margin));
  const drawn = wires.filter(wire =>
    [wire.from, wire.to].every(end => parts.some(({ id }) => id === end.component)),
  );
  if (drawn.length < wires.length) problems.push("a wire to a part not on the board");

  const palette = [...items].map(type => ({ id: type, type, max: 99 }));
  const board = { width: reach(parts.map(({ x }) => x)), height: reach(parts.map(({ y }) => y)) };
  return {
    spec: { board, palette },
    offer: {
      palette,
      byId: new Map(palette.map(entry => [entry.id, entry])),
      operations: new Set(),
    },
    design: {
      version: 1,
      parts,
      wires: drawn.map(({ id, from, to }) => ({ id, from: portRef(from), to: portRef(to) })),
    },
    ok: problems.length === 0 && parts.length > 0,
    problems,
  };
}

/** A circuit of the engine may have gates with more inputs than a learner's design. */
const portRef = ({ component, port }: LogicPort) =>
  ({ part: component, port }) as LogicDesignWire["from"];

/** The palette's part that stands for a component. */
function logicSymbolOf({ type, kind }: LogicComponent): LogicPartType | undefined {
  const symbols = Object.entries(logicPaletteTypes) as [
    LogicPartType,
    (typeof logicPaletteTypes)[LogicPartType],
  ][];
  const exact = symbols.find(([, symbol]) => symbol.type === type && symbol.kind === kind);
  if (exact) return exact[0];
  return type === "input" ? "switch" : type === "output" ? "lamp" : undefined;
}

/** As many inputs as a gate has, and as its wires need. */
function inputCount({ id, inputs = 2 }: LogicComponent, wires: LogicDocument["wires"]): number {
  const used = wires
    .filter(({ to }) => to.component === id)
    .map(({ to }) => "abcdefgh".indexOf(to.port) + 1);
  return Math.max(2, inputs, ...used);
}

/** How many board units a metre needs for every two parts to keep apart, beside or below each other. */
function spread(placed: readonly PlacedPart[], problems: string[]): number {
  let scale = leastScale;
  placed.forEach((a, i) => {
    for (const b of placed.slice(i + 1)) {
      const [dx, dy] = [Math.abs(a.at[0] - b.at[0]), Math.abs(a.at[1] - b.at[1])];
      if (dx < 1e-6 && dy < 1e-6) {
        problems.push(`${a.part.id} and ${b.part.id} on one place`);
        continue;
      }
      const beside = dx > 1e-6 ? (a.half.x + b.half.x + gap.x) / dx : Number.POSITIVE_INFINITY;
      const below = dy > 1e-6 ? (a.half.y + b.half.y + gap.y) / dy : Number.POSITIVE_INFINITY;
      scale = Math.max(scale, Math.min(beside, below));
    }
  });
  return scale;
}

const slightJog = 0.75; // board units

/** Moves parts a little up or down where this makes a wire straight, from the left to the right. */
function straighten(parts: readonly LogicPart[], wires: LogicDocument["wires"]): void {
  const height = ({ component, port }: LogicPort) => {
    const part = parts.find(({ id }) => id === component);
    return part ? logicPortPosition(part.item as LogicPartType, part, port)[1] : Number.NaN;
  };
  for (const part of [...parts].sort((a, b) => a.x - b.x)) {
    const incoming = wires.filter(({ to }) => to.component === part.id);
    const joined =
      incoming.length > 0 ? incoming : wires.filter(wire => wire.from.component === part.id);
    const jogs = joined.map(({ from, to }) =>
      incoming.length > 0 ? height(from) - height(to) : height(to) - height(from),
    );
    part.y +=
      jogs.find(jog => Math.abs(jog) <= slightJog && isFree({ ...part, y: part.y + jog }, parts)) ??
      0;
  }
}

/** Whether a part touches none of the others. */
function isFree(part: LogicPart, parts: readonly LogicPart[]): boolean {
  const half = logicHalfExtents(part.item as LogicPartType, part);
  return parts.every(other => {
    const room = logicHalfExtents(other.item as LogicPartType, other);
    return (
      other.id === part.id ||
      Math.abs(other.x - part.x) > half.x + room.x ||
      Math.abs(other.y - part.y) > half.y + room.y
    );
  });
}

const clearance = 0.15; // board units around a part that a wire keeps free
const stub = 0.25; // board units that a wire runs straight out of a port
const detour = 0.6; // board units that a wire keeps from the outermost parts

/** How many parts a wire's way leads through, its own two aside. */
export function countRouteCollisions(
  design: LogicDesign,
  offer: LogicOffer,
  wire: LogicDesignWire,
  route: readonly BoardPoint[],
): number {
  return design.parts.filter(part => {
    const type = logicPartType(offer, part);
    if (!type || part.id === wire.from.part || part.id === wire.to.part) return false;
    // a wire across a part's leads would seem to join them
    const half = logicHalfExtents(type, part);
    const [rx, ry] = [half.x + clearance, half.y + clearance];
    return route.slice(1).some(([x2, y2], i) => {
      const [x1, y1] = route[i]!;
      return (
        Math.min(x1, x2) < part.x + rx &&
        Math.max(x1, x2) > part.x - rx &&
        Math.min(y1, y2) < part.y + ry &&
        Math.max(y1, y2) > part.y - ry
      );
    });
  }).length;
}

/** The usual way of a wire, or the first one that leads through fewer parts. */
export function routeAroundGates(
  design: LogicDesign,
  offer: LogicOffer,
  wire: LogicDesignWire,
): BoardPoint[] {
  let best = routeLogicWire(design, offer, wire);
  const [start, end] = [best[0], best.at(-1)];
  if (!start || !end) return best;
  let fewest = countRouteCollisions(design, offer, wire, best);
  for (const route of otherRoutes(design, offer, wire, start, end)) {
    if (fewest === 0) break;
    const collisions = countRouteCollisions(design, offer, wire, route);
    if (collisions >= fewest) continue;
    best = route;
    fewest = collisions;
  }
  return best;
}

function* otherRoutes(
  design: LogicDesign,
  offer: LogicOffer,
  { to }: LogicDesignWire,
  start: BoardPoint,
  end: BoardPoint,
): Generator<BoardPoint[]> {
  const target = design.parts.find(({ id }) => id === to.part);
  const type = target && logicPartType(offer, target);
  const input = type ? Math.max(0, logicPartPorts(type, target).in.indexOf(to.port)) : 0;
  const left = start[0] + stub;
  const right = end[0] - stub * (1 + input);
  // across between the two parts, the nearer to the input the better
  for (let x = right; x >= left - 1e-9; x -= stub) {
    yield [start, [x, start[1]], [x, end[1]], end];
  }
  // above everything, then below
  const edges = design.parts.map(part => {
    const [, height] = logicPartSize(logicPartType(offer, part)!, part);
    return [part.y - height / 2, part.y + height / 2] as const;
  });
  const above = Math.min(...edges.map(([top]) => top)) - detour;
  const below = Math.max(...edges.map(([, bottom]) => bottom)) + detour;
  for (const y of [above, below]) {
    yield [start, [left, start[1]], [left, y], [right, y], [right, end[1]], end];
  }
}
