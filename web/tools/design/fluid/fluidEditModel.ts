import { listNames } from "../../../../core/src/engines/designLists.ts";
import {
  type FluidDesign,
  type FluidLiquid,
  type FluidNode,
  type FluidOutlet,
  type FluidPipe,
  type FluidTank,
  fluidLists,
  valveOpenings,
} from "../../../../core/src/engines/fluid-networks/document.ts";
import type { FluidEditorOptions } from "../../../../core/src/engines/fluid-networks/editing.ts";
import {
  fluidNodeDistance,
  pipeLengthBetween,
} from "../../../../core/src/engines/fluid-networks/pipeLength.ts";
import { roundTo } from "../../../../core/src/protocol/math.ts";
import { refusal } from "../../../../core/src/protocol/refusal.ts";
import { nextIn, sameNumber } from "../../editing/offered.ts";
import type { DesignModel } from "../designModel.ts";
import { KindEditModel, type Selection } from "../kindEditModel.ts";

const sameLiquid = (a: FluidLiquid, b: FluidLiquid) => JSON.stringify(a) === JSON.stringify(b);

/**
 * The operations on a pipe network. The board shows the plan (x and y) or the side (x and the height
 * z). `up` is the coordinate that points up on the board: y or z.
 */
export class FluidEditModel extends KindEditModel<FluidDesign, FluidEditorOptions, "pipe"> {
  /** The inner diameter of new pipes in mm. */
  diameter: number | undefined;
  /** The distance in metres between places for new nodes. Larger networks have a wider grid. */
  readonly grid: number;
  readonly fromSide: boolean;
  private pipeFrom: string | null = null;

  constructor(model: DesignModel<FluidDesign, FluidEditorOptions>) {
    super(model);
    this.diameter = this.options.diameters?.[0];
    const places = model.start.nodes.flatMap(({ x, y, z }) => [x, y, z]);
    const reach = Math.max(...places.map(Math.abs));
    this.grid = reach <= 2 ? 0.1 : reach <= 12 ? 0.5 : 1;
    const { view } = this.options;
    // a learner's board without this option shows the plan
    this.fromSide = view === undefined && model.author ? isUpright(model.start) : view === "side";
  }

  /** The design that sets the frame of the board: the lesson's, or the author's own as it is now. */
  get given(): Readonly<FluidDesign> {
    return this.model.author ? this.design : this.model.start;
  }

  // Looking things up

  protected override has({ kind, id }: Selection): boolean {
    if (kind === "pipe") return this.pipe(id) !== undefined;
    return this.nodeOf(kind, id) !== undefined;
  }

  node(id: string): FluidNode | undefined {
    return this.design.nodes.find(node => node.id === id);
  }

  pipe(id: string): FluidPipe | undefined {
    return this.design.pipes.find(pipe => pipe.id === id);
  }

  tankOn(node: string): FluidTank | undefined {
    return this.design.tanks?.find(tank => tank.node === node);
  }

  outletOn(node: string): FluidOutlet | undefined {
    return this.design.outlets?.find(outlet => outlet.node === node);
  }

  /** Returns the node of a tank, an outlet or the node itself; undefined for a pipe. */
  nodeOf(kind: string, id: string): FluidNode | undefined {
    const { tanks = [], outlets = [] } = this.design;
    const standing = kind === "tank" ? tanks : kind === "outlet" ? outlets : undefined;
    if (standing) return this.node(standing.find(thing => thing.id === id)?.node ?? "");
    return kind === "node" ? this.node(id) : undefined;
  }

  isLocked(pipe: string): boolean {
    return this.options.lockedPipes?.includes(pipe) ?? false;
  }

  isFixed(node: string): boolean {
    return this.options.fixedNodes?.includes(node) ?? false;
  }

  private lessonNode(id: string): FluidNode | undefined {
    return this.model.start.nodes.find(node => node.id === id);
  }

  private lessonPipe(id: string): FluidPipe | undefined {
    return this.model.start.pipes.find(pipe => pipe.id === id);
  }

  // The values offered, with the lesson's own value, so that it can be restored

  diametersOf(pipe: string): number[] {
    return ascending(this.options.diameters, this.lessonPipe(pipe)?.diameter);
  }

  /** Returns the offered lengths that are long enough for the pipe's ends. */
  lengthsOf(pipe: string): number[] {
    const { a = "", b = "" } = this.pipe(pipe) ?? {};
    const [from, to] = [this.node(a), this.node(b)];
    const distance = from && to ? fluidNodeDistance(from, to) : 0;
    const lengths = ascending(this.options.lengths, this.lessonPipe(pipe)?.length);
    return lengths.filter(length => length >= distance - 1e-9);
  }

  openingsOf(pipe: string): number[] {
    const offered = this.options.openings ?? valveOpenings;
    return ascending(offered, this.lessonPipe(pipe)?.valve?.opening);
  }

  pressuresOf(pipe: string): number[] {
    return ascending(this.options.pressures, this.lessonPipe(pipe)?.pump?.pressure);
  }

  levelsAt(node: string): number[] {
    return ascending(this.options.levels, this.lessonTank(node)?.level);
  }

  heightsOf(node: string): number[] {
    return ascending(this.options.elevations, this.lessonNode(node)?.z);
  }

  /** The heights at which new nodes may stand. */
  get heights(): number[] {
    return ascending(
      [...this.given.nodes.map(({ z }) => z), ...(this.options.elevations ?? [])],
      undefined,
    );
  }

  // The board

  upOf({ y, z }: FluidNode): number {
    return this.fromSide ? z : y;
  }

  // Laying pipes

  override setTool(tool: "pipe" | "select"): void {
    if (tool === "select" || this.allowed("pipe")) super.setTool(tool);
  }

  /** The first node of the pipe that is being laid. */
  get pendingNode(): string | null {
    return this.pipeFrom !== null && this.node(this.pipeFrom) ? this.pipeFrom : null;
  }

  protected override dropPending(): boolean {
    const pending = this.pendingNode !== null;
    this.pipeFrom = null;
    return pending;
  }

  /**
   * Returns the node at which a pipe to a point of the board ends: an existing one at this place, or a
   * new one on the grid. The coordinate that the board doesn't show is copied from the pipe's first node.
   */
  endAt(from: FluidNode, x: number, up: number): FluidNode {
    const { grid, fromSide, heights } = this;
    const onGrid = (value: number) => roundTo(Math.round(value / grid) * grid, 6);
    const place = {
      x: onGrid(x),
      y: fromSide ? from.y : onGrid(up),
      z: fromSide ? nearest(heights, up) : from.z,
    };
    const there = this.design.nodes.find(
      node =>
        sameNumber(node.x, place.x) && sameNumber(this.upOf(node), this.upOf({ id: "", ...place })),
    );
    return there ?? { id: this.nextId("n", ...this.taken), ...place };
  }

  /** Returns the length of a new pipe, or undefined if no offered length is sufficient. */
  lengthBetween(a: FluidNode, b: FluidNode): number | undefined {
    const { lengths } = this.options;
    if (!lengths) return pipeLengthBetween(a, b);
    const distance = fluidNodeDistance(a, b);
    return lengths.find(length => length >= distance - 1e-9);
  }

  /** Uses a tap on a node as the first or second end of a pipe. */
  tapNode(id: string): "first" | "same" | "added" | "refused" {
    const from = this.pendingNode;
    if (from === null || from === id) {
      this.pipeFrom = from === null ? id : null;
      this.model.emit();
      return from === null ? "first" : "same";
    }
    const end = this.node(id);
    return end && this.lay(from, end) ? "added" : "refused";
  }

  /** Lays a pipe to a place of the board. */
  layTo(from: string, x: number, up: number): boolean {
    const start = this.node(from);
    return start !== undefined && this.lay(from, this.endAt(start, x, up));
  }

  /** Lays a pipe to a node. If the node is new, the next pipe begins there. */
  lay(from: string, end: FluidNode): boolean {
    const start = this.node(from);
    if (!start) return false;
    const { diameter } = this;
    const length = this.lengthBetween(start, end);
    if (length === undefined || diameter === undefined) {
      return this.refuse(refusal("no offered pipe reaches that far", "outOfReach"));
    }
    const isNew = !this.node(end.id);
    const { nodes, pipes } = this.design;
    if (!this.hasRoom("pipes", pipes, fluidLists.pipes.most)) return false;
    if (isNew && !this.hasRoom("nodes", nodes, fluidLists.nodes.most)) return false;
    const id = this.nextId("p", ...this.taken);
    const kept = this.model.commit(copy => {
      if (isNew) copy.nodes.push(end);
      copy.pipes.push({ id, a: from, b: end.id, length, diameter });
    });
    if (!kept) return false;
    this.pipeFrom = isNew ? end.id : null;
    this.hold({ kind: "pipe", id });
    return true;
  }

  /** All things whose ids are taken. */
  private get taken() {
    return [this.design, this.model.start].flatMap(design =>
      listNames(fluidLists).map(list => design[list]),
    );
  }

  // Pipes and what is fitted to them

  private onPipe(id: string, change: (pipe: FluidPipe) => void): boolean {
    return this.model.commit(copy => {
      const pipe = copy.pipes.find(one => one.id === id);
      if (pipe) change(pipe);
    });
  }

  /** New pipes get the same diameter if it is one of those offered. */
  setDiameter(pipe: string, diameter: number): boolean {
    if (this.options.diameters?.some(offered => sameNumber(offered, diameter))) {
      this.diameter = diameter;
    }
    return this.onPipe(pipe, copy => {
      copy.diameter = diameter;
    });
  }

  setLength(pipe: string, length: number): boolean {
    return this.onPipe(pipe, copy => {
      copy.length = length;
    });
  }

  /**
   * Sets the opening of the pipe's valve, adding a valve if necessary. Without an opening the valve
   * is removed.
   */
  setValve(pipe: string, opening: number | undefined): boolean {
    return this.onPipe(pipe, copy => {
      if (opening === undefined) delete copy.valve;
      // a new valve keeps the other properties of the lesson's valve on this pipe
      else copy.valve = { ...this.lessonPipe(pipe)?.valve, ...copy.valve, opening };
    });
  }

  /**
   * Sets the pressure of the pipe's pump, adding a pump if necessary. Without a pressure the pump
   * is removed.
   */
  setPump(pipe: string, pressure: number | undefined): boolean {
    return this.onPipe(pipe, copy => {
      if (pressure !== undefined) {
        copy.pump = { pressure };
        return;
      }
      delete copy.pump;
      // the rules allow swapped ends only on a pipe with a pump
      const original = this.lessonPipe(pipe);
      if (original) Object.assign(copy, { a: original.a, b: original.b });
    });
  }

  turnPump(pipe: string): boolean {
    return this.onPipe(pipe, copy => {
      [copy.a, copy.b] = [copy.b, copy.a];
    });
  }

  // Nodes and what stands on them

  canRaise(node: string): boolean {
    return this.allowed("elevation") && !this.isFixed(node) && this.heightsOf(node).length > 1;
  }

  setHeight(node: string, z: number): boolean {
    return this.model.commit(copy => this.raise(copy, node, z));
  }

  private raise(copy: FluidDesign, id: string, z: number): void {
    const node = copy.nodes.find(one => one.id === id);
    if (!node) return;
    node.z = z;
    if (this.options.lengths) return;
    // without offered lengths, the learner's own pipes follow the distance between their ends
    for (const pipe of copy.pipes) {
      if ((pipe.a !== id && pipe.b !== id) || this.lessonPipe(pipe.id)) continue;
      const other = copy.nodes.find(one => one.id === (pipe.a === id ? pipe.b : pipe.a));
      if (other) pipe.length = pipeLengthBetween(node, other);
    }
  }

  beginMove(node: string): boolean {
    if (!this.fromSide || !this.canRaise(node) || !this.model.beginDrag()) return false;
    this.hold({ kind: "node", id: node });
    return true;
  }

  /** Moves the dragged node to the nearest offered height. */
  dragMove(node: string, height: number): void {
    const z = nearest(this.heightsOf(node), height);
    if (this.node(node)?.z !== z) this.model.dragTo(copy => this.raise(copy, node, z));
  }

  private lessonTank(node: string): FluidTank | undefined {
    return this.model.start.tanks?.find(tank => tank.node === node);
  }

  /** Whether the node may get a tank. The lesson's own can always come back. */
  canPlaceTank(node: string): boolean {
    const open = !this.isFixed(node) || this.lessonTank(node) !== undefined;
    return this.allowed("tank") && !this.outletOn(node) && open;
  }

  /**
   * Sets the water level of the node's tank, adding a tank if necessary. Without a level the tank
   * is removed.
   */
  setTank(node: string, level: number | undefined): boolean {
    if (level !== undefined && this.outletOn(node)) {
      return this.refuse(refusal("an outlet's node cannot get a tank", "openTwice"));
    }
    const { tanks = [] } = this.design;
    if (level !== undefined && !this.tankOn(node)) {
      if (!this.hasRoom("tanks", tanks, fluidLists.tanks.most)) return false;
    }
    return this.model.commit(copy => {
      const tanks = copy.tanks ?? [];
      const present = tanks.find(tank => tank.node === node);
      if (level === undefined) copy.tanks = tanks.filter(tank => tank !== present);
      else if (present) present.level = level;
      // the lesson's tank keeps its id, because challenges may refer to it
      else {
        const tank = this.lessonTank(node) ?? { id: this.nextId("t", ...this.taken), node };
        copy.tanks = [...tanks, { ...tank, level }];
      }
    });
  }

  // The liquid

  /** The liquids to choose from: the lesson's own, so that it can be restored, and those offered. */
  get liquids(): readonly FluidLiquid[] {
    if (!this.allowed("fluid")) return [];
    const { fluids = [] } = this.options;
    const { fluid } = this.model.start;
    return fluids.some(one => sameLiquid(one, fluid)) ? fluids : [fluid, ...fluids];
  }

  nextLiquid(): boolean {
    const next = nextIn(this.liquids, this.design.fluid, sameLiquid);
    if (!next) return false;
    return this.model.commit(copy => {
      copy.fluid = structuredClone(next);
    });
  }

  // Removing

  override get canRemove(): boolean {
    const { selected } = this;
    if (selected?.kind === "tank") return this.allowed("tank");
    if (!selected || !this.allowed("delete")) return false;
    const { kind, id } = selected;
    return kind === "pipe" ? !this.isLocked(id) : kind === "node" && !this.lessonNode(id);
  }

  protected override remove(copy: FluidDesign, { kind, id }: Selection): void {
    const { tanks = [], outlets = [] } = copy;
    if (kind === "tank") {
      copy.tanks = tanks.filter(tank => tank.id !== id);
      return;
    }
    const gone = ({ id: pipe, a, b }: FluidPipe) =>
      kind === "pipe" ? pipe === id : a === id || b === id;
    copy.pipes = copy.pipes.filter(pipe => !gone(pipe));
    if (kind === "node") copy.tanks = tanks.filter(tank => tank.node !== id);
    // the learner's own nodes are removed when nothing is connected to them any more
    const needed = new Set([
      ...copy.pipes.flatMap(({ a, b }) => [a, b]),
      ...[...(copy.tanks ?? []), ...outlets].map(({ node }) => node),
    ]);
    copy.nodes = copy.nodes.filter(node => needed.has(node.id) || this.lessonNode(node.id));
  }
}

/**
 * Whether the nodes differ in height but not in depth, so that the side shows them better than the
 * plan.
 */
function isUpright({ nodes }: FluidDesign): boolean {
  const [first] = nodes;
  return nodes.every(({ y }) => y === first?.y) && nodes.some(({ z }) => z !== first?.z);
}

/** Returns the offered values and the lesson's own in ascending order, without repetitions. */
function ascending(offered: readonly number[] = [], own: number | undefined): number[] {
  if (offered.length === 0) return [];
  const values = own === undefined ? offered : [...offered, own];
  return [...values]
    .sort((a, b) => a - b)
    .filter((value, i, sorted) => i === 0 || !sameNumber(value, sorted[i - 1]!));
}

/** Returns the nearest of the ascending values; of two equally near ones, the lower. */
function nearest(values: readonly number[], wanted: number): number {
  return values.reduce(
    (best, value) => (Math.abs(value - wanted) < Math.abs(best - wanted) - 1e-9 ? value : best),
    values[0] ?? wanted,
  );
}
