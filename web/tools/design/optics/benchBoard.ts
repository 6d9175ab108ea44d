import { nothing, render, svg } from "lit-html";
import type {
  OpticsBlock,
  OpticsDesign,
  OpticsLens,
  OpticsMedium,
  OpticsSegment,
  OpticsSource,
} from "../../../../core/src/engines/optics/document.ts";
import {
  along,
  degreesPerRadian,
  directionOf,
  dot,
  mediumCorners,
  type Point,
  pointInPolygon,
  segmentEnds,
} from "../../../../core/src/engines/optics/geometry.ts";
import type { OpticsReport } from "../../../../core/src/engines/optics/readings.ts";
import type { OpticsMark, TracedRay } from "../../../../core/src/engines/optics/tracer.ts";
import { distanceToSegment } from "../../../../core/src/protocol/math.ts";
import type { BoardEvent, BoardTarget, KeyboardStop } from "../../boards/boardTarget.ts";
import type { DragKind, Release } from "../../boards/boardView.ts";
import type { Box } from "../../boards/boxes.ts";
import { drawEach } from "../../boards/drawEach.ts";
import { LabelRoom } from "../../boards/labelRoom.ts";
import { type BoardVoice, KindBoard } from "../kindBoard.ts";
import { sourceColours } from "./colours.ts";
import { lightOn } from "./light.ts";
import {
  anchorOf,
  type OpticsEditModel,
  type OpticsElement,
  type OpticsKind,
  opticsLists,
} from "./opticsEditModel.ts";
import { shownLight } from "./shownLight.ts";
import { degrees, hintKey } from "./texts.ts";

export interface BenchWords extends BoardVoice {
  /** The name written beside a thing. */
  label(kind: OpticsKind, id: string): string;
  length(centimetres: number): string;
}

const unit = 10; // cm of the bench in a board unit
const reach = { touch: 24, other: 12 }; // px around a thing
const textSize = 12; // px
const arc = 26; // px, the radius of an angle's arc

/** The kinds that are drawn as a line or a point, from the bottom to the top. */
const standing = ["mirror", "block", "screen", "lens", "source"] as const;

/**
 * The optical bench seen from above, with its light. The design's y axis points up, the board's
 * down.
 */
export class BenchBoard extends KindBoard<OpticsEditModel, OpticsReport> {
  private readonly words: BenchWords;
  /** The angle in degrees between the turned thing and the pointer that turns it. */
  private hold = 0;
  /** The event of the last press. */
  private pressed: BoardEvent | undefined;
  /** The end with the knob that is being dragged. The knob stays there during the drag. */
  private heldEnd: 1 | -1 | undefined;
  /** The bench to which the view was fitted last. */
  private framed: OpticsDesign["bench"] | undefined;

  constructor(container: HTMLElement, ed: OpticsEditModel, words: BenchWords, idPrefix: string) {
    const options = {
      id: `${idPrefix}opticsSvg`,
      label: "optical bench editor",
      layers: ["bench"],
      board: () => [ed.design.bench.width / unit, ed.design.bench.height / unit] as const,
      closest: 1,
    };
    super(container, options, ed, words);
    this.words = words;
    this.fit();
  }

  override fit(): void {
    const [width, height] = this.boardSize;
    this.framed = this.ed.design.bench;
    this.frame([0, 0, width, height], { top: 12, side: 22, bottom: 22 });
  }

  /**
   * Returns a step that is visible on the screen: the grid's, multiplied by 4 as often as
   * necessary.
   */
  override cursorStep(): number {
    let step = this.ed.grid / unit;
    while (step * this.scale < 14) step *= 4;
    return step;
  }

  private at([x, y]: Point): Point {
    return [x / unit, (this.ed.design.bench.height - y) / unit];
  }

  /** Whether the bench is so small that details are left out. */
  private get small(): boolean {
    return this.scale < 60;
  }

  private toBench(x: number, y: number): Point {
    return [x * unit, this.ed.design.bench.height - y * unit];
  }

  /** Converts pixels to centimetres of the bench. */
  private cm(pixels: number): number {
    return this.px(pixels) * unit;
  }

  // Pointing

  /**
   * Returns the nearest thing within a distance of a point. Of things on top of each other it is one
   * that can be moved, because a wall that stays would keep it from being taken.
   */
  private elementNear(point: Point, within: number): BoardTarget | undefined {
    let nearest: { kind: OpticsKind; id: string; distance: number } | undefined;
    for (const kind of standing) {
      for (const element of this.ed.design[opticsLists[kind]] ?? []) {
        const { id } = element;
        const distance = distanceTo(element, point);
        if (distance > within) continue;
        const nearer = (nearest?.distance ?? Number.POSITIVE_INFINITY) - distance;
        const beside = Math.abs(nearer) <= this.cm(1);
        const oneStays = beside && nearest && this.ed.canMove(id) !== this.ed.canMove(nearest.id);
        if (oneStays ? this.ed.canMove(id) : nearer >= 0) nearest = { kind, id, distance };
      }
    }
    return nearest && { kind: nearest.kind, id: nearest.id };
  }

  override pick(event: BoardEvent): BoardTarget {
    const point = this.toBench(...this.toBoard(event.clientX, event.clientY));
    const within = this.cm(event.pointerType === "touch" ? reach.touch : reach.other);
    const knob = this.knob();
    // with the keyboard, things are turned by a key, not by the knob
    const byHand = event.pointerId >= 0;
    const toKnob = knob ? Math.hypot(knob.x - point[0], knob.y - point[1]) : within + 1;
    if (byHand && toKnob <= within) {
      // a touch nearer to a neighbour than to the knob means the neighbour
      const neighbour = this.elementNear(point, toKnob);
      const own = !neighbour || this.ed.isSelected(neighbour.kind ?? "", neighbour.id ?? "");
      return own ? { kind: "turn" } : neighbour;
    }
    return this.elementNear(point, within) ?? super.pick(event);
  }

  override extraStops(): KeyboardStop[] {
    return standing.flatMap(kind =>
      (this.ed.design[opticsLists[kind]] ?? []).map(({ id, x, y }) => {
        const [boardX, boardY] = this.at([x, y]);
        return { target: { kind, id }, x: boardX, y: boardY };
      }),
    );
  }

  override dragKind({ kind, id = "" }: BoardTarget): DragKind | null {
    if (kind === "turn") return "custom";
    const held = kind !== undefined && kind !== "board" && this.ed.tool === "select";
    return held && this.ed.canMove(id) ? "drag" : "pan";
  }

  override pulledInVain({ kind = "board", id = "" }: BoardTarget): void {
    const { ed, words } = this;
    if (kind === "board" || ed.tool !== "select" || ed.model.frozen) return;
    // with the selection comes the handle by which it is turned
    if (ed.canTurn(kind, id)) ed.select({ kind, id });
    words.say(hintKey(ed, { kind, id }));
  }

  protected override grab({ kind = "", id = "" }: BoardTarget): Point | undefined {
    const element = this.ed.element(kind, id);
    return element && this.ed.beginMove(kind, id) ? this.at(anchorOf(element)) : undefined;
  }

  protected override carry({ kind = "", id = "" }: BoardTarget, x: number, y: number): void {
    this.ed.dragMove(kind, id, ...this.toBench(x, y));
  }

  /**
   * Returns the direction, in degrees, from the selected thing's middle to a point of the board.
   */
  private bearing(x: number, y: number): number {
    const [px, py] = this.toBench(x, y);
    const [cx, cy] = this.selectedElement ? anchorOf(this.selectedElement) : [0, 0];
    return Math.atan2(py - cy, px - cx) * degreesPerRadian;
  }

  override dragStart(target: BoardTarget, x: number, y: number): void {
    const { selected } = this.ed;
    if (target.kind !== "turn") {
      super.dragStart(target, x, y);
      return;
    }
    const knob = this.knob();
    if (!selected || !knob || !this.ed.beginTurn(selected.kind, selected.id)) return;
    this.heldEnd = knob.end;
    this.hold = this.bearing(x, y) - knob.angle;
  }

  override dragMove(target: BoardTarget, x: number, y: number, event: BoardEvent): void {
    const { selected } = this.ed;
    if (target.kind !== "turn") super.dragMove(target, x, y, event);
    else if (selected) {
      this.ed.dragTurn(selected.kind, selected.id, this.bearing(x, y) - this.hold);
    }
  }

  override dragEnd(target: BoardTarget, event: BoardEvent | null): void {
    this.heldEnd = undefined;
    super.dragEnd(target, event);
  }

  override press(target: BoardTarget, event: BoardEvent): Release | undefined {
    this.pressed = event;
    return super.press(target, event);
  }

  /**
   * Returns the steps by which a tap on the knob turns the thing: one, or as far as the pointer moved.
   * On a small bench a turn by one step is too short a movement to count as a drag.
   */
  private tappedSteps({ clientX, clientY }: BoardEvent): number {
    const { pressed = { clientX, clientY } } = this;
    if (Math.hypot(clientX - pressed.clientX, clientY - pressed.clientY) < 3) return 1;
    const bearing = (x: number, y: number) => this.bearing(...this.toBoard(x, y));
    const pulled = bearing(clientX, clientY) - bearing(pressed.clientX, pressed.clientY);
    const turn = ((pulled + 540) % 360) - 180;
    return Math.round(turn / this.ed.angleStep) || 1;
  }

  override tap({ kind = "", id = "" }: BoardTarget, event: BoardEvent): void {
    const { ed, words } = this;
    const { selected } = ed;
    if (ed.tool !== "select") {
      const point = this.toBench(...this.toBoard(event.clientX, event.clientY));
      const id = words.attempt(() => ed.placeAt(...point));
      if (id !== null && ed.selected) words.say(hintKey(ed, ed.selected));
    } else if (kind === "turn") {
      if (selected)
        words.attempt(() => ed.turn(selected.kind, selected.id, this.tappedSteps(event)));
    } else {
      ed.select(ed.element(kind, id) ? { kind, id } : null);
    }
  }

  private get selectedElement(): OpticsElement | undefined {
    const { selected } = this.ed;
    return selected ? this.ed.element(selected.kind, selected.id) : undefined;
  }

  /**
   * Returns the place of the knob that turns the selected thing: beyond an end that has space for
   * it.
   */
  private knob(): { x: number; y: number; end: 1 | -1; angle: number } | undefined {
    const { selected, design } = this.ed;
    const element = this.selectedElement;
    if (!selected || !element || "shape" in element) return undefined;
    if (!this.ed.canTurn(selected.kind, selected.id)) return undefined;
    const { width, height } = design.bench;
    const { x, y, angle } = element;
    const half = "length" in element ? element.length / 2 : this.cm(30);
    const away = (end: 1 | -1, beyond: number) =>
      along([x, y], directionOf(angle), end * (half + this.cm(beyond)));
    const onBench = ([px, py]: Point) => px >= 0 && py >= 0 && px <= width && py <= height;
    const ends = "length" in element ? ([1, -1] as const) : ([1] as const);
    const free = this.heldEnd ?? ends.find(one => onBench(away(one, 26)));
    const end = free ?? 1;
    const [knobX, knobY] = away(end, free === undefined ? 0 : 26);
    return { x: knobX, y: knobY, end, angle };
  }

  // Drawing

  /** The area for texts: the bench and the part of its margin without rulers. */
  private get roomForTexts(): Box {
    const [width, height] = this.boardSize;
    const edge = this.px(6);
    return { x0: -edge, y0: -edge, x1: width + this.px(20), y1: height + this.px(3) };
  }

  protected override draw(): void {
    const { vb, ed, framed } = this;
    const { design } = ed;
    const [width, height] = this.boardSize;
    // an author can change the size of the bench
    const resized =
      framed && (framed.width !== design.bench.width || framed.height !== design.bench.height);
    if (resized && this.untouched) {
      this.fit();
      return;
    }
    const report = shownLight(lightOn(design).report, this.voice.answersHidden);
    const { mirrors = [], lenses = [], blocks = [], screens = [], media = [] } = design;
    const labels = new LabelRoom(this.roomForTexts, [
      ...this.knobBox(),
      ...standing.flatMap(kind =>
        (design[opticsLists[kind]] ?? []).flatMap(one => this.solid(one)),
      ),
      ...this.lit(report.rays),
    ]);
    const angles = this.drawAngles(report, labels);
    render(
      svg`
        <rect class="paper" data-kind="board" x=${vb.x - vb.w} y=${vb.y - vb.h}
          width=${3 * vb.w} height=${3 * vb.h} />
        <rect class="bench" width=${width} height=${height} />
        ${this.drawArea()}
        ${this.drawGrid(width, height)}
        ${drawEach(media, medium => this.drawMedium(medium))}
        ${drawEach(lenses, lens => this.drawAxis(lens))}
        ${this.drawHalo()}
        ${drawEach(mirrors, mirror => this.drawLine("mirror", mirror))}
        ${drawEach(blocks, block => this.drawBlock(block))}
        ${drawEach(screens, screen => this.drawLine("screen", screen))}
        ${drawEach(lenses, lens => this.drawLens(lens))}
        ${design.sources.map(({ id }, i) => this.drawRays(id, i, report.rays))}
        ${design.sources.map((source, i) => this.drawSource(source, i))}
        ${angles}
        ${this.drawNames(labels)}
        ${this.drawKnob()}`,
      this.layers.get("bench")!,
    );
  }

  /**
   * Writes a text around a point. The size is set in pixels, because browsers space tiny letters
   * unevenly.
   */
  private write(cls: string, [x, y]: Point, size: number, text: string | number) {
    return svg`<text class=${cls} transform="translate(${x} ${y}) scale(${this.px(1)})"
      y=${0.35 * size} text-anchor="middle" font-size=${size}>${text}</text>`;
  }

  /** Draws lines every 10 cm, and rulers with as many numbers as fit. */
  private drawGrid(width: number, height: number) {
    const every = [1, 2, 5, 10, 20].find(step => step * this.scale >= 36) ?? 50;
    const steps = (size: number, step: number) =>
      Array.from({ length: Math.floor(size / step + 1e-6) + 1 }, (_, i) => i * step);
    const lines = [
      ...steps(width, 1).map(x => `M${x} 0V${height}`),
      ...steps(height, 1).map(y => `M0 ${height - y}H${width}`),
    ];
    return svg`<path class="bench-grid" d=${lines.join("")} />
      ${steps(width, every).map(x =>
        this.write(
          "ruler",
          [x, height + this.px(9)],
          10,
          x === 0 ? this.words.length(0) : x * unit,
        ),
      )}
      ${steps(height, every)
        .slice(1)
        .map(y => this.write("ruler", [-this.px(11), height - y], 10, y * unit))}`;
  }

  /** Draws the area for mirrors and lenses if the lesson limits it. */
  private drawArea() {
    const { area } = this.ed.options;
    if (!area || this.ed.model.frozen) return nothing;
    const [x0, y0, x1, y1] = area;
    const [x, y] = this.at([x0, y1]);
    return svg`<rect class="build-area" x=${x} y=${y} width=${(x1 - x0) / unit}
      height=${(y1 - y0) / unit} />`;
  }

  private drawMedium(medium: OpticsMedium) {
    const { id, material } = medium;
    const { color = [0.55, 0.75, 0.95] } =
      this.ed.design.materials?.find(one => one.id === material) ?? {};
    const cls = this.ed.isSelected("medium", id) ? "medium selected" : "medium";
    const corners = mediumCorners(medium).map(corner => this.at(corner).join());
    return svg`<polygon class=${cls} data-kind="medium" data-id=${id} points=${corners.join(" ")}
      fill="rgb(${color.map(share => Math.round(share * 255)).join()})" />`;
  }

  /** Returns the transform to a thing's own coordinates, whose x axis is the thing's direction. */
  private frameOf({ x, y, angle }: Pick<OpticsSegment, "x" | "y" | "angle">): string {
    return `translate(${this.at([x, y]).join(" ")}) rotate(${-angle})`;
  }

  private drawHalo() {
    const element = this.selectedElement;
    if (!element || "shape" in element) return nothing;
    const [from, to] =
      "length" in element
        ? [-element.length / 2 / unit, element.length / 2 / unit]
        : [-this.px(14), -this.px(2)];
    return svg`<line class="halo" transform=${this.frameOf(element)} x1=${from} x2=${to}
      stroke-width=${"length" in element ? 20 : 30} />`;
  }

  private drawLine(kind: "mirror" | "screen" | "block", segment: OpticsSegment) {
    const half = segment.length / 2 / unit;
    const thick = this.px(5);
    return svg`<g class=${kind} transform=${this.frameOf(segment)}>
      <rect x=${-half} y=${-thick / 2} width=${2 * half} height=${thick} />
      <line class="hit" x1=${-half} x2=${half} stroke-width="22" />
    </g>`;
  }

  private drawBlock(block: OpticsBlock) {
    const { gap = 0, length, x, y, angle } = block;
    if (gap <= 0) return this.drawLine("block", block);
    const piece = (length - gap) / 2;
    return [-1, 1].map(side => {
      const [px, py] = along([x, y], directionOf(angle), (side * (gap + piece)) / 2);
      return this.drawLine("block", { ...block, x: px, y: py, length: piece });
    });
  }

  /** Draws the axis of a lens with those of its focal points that lie on the bench. */
  private drawAxis(lens: OpticsLens) {
    const { width, height } = this.ed.design.bench;
    const focal = Math.abs(lens.focal);
    const across = directionOf(lens.angle + 90);
    const ends = [-1, 1].map(side => along([lens.x, lens.y], across, side * focal));
    const shown = ends.filter(([x, y]) => x >= 0 && y >= 0 && x <= width && y <= height);
    const [aside, below] = Math.abs(across[0]) > 0.5 ? [0, 11] : [10, 0];
    const lettered = !this.small || this.ed.isSelected("lens", lens.id);
    return shown.map(end => {
      const [[x, y], [middleX, middleY]] = [this.at(end), this.at([lens.x, lens.y])];
      return svg`<line class="axis" x1=${middleX} y1=${middleY} x2=${x} y2=${y} />
        <circle class="focus" cx=${x} cy=${y} r=${this.px(3)} />
        ${
          lettered
            ? this.write("focus-label", [x + this.px(aside), y + this.px(below)], 11, "F")
            : nothing
        }`;
    });
  }

  /**
   * Draws a converging lens thick in the middle and a diverging one thin, a strong lens more so.
   */
  private drawLens(lens: OpticsLens) {
    const half = lens.length / 2 / unit;
    const bulge = this.px(6 + 12 * Math.min(1, 10 / Math.abs(lens.focal)));
    const rim = bulge / 2 + this.px(1.5);
    const shape =
      lens.focal > 0
        ? `M${-half} 0Q0 ${bulge} ${half} 0Q0 ${-bulge} ${-half} 0Z`
        : `M${-half} ${-rim}Q0 ${rim - this.px(3)} ${half} ${-rim}V${rim}Q0 ${this.px(3) - rim} ${-half} ${rim}Z`;
    return svg`<g class="lens" transform=${this.frameOf(lens)}>
      <path d=${shape} />
      <line class="hit" x1=${-half} x2=${half} stroke-width="22" />
    </g>`;
  }

  private drawSource(source: OpticsSource, i: number) {
    const { type, width = 0 } = source;
    const half = Math.max(this.px(8), width / 2 / unit + this.px(3));
    const colour = colourOf(i);
    const body =
      type === "point"
        ? svg`<circle class="lamp" r=${this.px(8)} fill=${colour} />
            <circle class="glow" r=${this.px(3)} />`
        : svg`<rect class="lamp" x=${-this.px(18)} y=${-half} width=${this.px(20)}
            height=${2 * half} rx=${this.px(3)} fill=${colour} />`;
    return svg`<g class="source" transform=${this.frameOf(source)}>${body}</g>`;
  }

  /** Draws a source's rays with arrows, and the points at which they meet a screen. */
  private drawRays(source: string, i: number, all: readonly TracedRay[]) {
    const rays = all.filter(ray => ray.source === source);
    const lines: string[] = [];
    const arrows: string[] = [];
    for (const { points } of rays) {
      let from = this.at(points[0]!);
      lines.push(`M${place(from)}`);
      for (const [k, point] of points.slice(1).entries()) {
        const to = this.at(point);
        lines.push(`L${place(to)}`);
        const length = Math.hypot(to[0] - from[0], to[1] - from[1]);
        // a ray that goes to and fro between mirrors needs no further arrows
        if (k < 12 && length >= this.px(44)) arrows.push(this.arrow(from, to, length));
        from = to;
      }
    }
    const ends = rays.flatMap(({ end, points }) => (end === "screen" ? [points.at(-1)!] : []));
    const colour = colourOf(i);
    return svg`<path class=${rays.length > 7 ? "ray fine" : "ray"} data-source=${source}
        d=${lines.join("")} stroke=${colour} />
      <path class="ray-arrow" d=${arrows.join("")} fill=${colour} />
      ${ends.map(end => {
        const [x, y] = this.at(end);
        return svg`<circle class="hit-mark" cx=${x} cy=${y} r=${this.px(3)} fill=${colour} />`;
      })}`;
  }

  private arrow(from: Point, to: Point, length: number): string {
    const [dx, dy] = [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
    const [x, y] = [(from[0] + to[0]) / 2, (from[1] + to[1]) / 2];
    const [tip, wing] = this.small ? [this.px(6), this.px(3)] : [this.px(8), this.px(4)];
    const base = [x - dy * wing, y + dx * wing] as const;
    return `M${place([x + dx * tip, y + dy * tip])}L${place(base)}L${place([x + dy * wing, y - dx * wing])}Z`;
  }

  /**
   * Draws the normal where the first ray meets a thing that turns it, with the angles between it and the
   * ray before and after.
   */
  private drawAngles({ marks, rays }: OpticsReport, labels: LabelRoom) {
    const { mirrors = [], lenses = [], media = [] } = this.ed.design;
    const selected = this.ed.selected?.id;
    // the rays at a lens leave space for its angles only while it is selected, and the selected thing
    // comes first, so that its numbers find space
    const order = [...mirrors, ...media, ...lenses.filter(({ id }) => id === selected)]
      .filter(({ id }) => Object.hasOwn(marks, id))
      .sort((a, b) => Number(b.id === selected) - Number(a.id === selected));
    return drawEach(order.slice(0, this.small ? 1 : undefined), ({ id }) => {
      const mark = marks[id];
      const way = mark && wayThrough(mark, rays);
      // a ray along the normal has no angles
      if (!mark || !way || Math.max(mark.incidence, mark.outgoing) < 1) return nothing;
      const at: Point = [mark.x, mark.y];
      const normal: Point = [mark.nx, mark.ny];
      const [a, b] = [-1, 1].map(side => this.at(along(at, normal, side * this.cm(40))));
      const after: Point = dot(way.after, normal) > 0 ? normal : [-mark.nx, -mark.ny];
      return svg`<g class=${id === selected ? "angles on" : "angles"} data-of=${id}>
        <line class="normal" x1=${a![0]} y1=${a![1]} x2=${b![0]} y2=${b![1]} />
        ${this.drawAngle(at, normal, way.before, mark.incidence, labels)}
        ${this.drawAngle(at, after, way.after, mark.outgoing, labels)}
      </g>`;
    });
  }

  private drawAngle(at: Point, normal: Point, ray: Point, angle: number, labels: LabelRoom) {
    if (angle < 3) return nothing;
    const radius = this.cm(arc);
    const ends = [normal, ray].map(direction => this.at(along(at, direction, radius)));
    const counterClockwise = normal[0] * ray[1] - normal[1] * ray[0] > 0;
    const text = degrees(angle);
    const middle = bisector(normal, ray);
    const spots = [20, 34].map(beyond => this.at(along(at, middle, radius + this.cm(beyond))));
    const spot = labels.find(spots, this.px(6.6 * text.length), this.px(13), 0.4);
    const r = this.px(arc);
    return svg`<path class="arc" d="M${place(ends[0]!)}A${r} ${r} 0 0 ${counterClockwise ? 0 : 1} ${place(ends[1]!)}" />
      ${spot ? this.write("angle answer", spot, textSize, text) : nothing}`;
  }

  /** Returns half the length of a thing in centimetres, and its direction. */
  private extent(element: OpticsSegment | OpticsSource): { half: number; line: Point } {
    if ("length" in element) return { half: element.length / 2, line: directionOf(element.angle) };
    const half = Math.max((element.width ?? 0) / 2, this.cm(8));
    return { half, line: directionOf(element.angle + 90) };
  }

  /** Returns small boxes along a line of the bench, which texts should not cover. */
  private alongLine(from: Point, to: Point, every: number, size: number): Box[] {
    const [[ax, ay], [bx, by]] = [this.at(from), this.at(to)];
    const count = Math.min(12, Math.ceil(Math.hypot(bx - ax, by - ay) / every));
    return Array.from({ length: count + 1 }, (_, i) => {
      const share = count === 0 ? 0 : i / count;
      const [x, y] = [ax + (bx - ax) * share, ay + (by - ay) * share];
      return { x0: x - size, y0: y - size, x1: x + size, y1: y + size };
    });
  }

  /** Returns the ends of the line that a thing covers. */
  private body(element: OpticsSegment | OpticsSource): [from: Point, to: Point] {
    const { half, line } = this.extent(element);
    const { x, y, angle } = element;
    // a lamp's box is drawn behind the point from which it shines
    const middle = along([x, y], directionOf(angle), "length" in element ? 0 : -this.cm(8));
    return [along(middle, line, -half), along(middle, line, half)];
  }

  private solid(element: OpticsSegment | OpticsSource): Box[] {
    const [from, to] = this.body(element);
    return this.alongLine(from, to, this.px(14), this.px("length" in element ? 5 : 9));
  }

  /** Returns such boxes for a few of the rays. */
  private lit(rays: readonly TracedRay[]): Box[] {
    const every = Math.ceil(rays.length / 10);
    return rays
      .filter((_, i) => i % every === 0)
      .flatMap(({ points }) =>
        points
          .slice(1, 5)
          .flatMap((to, i) => this.alongLine(points[i]!, to, this.px(12), this.px(3))),
      );
  }

  /**
   * Writes the names of all things where they cover nothing. A name is left out if it would be cut off,
   * or if it would be nearer to another thing than to its own.
   */
  private drawNames(labels: LabelRoom) {
    const { design } = this.ed;
    const bodies = new Map(
      standing.flatMap(kind =>
        (design[opticsLists[kind]] ?? []).map(one => [one.id, this.body(one)] as const),
      ),
    );
    const named = (kind: OpticsKind, id: string, spots: (width: number) => Point[]) => {
      const text = this.words.label(kind, id);
      const width = this.px(0.64 * textSize * text.length);
      const places = spots(width);
      const spot = places.length > 0 && labels.find(places, width, this.px(textSize + 1));
      if (!spot) return nothing;
      return this.write("name", spot, textSize, text);
    };
    const beside = (element: OpticsSegment | OpticsSource) => (width: number) => {
      const [x, y] = this.at([element.x, element.y]);
      const { half: reaches, line } = this.extent(element);
      const half = reaches / unit;
      const [cos, sin] = line;
      const [endX, endY] = [Math.abs(cos) * half, Math.abs(sin) * half];
      const lamp = !("length" in element);
      const [aside, above] = [width / 2 + this.px(lamp ? 22 : 10), endY + this.px(lamp ? 18 : 13)];
      const flush = width / 2 - this.px(10);
      const beyond = [1, -1].map((end): Point => {
        const [right, down] = [end * cos, -end * sin];
        return [x + right * (half + width / 2 + this.px(12)), y + down * (half + this.px(18))];
      });
      const around: Point[] = [
        [x, y - above],
        [x, y + above],
        [x + flush, y - above],
        [x - flush, y - above],
        [x + aside, y - endY + this.px(6)],
        [x - aside, y - endY + this.px(6)],
        [x + aside, y + endY - this.px(6)],
        [x - aside, y + endY - this.px(6)],
        [x + endX / 2, y - this.px(18)],
        [x - endX / 2, y + this.px(18)],
        [x + flush, y + above],
        [x - flush, y + above],
      ];
      // above the middle of a long slanting line, a name would be too far from it
      const slanting = Math.min(endX, endY) > this.px(40);
      const spots = slanting ? [...beyond, ...around] : [...around, ...(lamp ? [] : beyond)];
      return spots.filter(spot => this.tellsOf(element.id, spot, width, bodies));
    };
    return [
      ...standing.map(kind => {
        const things: readonly (OpticsSegment | OpticsSource)[] = design[opticsLists[kind]] ?? [];
        return drawEach(things, one => named(kind, one.id, beside(one)));
      }),
      drawEach(design.media ?? [], medium =>
        named("medium", medium.id, () =>
          spotsInside(mediumCorners(medium)).map(spot => this.at(spot)),
        ),
      ),
    ];
  }

  /** Whether a name at a spot is fully visible and nearest to its own thing. */
  private tellsOf(
    id: string,
    [x, y]: Point,
    width: number,
    bodies: ReadonlyMap<string, readonly [from: Point, to: Point]>,
  ): boolean {
    const { x0, y0, x1, y1 } = this.roomForTexts;
    // the estimated width is slightly too large
    const [halfWidth, halfHeight] = [width / 2 - this.px(6), this.px(textSize / 2 - 2)];
    if (x - halfWidth < x0 || x + halfWidth > x1) return false;
    if (y - halfHeight < y0 || y + halfHeight > y1) return false;
    const letters = [-0.4, 0, 0.4].map(share => this.toBench(x + share * width, y));
    const gap = ([from, to]: readonly [Point, Point]) => {
      let least = Number.POSITIVE_INFINITY;
      for (const letter of letters) least = Math.min(least, distanceToSegment(letter, from, to));
      return least;
    };
    const own = bodies.get(id);
    const clear = own ? 1.25 * gap(own) : 0;
    const [[left], [middle, height]] = [letters[0]!, letters[1]!];
    const reach = clear + Math.abs(middle - left);
    for (const [other, body] of bodies) {
      // skips distant things before the exact distance is computed
      const [[ax, ay], [bx, by]] = body;
      if (Math.min(ax, bx) - middle > reach || middle - Math.max(ax, bx) > reach) continue;
      if (Math.min(ay, by) - height > clear || height - Math.max(ay, by) > clear) continue;
      if (other !== id && gap(body) <= clear) return false;
    }
    return true;
  }

  private knobBox(): Box[] {
    const knob = this.knob();
    if (!knob) return [];
    const [[x, y], size] = [this.at([knob.x, knob.y]), this.px(13)];
    return [{ x0: x - size, y0: y - size, x1: x + size, y1: y + size }];
  }

  private drawKnob() {
    const knob = this.knob();
    const element = this.selectedElement;
    if (!knob || !element) return nothing;
    const [[x, y], [middleX, middleY]] = [this.at([knob.x, knob.y]), this.at(anchorOf(element))];
    const above = this.px(y - this.vb.y > this.px(34) ? -21 : 21);
    return svg`<g class="turn-knob">
      <line x1=${middleX} y1=${middleY} x2=${x} y2=${y} />
      <circle cx=${x} cy=${y} r=${this.px(11)} />
      <path transform="translate(${x} ${y}) scale(${this.px(1)})"
        d="M4.6 2.2A5 5 0 1 1 4.6-2.2M5.2-5.6V-1.8H1.4" />
      ${
        this.heldEnd === undefined || "shape" in element
          ? nothing
          : this.write("angle", [x, y + above], 15, degrees(shownAngle(element)))
      }
    </g>`;
  }

  override pointOf(target: BoardTarget): { x: number; y: number } | null {
    // the place is given in the design's coordinates, whose y axis points up
    if (target.kind === "board") {
      return this.toClient(...this.at([Number(target.x), Number(target.y)]));
    }
    if (target.kind === "turn") {
      const knob = this.knob();
      return knob ? this.toClient(...this.at([knob.x, knob.y])) : null;
    }
    return super.pointOf(target);
  }

  /** Reads from the drawing what it shows, for the automation hook. */
  drawn() {
    const texts = (selector: string) =>
      [...this.root.querySelectorAll(selector)].map(({ textContent }) => textContent);
    return {
      hits: this.root.querySelectorAll(".hit-mark").length,
      angles: texts(".angle"),
      names: texts(".name"),
    };
  }
}

/**
 * The angle to show. A line looks the same after half a turn, so its angle is given from 0 to 180
 * degrees.
 */
export const shownAngle = (element: OpticsSegment | OpticsSource): number =>
  "length" in element ? ((element.angle % 180) + 180) % 180 : element.angle;

const colourOf = (source: number) => sourceColours[source % sourceColours.length];

/** Writes a point for the data of a path, with four decimals, which is finer than a pixel. */
const place = ([x, y]: Point) => `${Math.round(x * 1e4) / 1e4} ${Math.round(y * 1e4) / 1e4}`;

/** Returns the distance in centimetres from a point to a thing. */
function distanceTo(element: OpticsSegment | OpticsSource, point: Point): number {
  if (!("length" in element)) return Math.hypot(element.x - point[0], element.y - point[1]);
  const [from, to] = segmentEnds(element);
  return distanceToSegment(point, from, to);
}

/** Returns points inside a medium for its name. */
function spotsInside(corners: readonly Point[]): Point[] {
  const mean = (axis: 0 | 1) =>
    corners.reduce((sum, corner) => sum + corner[axis], 0) / corners.length;
  const between = ([ax, ay]: Point, [bx, by]: Point, share: number): Point => [
    ax + (bx - ax) * share,
    ay + (by - ay) * share,
  ];
  const middle: Point = [mean(0), mean(1)];
  const spots = [
    ...corners.map(corner => between(middle, corner, 0.7)),
    middle,
    ...corners.map((corner, i) => between(corner, corners.at(-1 - i)!, 0.5)),
  ].filter(spot => pointInPolygon(spot, corners));
  return spots.length > 0 ? spots : [middle];
}

/** Returns the directions from a mark back along its ray and onwards. */
function wayThrough({ x, y }: OpticsMark, rays: readonly TracedRay[]) {
  for (const { points } of rays) {
    const i = points.findIndex(([px, py]) => px === x && py === y);
    const [from, to] = [points[i - 1], points[i + 1]];
    if (i > 0 && from && to) return { before: unitTo(from, x, y), after: unitTo(to, x, y) };
  }
  return undefined;
}

function unitTo([px, py]: Point, x: number, y: number): Point {
  const length = Math.hypot(px - x, py - y) || 1;
  return [(px - x) / length, (py - y) / length];
}

function bisector([ax, ay]: Point, [bx, by]: Point): Point {
  const length = Math.hypot(ax + bx, ay + by) || 1;
  return [(ax + bx) / length, (ay + by) / length];
}
