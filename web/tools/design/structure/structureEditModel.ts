import { insideArea } from "../../../../core/src/engines/editRules.ts";
import {
  type StructureDesign,
  type StructureLoad,
  type StructureMember,
  type StructureNode,
  type SupportType,
  structureLists,
  type TrussList,
} from "../../../../core/src/engines/structures/document.ts";
import type {
  StructureEditorOptions,
  StructureOperation,
} from "../../../../core/src/engines/structures/editing.ts";
import { roundTo } from "../../../../core/src/protocol/math.ts";
import { type Refusal, refusal } from "../../../../core/src/protocol/refusal.ts";
import { nextIn, sameNumber, withOwn } from "../../editing/offered.ts";
import type { DesignModel } from "../designModel.ts";
import { KindEditModel, type Selection } from "../kindEditModel.ts";

export type StructureTool = "node" | "bar" | "support" | "load";
type OfferedLoad = Pick<StructureLoad, "fx" | "fy">;

const toolOperations: Readonly<Record<StructureTool, StructureOperation>> = {
  node: "add_node",
  bar: "add_member",
  support: "support",
  load: "load",
};

const sameLoad = (a: OfferedLoad, b: OfferedLoad) =>
  sameNumber(a.fx, b.fx) && sameNumber(a.fy, b.fy);

/** The operations on a truss. Places are in metres with y up. */
export class StructureEditModel extends KindEditModel<
  StructureDesign,
  StructureEditorOptions,
  StructureTool
> {
  private chosenMaterial: string;
  /** The cross-section of new bars in mm². */
  area: number;
  private barFrom: string | null = null;

  constructor(model: DesignModel<StructureDesign, StructureEditorOptions>) {
    super(model);
    this.chosenMaterial = this.materials[0] ?? "";
    this.area = this.options.areas?.[0] ?? model.start.members[0]?.area ?? 100;
  }

  protected override has({ kind, id }: Selection): boolean {
    return (kind === "node" ? this.node(id) : this.member(id)) !== undefined;
  }

  node(id: string): StructureNode | undefined {
    return this.design.nodes.find(node => node.id === id);
  }

  member(id: string): StructureMember | undefined {
    return this.design.members.find(member => member.id === id);
  }

  /** The materials that new bars may have. */
  get materials(): readonly string[] {
    return this.options.materials ?? this.model.start.materials.map(({ id }) => id);
  }

  /** The material of new bars. */
  get material(): string {
    const { materials, chosenMaterial } = this;
    return materials.includes(chosenMaterial) ? chosenMaterial : (materials[0] ?? "");
  }

  set material(material: string) {
    this.chosenMaterial = material;
  }

  /** The cross-sections that new bars may have. */
  get areas(): readonly number[] {
    return this.options.areas ?? [];
  }

  materialsOf(member: string): readonly string[] {
    return withOwn(this.materials, this.lessonMember(member)?.material);
  }

  areasOf(member: string): readonly number[] {
    return withOwn(this.areas, this.lessonMember(member)?.area);
  }

  private lessonMember(id: string): StructureMember | undefined {
    return this.model.start.members.find(member => member.id === id);
  }

  get grid(): number {
    return this.options.grid ?? 0.5;
  }

  offers(tool: StructureTool): boolean {
    return this.allowed(toolOperations[tool]);
  }

  override setTool(tool: StructureTool | "select"): void {
    if (tool === "select" || this.offers(tool)) super.setTool(tool);
  }

  /** The node from which the next bar goes. */
  get pendingNode(): string | null {
    return this.barFrom !== null && this.node(this.barFrom) ? this.barFrom : null;
  }

  protected override dropPending(): boolean {
    const pending = this.pendingNode !== null;
    this.barFrom = null;
    return pending;
  }

  isFixed(id: string): boolean {
    return this.options.fixedNodes?.includes(id) ?? false;
  }

  canMove(id: string): boolean {
    return this.allowed("move_node") && !this.isFixed(id);
  }

  override get canRemove(): boolean {
    const { selected } = this;
    if (selected?.kind !== "node") return super.canRemove;
    const spare = this.design.nodes.length > structureLists.nodes.least;
    return super.canRemove && spare && !this.isFixed(selected.id);
  }

  protected override whyKept(thing: Selection): Refusal {
    const { kind, id } = thing;
    return kind === "node" && this.isFixed(id)
      ? refusal(`node '${id}' cannot be removed`, { reason: "fixedNode", node: id })
      : super.whyKept(thing);
  }

  /** Rounds a point to the grid. A point not far outside the building area is moved into it. */
  private snap(x: number, y: number, notFar = 1.5 * this.grid): [x: number, y: number] {
    const { grid } = this;
    const [x0, y0, x1, y1] = this.options.area ?? [
      Number.NEGATIVE_INFINITY,
      Number.NEGATIVE_INFINITY,
      Number.POSITIVE_INFINITY,
      Number.POSITIVE_INFINITY,
    ];
    const on = (value: number, low: number, high: number) => {
      const snapped = Math.round(value / grid) * grid;
      const inside = Math.min(Math.max(snapped, low), high);
      return roundTo(Math.abs(value - inside) <= notFar ? inside : snapped, 6);
    };
    return [on(x, x0, x1), on(y, y0, y1)];
  }

  private nodeAt(x: number, y: number, except?: string): StructureNode | undefined {
    return this.design.nodes.find(
      node => node.id !== except && sameNumber(node.x, x) && sameNumber(node.y, y),
    );
  }

  private nodesFit(): boolean {
    return this.hasRoom("nodes", this.design.nodes, structureLists.nodes.most);
  }

  private barsFit(): boolean {
    return this.hasRoom("members", this.design.members, structureLists.members.most);
  }

  private newNodeId(): string {
    return this.nextId("n", this.design.nodes, this.model.start.nodes);
  }

  private newMember(a: string, b: string): StructureMember {
    const { material, area } = this;
    const id = this.nextId("m", this.design.members, this.model.start.members);
    return { id, a, b, material, area };
  }

  /** The new node's id, or null when it was refused. */
  addNode(x: number, y: number): string | null {
    const [nodeX, nodeY] = this.snap(x, y);
    if (this.nodeAt(nodeX, nodeY)) {
      this.refuse(refusal("there is already a node there", "takenPlace"));
      return null;
    }
    if (!this.nodesFit()) return null;
    const id = this.newNodeId();
    const kept = this.model.commit(copy => {
      copy.nodes.push({ id, x: nodeX, y: nodeY });
    });
    return kept ? id : null;
  }

  /** Begins a bar at a node or ends it there. */
  tapNodeForBar(id: string): "first" | "same" | "added" | "refused" {
    const from = this.pendingNode;
    if (from === null || from === id) {
      this.barFrom = from === null ? id : null;
      this.model.emit();
      return from === null ? "first" : "same";
    }
    return this.join(from, id) ? "added" : "refused";
  }

  join(from: string, to: string): boolean {
    if (!this.barsFit()) return false;
    const member = this.newMember(from, to);
    const kept = this.model.commit(copy => {
      copy.members.push(member);
    });
    if (!kept) return false;
    this.barFrom = null;
    this.hold({ kind: "member", id: member.id });
    return true;
  }

  /**
   * Adds a bar to a new node, or to the node that is already there. The next bar begins at a new
   * node.
   */
  barToPoint(from: string, x: number, y: number): boolean {
    const [nodeX, nodeY] = this.snap(x, y);
    const there = this.nodeAt(nodeX, nodeY);
    if (there) return there.id !== from && this.join(from, there.id);
    if (!this.allowed("add_node")) {
      return this.refuse(refusal("adding nodes is not part of this task", "noNewNodes"));
    }
    if (!this.nodesFit() || !this.barsFit()) return false;
    const id = this.newNodeId();
    const member = this.newMember(from, id);
    const kept = this.model.commit(copy => {
      copy.nodes.push({ id, x: nodeX, y: nodeY });
      copy.members.push(member);
    });
    if (!kept) return false;
    this.barFrom = id;
    this.hold({ kind: "member", id: member.id });
    return true;
  }

  supportOf(node: string): SupportType | undefined {
    return this.design.supports.find(support => support.node === node)?.type;
  }

  loadOf(node: string): StructureLoad | undefined {
    return this.design.loads.find(load => load.node === node);
  }

  setSupport(node: string, type: SupportType | undefined): boolean {
    return this.model.commit(copy => {
      copy.supports = copy.supports.filter(support => support.node !== node);
      if (type) copy.supports.push({ node, type });
    });
  }

  /** Changes to the next support that the lesson offers; after the last one there is none. */
  cycleSupport(node: string): boolean {
    const types = [undefined, ...(this.options.supportTypes ?? [])];
    return this.setSupport(node, nextIn(types, this.supportOf(node)));
  }

  setLoad(node: string, load: OfferedLoad | undefined): boolean {
    return this.model.commit(copy => {
      // drops loads of 0 N too: they do nothing, and the task's rules may refuse them
      copy.loads = copy.loads.filter(({ node: at, fx, fy }) => at !== node && (fx || fy));
      if (load) copy.loads.push({ node, fx: load.fx, fy: load.fy });
    });
  }

  /** Changes to the next load that the lesson offers; after the last one there is none. */
  cycleLoad(node: string): boolean {
    const offered = this.options.loads ?? [];
    const present = this.loadOf(node);
    const at = present ? offered.findIndex(load => sameLoad(load, present)) : -1;
    return this.setLoad(node, offered[at + 1]);
  }

  setMember(id: string, change: Partial<Pick<StructureMember, "material" | "area">>): boolean {
    return this.model.commit(copy => {
      const member = copy.members.find(one => one.id === id);
      if (member) Object.assign(member, change);
    });
  }

  protected override remove(copy: StructureDesign, { kind, id }: Selection): void {
    if (kind === "member") {
      copy.members = copy.members.filter(member => member.id !== id);
      return;
    }
    const kept: Required<Pick<StructureDesign, TrussList>> = {
      nodes: copy.nodes.filter(node => node.id !== id),
      members: copy.members.filter(({ a, b }) => a !== id && b !== id),
      supports: copy.supports.filter(({ node }) => node !== id),
      loads: copy.loads.filter(({ node }) => node !== id),
    };
    Object.assign(copy, kept);
  }

  beginMove(id: string): boolean {
    if (!this.canMove(id) || !this.model.beginDrag()) return false;
    this.hold({ kind: "node", id });
    return true;
  }

  /**
   * A node can't be moved onto another: they would look joined without being so. One in the building
   * area stays there, and so in view.
   */
  dragMove(id: string, x: number, y: number): void {
    const present = this.node(id);
    if (!present) return;
    const { area } = this.options;
    // an author makes the area by where the nodes are
    const kept = area && !this.model.author && insideArea(area, present.x, present.y);
    const [nodeX, nodeY] = this.snap(x, y, kept ? Number.POSITIVE_INFINITY : undefined);
    if (present.x === nodeX && present.y === nodeY) return;
    if (this.nodeAt(nodeX, nodeY, id)) return;
    this.model.dragTo(copy => {
      const node = copy.nodes.find(one => one.id === id);
      if (node) Object.assign(node, { x: nodeX, y: nodeY });
    });
  }
}
