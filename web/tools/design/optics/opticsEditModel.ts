import type { Area } from "../../../../core/src/engines/designKind.ts";
import {
  type OpticsBlock,
  type OpticsDesign,
  type OpticsKind,
  type OpticsLens,
  type OpticsMedium,
  type OpticsSegment,
  type OpticsSource,
  opticsElementLists,
  opticsListOf,
  opticsLists,
} from "../../../../core/src/engines/optics/document.ts";
import type {
  OpticsEditorOptions,
  OpticsOperation,
} from "../../../../core/src/engines/optics/editing.ts";
import {
  mediumCorners,
  type Point,
  segmentEnds,
} from "../../../../core/src/engines/optics/geometry.ts";
import { roundTo } from "../../../../core/src/protocol/math.ts";
import { type Refusal, refusal } from "../../../../core/src/protocol/refusal.ts";
import { KindEditModel, type Selection } from "../kindEditModel.ts";

export type OpticsTool = "mirror" | "lens";
export type OpticsElement = OpticsSource | OpticsSegment | OpticsLens | OpticsBlock | OpticsMedium;

const isOpticsKind = (kind: string): kind is OpticsKind => Object.hasOwn(opticsListOf, kind);

const toolOperations: Readonly<Record<OpticsTool, OpticsOperation>> = {
  mirror: "add_mirror",
  lens: "add_lens",
};

/** Returns a thing by its kind and id, or undefined if the design no longer has it. */
export function findElement(
  design: OpticsDesign,
  kind: string,
  id: string,
): OpticsElement | undefined {
  const list: readonly OpticsElement[] = (isOpticsKind(kind) && design[opticsListOf[kind]]) || [];
  return list.find(element => element.id === id);
}

/** Returns the point that gives a thing's place: its middle, or the first corner of a medium. */
export const anchorOf = (element: OpticsElement): Point =>
  "points" in element ? (element.points[0] ?? [0, 0]) : [element.x, element.y];

function cornersOf(element: OpticsElement): readonly Point[] {
  if ("shape" in element) return mediumCorners(element);
  return "length" in element ? segmentEnds(element) : [anchorOf(element)];
}

function place(element: OpticsElement, [x, y]: Point): void {
  if (!("points" in element)) {
    Object.assign(element, { x, y });
    return;
  }
  const [fromX, fromY] = anchorOf(element);
  element.points = element.points.map(([cornerX, cornerY]) => [
    roundTo(cornerX + x - fromX, 6),
    roundTo(cornerY + y - fromY, 6),
  ]);
}

/** Brings an angle into the range from -180 (included) to 180. */
const turned = (angle: number) => roundTo(((((angle + 180) % 360) + 360) % 360) - 180, 6);

/** The operations on an optical bench. Places are in centimetres with y up, angles in degrees. */
export class OpticsEditModel extends KindEditModel<OpticsDesign, OpticsEditorOptions, OpticsTool> {
  protected override has({ kind, id }: Selection): boolean {
    return this.element(kind, id) !== undefined;
  }

  element(kind: string, id: string): OpticsElement | undefined {
    return findElement(this.design, kind, id);
  }

  get grid(): number {
    return this.options.grid ?? 1;
  }

  get angleStep(): number {
    return this.options.angleStep ?? 5;
  }

  /** The materials offered for media. */
  get materials(): readonly string[] {
    return this.options.materials ?? [];
  }

  /** The focal lengths offered for lenses. */
  get focals(): readonly number[] {
    return this.options.focals ?? [];
  }

  offers(tool: OpticsTool): boolean {
    return this.allowed(toolOperations[tool]);
  }

  override setTool(tool: OpticsTool | "select"): void {
    if (tool === "select" || this.offers(tool)) super.setTool(tool);
  }

  private isFixed(id: string): boolean {
    return this.options.fixed?.includes(id) ?? false;
  }

  canMove(id: string): boolean {
    return this.allowed("move") && !this.isFixed(id);
  }

  canTurn(kind: string, id: string): boolean {
    return kind !== "medium" && this.allowed("rotate") && !this.isFixed(id);
  }

  override get canRemove(): boolean {
    const { selected } = this;
    const removable = selected?.kind === "mirror" || selected?.kind === "lens";
    return removable && super.canRemove && !this.isFixed(selected.id);
  }

  protected override whyKept({ id }: Selection): Refusal {
    return refusal(`'${id}' cannot be removed`, "fixed");
  }

  protected override remove(copy: OpticsDesign, { kind, id }: Selection): void {
    const others = ({ id: other }: OpticsSegment) => other !== id;
    if (kind === "mirror") copy.mirrors = copy.mirrors?.filter(others) ?? [];
    else copy.lenses = copy.lenses?.filter(others) ?? [];
  }

  private change(
    kind: string,
    id: string,
    edit: (element: OpticsElement, copy: OpticsDesign) => void,
  ): boolean {
    return this.model.commit(copy => {
      const element = findElement(copy, kind, id);
      if (element) edit(element, copy);
    });
  }

  /** Returns the area for things of a kind. The lesson may limit the area of mirrors and lenses. */
  private area(kind = ""): Area {
    const { width, height } = this.design.bench;
    const { area } = this.options;
    return area && Object.hasOwn(toolOperations, kind) ? area : [0, 0, width, height];
  }

  /**
   * Returns the nearest place on the grid that is in the area and keeps the whole thing on the
   * bench.
   */
  private snap(element: OpticsElement, [x, y]: Point, [x0, y0, x1, y1]: Area): Point {
    const { grid, design } = this;
    const { width, height } = design.bench;
    const anchor = anchorOf(element);
    const corners = cornersOf(element);
    const on = (axis: 0 | 1, value: number, size: number, from: number, to: number) => {
      const reach = corners.map(corner => corner[axis] - anchor[axis]);
      const low = Math.ceil(Math.max(from, -Math.min(...reach)) / grid - 1e-6);
      const high = Math.floor(Math.min(to, size - Math.max(...reach)) / grid + 1e-6);
      // there is no space to move it in this direction
      if (low > high) return anchor[axis];
      return roundTo(Math.min(Math.max(Math.round(value / grid), low), high) * grid, 6);
    };
    return [on(0, x, width, x0, x1), on(1, y, height, y0, y1)];
  }

  beginMove(kind: string, id: string): boolean {
    if (!this.canMove(id) || !this.model.beginDrag()) return false;
    this.hold({ kind, id });
    return true;
  }

  /** Moves the dragged thing to the allowed place nearest to a point. */
  dragMove(kind: string, id: string, x: number, y: number): void {
    const present = this.element(kind, id);
    if (!present) return;
    const to = this.snap(present, [x, y], this.area(kind));
    const [fromX, fromY] = anchorOf(present);
    if (to[0] === fromX && to[1] === fromY) return;
    this.model.dragTo(copy => {
      const element = findElement(copy, kind, id);
      if (element) place(element, to);
    });
  }

  /** Moves a thing by steps of the grid. */
  nudge(kind: string, id: string, right: number, up: number): boolean {
    if (!this.canMove(id)) return false;
    return this.change(kind, id, element => {
      const [x, y] = anchorOf(element);
      place(element, [roundTo(x + right * this.grid, 6), roundTo(y + up * this.grid, 6)]);
    });
  }

  beginTurn(kind: string, id: string): boolean {
    return this.canTurn(kind, id) && this.model.beginDrag();
  }

  /** Turns the dragged thing to the nearest step, unless it would leave the bench. */
  dragTurn(kind: string, id: string, angle: number): void {
    const present = this.element(kind, id);
    const to = turned(Math.round(angle / this.angleStep) * this.angleStep);
    if (!present || "shape" in present || present.angle === to) return;
    const { width, height } = this.design.bench;
    const stays = cornersOf({ ...present, angle: to }).every(
      ([x, y]) => x > -1e-9 && y > -1e-9 && x < width + 1e-9 && y < height + 1e-9,
    );
    if (!stays) return;
    this.model.dragTo(copy => {
      Object.assign(findElement(copy, kind, id) ?? {}, { angle: to });
    });
  }

  /** Turns a thing by steps; positive steps turn it counter-clockwise. */
  turn(kind: string, id: string, steps: number): boolean {
    if (!this.canTurn(kind, id)) return false;
    return this.change(kind, id, element => {
      if ("shape" in element) return;
      element.angle = turned(element.angle + steps * this.angleStep);
    });
  }

  setMaterial(id: string, material: string): boolean {
    return this.change("medium", id, medium => Object.assign(medium, { material }));
  }

  setFocal(id: string, focal: number): boolean {
    return this.change("lens", id, lens => Object.assign(lens, { focal }));
  }

  /**
   * Adds a mirror or a lens, depending on the tool, and returns its id, or null if it was refused.
   */
  placeAt(x: number, y: number): string | null {
    const { tool, options, design } = this;
    if (tool === "select") return null;
    const list = opticsListOf[tool];
    if (!this.hasRoom(list, design[list] ?? [], opticsLists[list].most)) return null;
    const taken = opticsElementLists.flatMap(list => [design[list], this.model.start[list]]);
    const id = this.nextId(tool === "mirror" ? "m" : "l", ...taken);
    const [length = 10] = (tool === "mirror" ? options.mirrorLengths : options.lensLengths) ?? [];
    const element: OpticsSegment = { id, x, y, angle: 90, length };
    // a tap far outside the area keeps its place, so that the rules refuse it
    const near = [this.area(tool), this.area()]
      .map(area => this.snap(element, [x, y], area))
      .find(([nearX, nearY]) => Math.hypot(nearX - x, nearY - y) <= length);
    if (near) place(element, near);
    const kept = this.model.commit(copy => {
      if (tool === "mirror") copy.mirrors = [...(copy.mirrors ?? []), element];
      else copy.lenses = [...(copy.lenses ?? []), { ...element, focal: this.focals[0] ?? 20 }];
    });
    if (!kept) return null;
    this.setTool("select");
    this.select({ kind: tool, id });
    return id;
  }
}
