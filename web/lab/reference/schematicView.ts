import { nothing, render, svg } from "lit-html";
import type { BoardTarget } from "../../tools/boards/boardTarget.ts";
import { BoardView, type DragKind } from "../../tools/boards/boardView.ts";
import type { Box } from "../../tools/boards/boxes.ts";
import { circuitSymbol } from "../../tools/builders/circuit/circuitSymbols.ts";
import { zeroThreshold } from "../../tools/texts/quantity.ts";
import type { SchematicLayout, SchematicPart } from "./circuitLayout.ts";
import {
  drawLabel,
  type Label,
  type LabelLine,
  placeLabels,
  placesAroundPoint,
  placesBesidePart,
} from "./schematicLabels.ts";
import { type Cell, extent } from "./wireRouting.ts";

/** The values of a run that a diagram shows, by the ids of the circuit. */
export interface SchematicRunValues {
  /** Volts. */
  nodes: ReadonlyMap<string, number>;
  components: ReadonlyMap<string, { current: number; power: number }>;
}

/** A diagram calls these each time it is drawn. */
export interface SchematicHooks {
  name(kind: "part" | "node", id: string): string;
  /** The part's own value, such as its resistance; empty when it has none. */
  value(part: SchematicPart): string;
  closed(part: SchematicPart): boolean;
  quantity(value: number, unit: string): string;
  measuredNodes(): readonly string[];
}

const unit = 0.5; // board units to a cell of the layout
const labelGap = 0.25; // board units from a symbol to its labels
const usualScale = 45; // px to a board unit; in a larger drawing the labels and lines grow as well
const lowStage = 300; // px
const edge = 6; // px that labels keep from the edge of the drawing
/** Amperes. This much leaks through the resistors that hold a node between open switches. */
const noCurrent = 1e-9;

/** A circuit diagram that can be looked at from near and far. Its labels keep their size. */
export class SchematicView extends BoardView {
  readonly layout: SchematicLayout;
  private readonly measuredParts: ReadonlySet<string>;
  private readonly hooks: SchematicHooks;
  private run: SchematicRunValues | undefined;

  /** `measuredParts` are the components whose results the lesson shows. */
  constructor(
    container: HTMLElement,
    layout: SchematicLayout,
    hooks: SchematicHooks,
    measuredParts: ReadonlySet<string>,
  ) {
    const [width, height] = layout.size;
    super(container, {
      id: "schemeSvg",
      label: "circuit diagram",
      layers: ["diagram"],
      board: () => [(width - 1) * unit, (height - 1) * unit],
    });
    this.layout = layout;
    this.hooks = hooks;
    this.measuredParts = measuredParts;
    this.describe = ({ kind, id }) => (kind === "part" && id ? hooks.name("part", id) : "");
    this.fit();
  }

  setRun(run: SchematicRunValues | undefined): void {
    this.run = run;
    this.render();
  }

  override dragKind(): DragKind {
    return "pan";
  }

  override tap(_target: BoardTarget): void {}

  override fit(): void {
    this.show(this.frame());
  }

  /** The whole diagram with room for its labels; on a low stage they find theirs beside it. */
  private frame() {
    const margin = this.root.clientHeight < lowStage ? 1.2 : 2.2;
    const { parts, wires } = this.layout;
    const ends = parts.flatMap(({ ends }) => ends);
    const corners = wires.flatMap(({ runs }) =>
      runs.flatMap(([x1, y1, x2, y2]): Cell[] => [
        [x1, y1],
        [x2, y2],
      ]),
    );
    const { x0, y0, x1, y1 } = extent([...ends, ...corners]);
    return {
      x: x0 * unit - margin,
      y: y0 * unit - margin,
      w: (x1 - x0) * unit + 2 * margin,
      h: (y1 - y0) * unit + 2 * margin,
    };
  }

  /** Where labels are seen while the whole diagram is. */
  private room(px: number): Box {
    const { x, y, w, h } = this.framing(this.frame());
    const { clientWidth, clientHeight } = this.root;
    // the drawing's shape differs from the screen's, and what is left over shows as well
    const scale = Math.min(clientWidth / w, clientHeight / h);
    const [spareX, spareY] =
      scale > 0 ? [(clientWidth / scale - w) / 2, (clientHeight / scale - h) / 2] : [0, 0];
    return {
      x0: x - spareX + edge * px,
      y0: y - spareY + edge * px,
      x1: x + w + spareX - edge * px,
      y1: y + h + spareY - (this.clearance() + edge) * px,
    };
  }

  override render(): void {
    const scale = this.pxPerUnit();
    const growth = Math.min(Math.max(scale / usualScale, 1), 1.5);
    this.root.style.setProperty("--line-scale", growth.toFixed(2));
    const px = growth / scale; // the size of a pixel in board units, for labels and lines
    const { parts, wires, dots } = this.layout;
    const runs = wires.flatMap(({ net, runs }) =>
      runs.map(run => ({
        net,
        at: run.map(cell => cell * unit) as [number, number, number, number],
      })),
    );
    const taken = runs.map(({ at: [x1, y1, x2, y2] }) =>
      grown({ x0: x1, y0: y1, x1: x2, y1: y2 }, 3 * px),
    );
    taken.push(...parts.filter(({ body }) => body).map(bodyBox));
    const arrows = parts.flatMap(part => this.arrow(part, px) ?? []);
    // an arrow has its room before the run, or labels would make way for it at Start
    taken.push(...arrows.map(({ x, y, reach }) => grown({ x0: x, y0: y, x1: x, y1: y }, reach)));
    const labels = [
      ...this.hooks.measuredNodes().flatMap(id => this.nodeLabel(id, px) ?? []),
      ...parts.flatMap(part => this.partLabel(part, px) ?? []),
    ];

    render(
      svg`
        ${runs.map(({ net, at: [x1, y1, x2, y2] }) => svg`<line class="s-wire" data-net=${net} x1=${x1} y1=${y1} x2=${x2} y2=${y2} />`)}
        ${parts.map(part => this.part(part))}
        ${dots.map(([x, y]) => svg`<circle class="s-dot" cx=${x * unit} cy=${y * unit} r=${Math.max(0.1, 3.5 * px)} />`)}
        ${arrows.filter(({ flows }) => flows).map(({ path }) => svg`<path class="s-arrow answer" d=${path} />`)}
        ${placeLabels(labels, taken, this.room(px), getComputedStyle(this.root).fontFamily).map(drawLabel)}`,
      this.layers.get("diagram")!,
    );
  }

  private part(part: SchematicPart) {
    const { id, type, ends, axis } = part;
    const { x, y, half } = placeOf(part);
    const upright = axis === "v";
    const along = upright ? 1 : 0;
    const state = {
      half,
      upright,
      forward: ends[0][along] <= ends[1][along],
      closed: this.hooks.closed(part),
      glow: this.glow(part),
    };
    return svg`<g class="s-part" data-kind="part" data-id=${id}
        transform="translate(${x} ${y})${upright ? " rotate(90)" : ""}">
      <rect class="s-hit" x=${-half} y="-.8" width=${2 * half} height="1.6" />
      ${type === "wire" ? nothing : circuitSymbol(part, state)}
    </g>`;
  }

  /** How bright a lamp is beside the brightest one. */
  private glow({ id }: SchematicPart): number {
    const power = (part: string) => this.run?.components.get(part)?.power ?? 0;
    const lamps = this.layout.parts.filter(({ look }) => look === "lamp");
    const brightest = Math.max(0, ...lamps.map(lamp => power(lamp.id)));
    return brightest >= zeroThreshold("W") ? Math.max(0, power(id)) / brightest : 0;
  }

  /** The direction of the current through a part, on the longer of its leads. */
  private arrow(part: SchematicPart, px: number) {
    const current = this.run?.components.get(part.id)?.current ?? 0;
    if (!this.isNamed(part)) return undefined;
    const flows = Math.abs(current) > noCurrent;
    const { x, y, half } = placeOf(part);
    const { axis, ends, type, body } = part;
    const along = axis === "h" ? 0 : 1;
    // inside a source the current goes from the second port to the first
    const onwards = (!flows || current > 0) === (type !== "voltage-source");
    const way = Math.sign(ends[1][along] - ends[0][along]) * (onwards ? 1 : -1);
    const [before, after] = body ? body.map(end => this.leadFrom(part, end) * unit) : [0, 0];
    const [ahead, behind] = way > 0 ? [after!, before!] : [before!, after!];
    const lead = Math.max(ahead, behind);
    const off = body ? (half + Math.min(lead / 2, 14 * px)) * (ahead === lead ? way : -way) : 0;
    const [cx, cy] = axis === "h" ? [x + off, y] : [x, y + off];
    const [long, wide] = [way * 7 * px, 5.5 * px];
    const corners = [
      [long, 0],
      [-long, wide],
      [-long, -wide],
    ].map(([u = 0, v = 0]) => (axis === "h" ? `${cx + u} ${cy + v}` : `${cx + v} ${cy + u}`));
    return { flows, x: cx, y: cy, reach: 7 * px, path: `M${corners.join("L")}Z` };
  }

  /** How many cells of straight wire lead away from an end of a symbol, up to the next junction. */
  private leadFrom({ axis, body }: SchematicPart, end: Cell): number {
    const along = axis === "h" ? 0 : 1;
    const across = 1 - along;
    const outwards = end === body?.[0] ? -1 : 1;
    const stops = this.layout.wires.flatMap(({ runs }) =>
      runs
        .filter(run => run[across] === end[across] && run[across + 2] === end[across])
        .filter(run => run[along]! <= end[along]! && run[along + 2]! >= end[along]!)
        .map(run => run[outwards > 0 ? along + 2 : along]!),
    );
    const junctions = this.layout.dots.filter(dot => dot[across] === end[across]);
    const distances = [...stops, ...junctions.map(dot => dot[along]!)]
      .map(stop => (stop - end[along]!) * outwards)
      .filter(distance => distance > 0);
    return distances.length > 0 ? Math.min(...distances) : 0;
  }

  /** A wire has no name of its own unless the lesson measures it. */
  private isNamed({ id, type }: SchematicPart): boolean {
    return type !== "wire" || this.measuredParts.has(id);
  }

  private labelLines(part: SchematicPart): LabelLine[] {
    if (!this.isNamed(part)) return [];
    const lines = [{ text: this.hooks.name("part", part.id), cls: "s-name" }];
    const value = part.type === "wire" ? "" : this.hooks.value(part);
    if (value !== "") lines.push({ text: value, cls: "s-value" });
    const result = this.run?.components.get(part.id);
    if (result) lines.push(this.resultLine(result.current));
    return lines;
  }

  private resultLine(current: number): LabelLine {
    return { text: this.hooks.quantity(Math.abs(current), "A"), cls: "s-result answer" };
  }

  private partLabel(part: SchematicPart, px: number): Label | undefined {
    const lines = this.labelLines(part);
    if (lines.length === 0) return undefined;
    const { x, y, half } = placeOf(part);
    const spot = { x, y, half, aside: reachOf(part) + labelGap, axis: part.axis };
    const awaited = this.run ? undefined : this.resultLine(0.888);
    return { lines, awaited, middle: x, places: (w, h) => placesBesidePart(spot, w, h), px };
  }

  private nodeLabel(id: string, px: number): Label | undefined {
    const anchor = this.layout.nodeAt.get(id);
    if (!anchor) return undefined;
    const text = this.hooks.name("node", id);
    const volts = this.run?.nodes.get(id);
    const result = volts === undefined ? "" : ` ${this.hooks.quantity(volts, "V")}`;
    const [x, y] = [anchor[0] * unit, anchor[1] * unit];
    const places = (w: number, h: number) => placesAroundPoint(x, y, 6 * px, w, h);
    return { lines: [{ text, cls: "s-name", result }], places, px };
  }
}

/** The middle of a part and half its length. */
function placeOf({ ends, body = ends }: SchematicPart) {
  const [[ax, ay], [bx, by]] = body;
  const half = (Math.abs(bx - ax) + Math.abs(by - ay)) / 2;
  return { x: ((ax + bx) / 2) * unit, y: ((ay + by) / 2) * unit, half: half * unit };
}

/** How far a symbol reaches on either side of its middle line, in board units. */
const reachOf = ({ type, look }: SchematicPart) =>
  type === "wire" ? 0 : type === "resistor" && look === "plain" ? 0.3 : 0.8;

function bodyBox(part: SchematicPart): Box {
  const { x, y, half } = placeOf(part);
  const reach = reachOf(part);
  const [rx, ry] = part.axis === "h" ? [half, reach] : [reach, half];
  return { x0: x - rx, y0: y - ry, x1: x + rx, y1: y + ry };
}

const grown = ({ x0, y0, x1, y1 }: Box, by: number): Box => ({
  x0: x0 - by,
  y0: y0 - by,
  x1: x1 + by,
  y1: y1 + by,
});
