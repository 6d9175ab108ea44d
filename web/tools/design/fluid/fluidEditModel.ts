import {
  type FluidDesign,
  type FluidLiquid,
  type FluidNode,
  type FluidOutlet,
  type FluidPipe,
  type FluidTank,
  valveOpenings,
} from "../../../../core/src/engines/fluid-networks/document.ts";
import type { FluidEditorOptions } from "../../../../core/src/engines/fluid-networks/editing.ts";
import {
  fluidNodeDistance,
  pipeLengthBetween,
} from "../../../../core/src/engines/fluid-networks/pipeLength.ts";
import { roundTo } from "../../../../core/src/protocol/math.ts";
import { nextIn, sameNumber } from "../../editing/offered.ts";
import type { DesignModel } from "../designModel.ts";
import { KindEditModel, type Selection } from "../kindEditModel.ts";

const sameLiquid = (a: FluidLiquid, b: FluidLiquid) => JSON.stringify(a) === JSON.stringify(b);

/**
 * What a learner does to a pipe network. The board shows the plan, x and y, or the network from the
 * side, x and the height z; `up` is what the board shows upwards.
 */
export class FluidEditModel extends KindEditModel<FluidDesign, FluidEditorOptions, "pipe"> {
  /** The inner diameter of new pipes in mm. */
  diameter: number | undefined;
  /** Metres between the places where new nodes may stand: the larger the network, the more. */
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
    this.fromSide = view === undefined && model.frozen ? isUpright(model.start) : view === "side";
  }

  // What there is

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

  /** The node at which a thing stands; a pipe stands at none. */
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

  // What is offered: the lesson's own value can always be had back

  diametersOf(pipe: string): number[] {
    return ascending(this.options.diameters, this.lessonPipe(pipe)?.diameter);
  }

  /** Only the lengths that reach from end to end. */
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
      [...this.model.start.nodes.map(({ z }) => z), ...(this.options.elevations ?? [])],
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

  /** The node from which the next pipe goes. */
  get pendingNode(): string | null {
    return this.pipeFrom !== null && this.node(this.pipeFrom) ? this.pipeFrom : null;
  }

  protected override dropPending(): boolean {
    const pending = this.pendingNode !== null;
    this.pipeFrom = null;
    return pending;
  }

  /**
   * Where a pipe from a node to a point of the board ends: at the node that stands there, else at a
   * new one on the grid. From the side a new node is as far back as the pipe's beginning, on the
   * plan as high.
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

  /** The length of a new pipe; none when no offered length reaches. */
  lengthBetween(a: FluidNode, b: FluidNode): number | undefined {
    const { lengths } = this.options;
    if (!lengths) return pipeLengthBetween(a, b);
    const distance = fluidNodeDistance(a, b);
    return lengths.find(length => length >= distance - 1e-9);
  }

  /** Begins a pipe at a node or ends it there. */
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

  /** A pipe to a place of the board. */
  layTo(from: string, x: number, up: number): boolean {
    const start = this.node(from);
    return start !== undefined && this.lay(from, this.endAt(start, x, up));
  }

  /** A pipe to a node; from a new one the next pipe goes on. */
  lay(from: string, end: FluidNode): boolean {
    const start = this.node(from);
    if (!start) return false;
    const { diameter } = this;
    const length = this.lengthBetween(start, end);
    if (length === undefined || diameter === undefined) {
      return this.refuse("no offered pipe reaches that far");
    }
    const isNew = !this.node(end.id);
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

  /** Everything whose id a new thing can't have. */
  private get taken() {
    return [this.design, this.model.start].flatMap(({ nodes, pipes, tanks, outlets }) => [
      nodes,
      pipes,
      tanks,
      outlets,
    ]);
  }

  // Pipes and what is fitted to them

  private onPipe(id: string, change: (pipe: FluidPipe) => void): boolean {
    return this.model.commit(copy => {
      const pipe = copy.pipes.find(one => one.id === id);
      if (pipe) change(pipe);
    });
  }

  /** New pipes will be as wide. */
  setDiameter(pipe: string, diameter: number): boolean {
    this.diameter = diameter;
    return this.onPipe(pipe, copy => {
      copy.diameter = diameter;
    });
  }

  setLength(pipe: string, length: number): boolean {
    return this.onPipe(pipe, copy => {
      copy.length = length;
    });
  }

  /** Opens the pipe's valve so far, or puts one there; without an opening takes it away. */
  setValve(pipe: string, opening: number | undefined): boolean {
    return this.onPipe(pipe, copy => {
      if (opening === undefined) delete copy.valve;
      // the lesson's valve has a passage of its own, which a new one must have too
      else copy.valve = { ...this.lessonPipe(pipe)?.valve, ...copy.valve, opening };
    });
  }

  /** Sets the pipe's pump to a pressure, or puts one there; without a pressure takes it away. */
  setPump(pipe: string, pressure: number | undefined): boolean {
    return this.onPipe(pipe, copy => {
      if (pressure !== undefined) {
        copy.pump = { pressure };
        return;
      }
      delete copy.pump;
      // only a pump may have turned the lesson's pipe round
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
    // where no lengths are offered, the learner's own pipes are as long as they must be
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

  /** Holds the node at the offered height next to that one. */
  dragMove(node: string, height: number): void {
    const z = nearest(this.heightsOf(node), height);
    if (this.node(node)?.z !== z) this.model.dragTo(copy => this.raise(copy, node, z));
  }

  private lessonTank(node: string): FluidTank | undefined {
    return this.model.start.tanks?.find(tank => tank.node === node);
  }

  /** Fills the node's tank so far, or puts one there; without a level takes it away. */
  setTank(node: string, level: number | undefined): boolean {
    if (level !== undefined && this.outletOn(node)) {
      return this.refuse("an outlet's node cannot get a tank");
    }
    return this.model.commit(copy => {
      const tanks = copy.tanks ?? [];
      const present = tanks.find(tank => tank.node === node);
      if (level === undefined) copy.tanks = tanks.filter(tank => tank !== present);
      else if (present) present.level = level;
      // the lesson's tank comes back as itself, as its tasks may ask for it
      else {
        const tank = this.lessonTank(node) ?? { id: this.nextId("t", ...this.taken), node };
        copy.tanks = [...tanks, { ...tank, level }];
      }
    });
  }

  // The liquid

  /** Fills everything with the next liquid that the lesson offers. */
  nextLiquid(): boolean {
    const next = nextIn(this.options.fluids ?? [], this.design.fluid, sameLiquid);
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
    // the learner's own nodes go with the last thing that needed them
    const needed = new Set([
      ...copy.pipes.flatMap(({ a, b }) => [a, b]),
      ...[...(copy.tanks ?? []), ...outlets].map(({ node }) => node),
    ]);
    copy.nodes = copy.nodes.filter(node => needed.has(node.id) || this.lessonNode(node.id));
  }
}

/** Whether all nodes stand in one line, at different heights: a plan would show them on top of each other. */
function isUpright({ nodes }: FluidDesign): boolean {
  const [first] = nodes;
  return nodes.every(({ y }) => y === first?.y) && nodes.some(({ z }) => z !== first?.z);
}

/** The values in order, each once, with one more. */
function ascending(offered: readonly number[] = [], own: number | undefined): number[] {
  if (offered.length === 0) return [];
  const values = own === undefined ? offered : [...offered, own];
  return [...values]
    .sort((a, b) => a - b)
    .filter((value, i, sorted) => i === 0 || !sameNumber(value, sorted[i - 1]!));
}

/** The value next to another; of two as near, the lower one. The list is in order. */
function nearest(values: readonly number[], wanted: number): number {
  return values.reduce(
    (best, value) => (Math.abs(value - wanted) < Math.abs(best - wanted) - 1e-9 ? value : best),
    values[0] ?? wanted,
  );
}
