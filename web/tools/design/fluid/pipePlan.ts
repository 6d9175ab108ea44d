import type { FluidNode } from "../../../../core/src/engines/fluid-networks/document.ts";
import type { Box, Point } from "../../boards/boxes.ts";
import type { FluidEditModel } from "./fluidEditModel.ts";

/**
 * Board units between two places for nodes. Browsers draw texts much smaller than one unit badly.
 */
export const gridUnits = 2;
const apart = 56; // px between the ends of a pipe, so that a finger can touch it between them

/** The true x of nodes above each other, and the x at which they are drawn, in metres. */
interface Column {
  x: number;
  at: number;
}

/** Turns the metres of a network into the board's units and back. */
export class PipePlan {
  /**
   * The horizontal scale divided by the vertical one. It fits a high or flat network into the view.
   */
  private wider = 1;
  /** From 0 (nodes at their true x) to 1 (nodes at equal distances). */
  private evened = 0;
  private spread: { nodes: readonly FluidNode[]; evened: number; columns: Column[] } | undefined;

  constructor(private readonly ed: FluidEditModel) {}

  /** Board units in a metre of height. */
  get unit(): number {
    return gridUnits / this.ed.grid;
  }

  /** Board units in a metre from left to right. */
  private get across(): number {
    return this.unit * this.wider;
  }

  placeOf(node: FluidNode): Point {
    const at = this.evened > 0 ? this.columns.find(({ x }) => x === node.x)?.at : node.x;
    return this.toBoard(at ?? node.x, this.ed.upOf(node));
  }

  toBoard(x: number, up: number): Point {
    return [x * this.across, -up * this.unit];
  }

  /** Converts a point of the board to metres: x, and y or the height. */
  toMetres([x, y]: Point): [x: number, up: number] {
    return [x / this.across, -y / this.unit];
  }

  /** The heights that nodes have or can get. */
  get heights(): number[] {
    const { ed } = this;
    const offered = ed.allowed("pipe") || ed.allowed("elevation") ? ed.heights : [];
    return [...offered, ...ed.given.nodes.map(({ z }) => z)];
  }

  /** The part of the board that the network takes, with the heights that it can get. */
  get area(): Box {
    const { x0, y0, x1, y1 } = this.metres;
    const { across, unit } = this;
    return { x0: x0 * across, y0: y0 * unit, x1: x1 * across, y1: y1 * unit };
  }

  /** The same in metres, with y down. */
  get metres(): Box {
    const { ed } = this;
    const { design, given } = ed;
    const nodes = [...design.nodes, ...given.nodes];
    const surfaces = (design.tanks ?? []).flatMap(({ node, level }) => {
      const z = ed.node(node)?.z;
      return z === undefined ? [] : [-z - level];
    });
    const xs = nodes.map(({ x }) => x);
    const ys = nodes.map(node => -ed.upOf(node));
    if (ed.fromSide) ys.push(...this.heights.map(height => -height), ...surfaces);
    return {
      x0: Math.min(...xs),
      y0: Math.min(...ys),
      x1: Math.max(...xs),
      y1: Math.max(...ys),
    };
  }

  /** Spreads a network that is seen from the side over a room of so many pixels. */
  fill(width: number, height: number): void {
    const { x0, y0, x1, y1 } = this.metres;
    if (!this.ed.fromSide || x1 === x0 || y1 === y0) return;
    this.wider = Math.min(Math.max(((width / height) * (y1 - y0)) / (x1 - x0), 0.1), 10);
    this.evened = this.evenness(width / (x1 - x0), height / (y1 - y0));
  }

  /**
   * Returns how evenly the nodes must be spread so that the shortest pipe can be touched. `across` and
   * `up` are the pixels per metre. Where the learner lays pipes, nodes keep their true places.
   */
  private evenness(across: number, up: number): number {
    const { ed } = this;
    if (ed.allowed("pipe")) return 0;
    const columns = columnsOf(ed.design.nodes);
    const even = (across * (columns.at(-1)! - columns[0]!)) / (columns.length - 1);
    const needed = ed.design.pipes.map(({ a, b }) => {
      const [from, to] = [ed.node(a), ed.node(b)];
      if (!from || !to) return 0;
      const wide = across * Math.abs(to.x - from.x);
      const high = up * Math.abs(to.z - from.z);
      if (wide === 0 || Math.hypot(wide, high) >= apart) return 0;
      return wide < even ? Math.min((apart - wide) / (even - wide), 1) : 0;
    });
    return Math.max(0, ...needed);
  }

  /** The columns of nodes from left to right. */
  private get columns(): Column[] {
    const { nodes } = this.ed.design;
    const { evened, spread } = this;
    if (spread?.nodes === nodes && spread.evened === evened) return spread.columns;
    const xs = columnsOf(nodes);
    const [first, last] = [xs[0] ?? 0, xs.at(-1) ?? 0];
    const step = (last - first) / Math.max(xs.length - 1, 1);
    const columns = xs.map((x, i) => ({ x, at: x + evened * (first + i * step - x) }));
    this.spread = { nodes, evened, columns };
    return columns;
  }
}

/** The different x coordinates of the nodes in ascending order. */
const columnsOf = (nodes: readonly FluidNode[]) =>
  [...new Set(nodes.map(({ x }) => x))].sort((a, b) => a - b);
