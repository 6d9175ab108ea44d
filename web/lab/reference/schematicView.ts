import { nothing, render, svg } from "lit-html";
import {
  type BoardTarget,
  BoardView,
  type Box,
  chooseLabelBox,
  type DragKind,
} from "../../tools/index.ts";
import type { SchematicLayout, SchematicPart } from "./circuitLayout.ts";
import { partSymbol } from "./schematicSymbols.ts";
import { type Cell, extent } from "./wireRouting.ts";

/** What a diagram shows of a run, by the ids of the circuit. */
export interface SchematicRunValues {
  /** Volts. */
  nodes: ReadonlyMap<string, number>;
  components: ReadonlyMap<string, { current: number; power: number }>;
}

/** What a diagram asks of its owner each time it is drawn. */
export interface SchematicHooks {
  name(kind: "part" | "node", id: string): string;
  /** The part's own value, such as its resistance; empty when it has none. */
  value(part: SchematicPart): string;
  closed(part: SchematicPart): boolean;
  quantity(value: number, unit: string): string;
  measuredNodes(): readonly string[];
}

interface LabelLine {
  text: string;
  cls: string;
}

interface PartLabel {
  part: SchematicPart;
  lines: LabelLine[];
}

const unit = 0.5; // board units to a cell of the layout
const margin = 2.2; // board units around the diagram, for labels
const labelGap = 0.85; // board units from a part's middle line to its labels
const bodyReach = 0.8; // board units that a symbol takes on either side of its middle line
const fontSize = 13; // px
const lineHeight = 16; // px
const edge = 6; // px that labels keep from the edge of the drawing
const noCurrent = 1e-12; // amperes

/** A circuit diagram that can be looked at from near and far. Its labels keep their size. */
export class SchematicView extends BoardView {
  readonly layout: SchematicLayout;
  private readonly measuredParts: ReadonlySet<string>;
  private readonly hooks: SchematicHooks;
  private run: SchematicRunValues | undefined;
  private readonly ruler = document.createElement("canvas").getContext("2d");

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

  /** The whole diagram with room for its labels. */
  private frame() {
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
    const px = 1 / this.pxPerUnit(); // a pixel of the screen in board units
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
    taken.push(...arrows.map(({ x, y, reach }) => grown({ x0: x, y0: y, x1: x, y1: y }, reach)));
    const room = this.room(px);
    // the longest labels choose first
    const labels = parts
      .map(part => ({ part, lines: this.labelLines(part) }))
      .filter(({ lines }) => lines.length > 0)
      .sort((a, b) => b.lines.length - a.lines.length)
      .map(label => this.partLabel(label, taken, room, px));
    const nodes = this.hooks.measuredNodes().map(id => this.nodeLabel(id, taken, room, px));

    render(
      svg`
        ${runs.map(({ net, at: [x1, y1, x2, y2] }) => svg`<line class="s-wire" data-net=${net} x1=${x1} y1=${y1} x2=${x2} y2=${y2} />`)}
        ${parts.map(part => this.part(part))}
        ${dots.map(([x, y]) => svg`<circle class="s-dot" cx=${x * unit} cy=${y * unit} r=${Math.max(0.17, 4 * px)} />`)}
        ${arrows.map(({ path }) => svg`<path class="s-arrow answer" d=${path} />`)}
        ${labels}
        ${nodes}`,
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
      ${type === "wire" ? nothing : partSymbol(part, state)}
    </g>`;
  }

  /** How bright a lamp is beside the brightest one. */
  private glow({ id }: SchematicPart): number {
    const power = (part: string) => this.run?.components.get(part)?.power ?? 0;
    const lamps = this.layout.parts.filter(({ look }) => look === "lamp");
    const brightest = Math.max(0, ...lamps.map(lamp => power(lamp.id)));
    return brightest > 0 ? Math.max(0, power(id)) / brightest : 0;
  }

  /** The direction of the current through a part, drawn behind its symbol. */
  private arrow(part: SchematicPart, px: number) {
    const current = this.run?.components.get(part.id)?.current ?? 0;
    if (Math.abs(current) <= noCurrent || !this.isNamed(part)) return undefined;
    const { x, y, half } = placeOf(part);
    const { axis, ends, type, body } = part;
    const along = axis === "h" ? 0 : 1;
    // inside a source the current goes from the second port to the first
    const onwards = current > 0 === (type !== "voltage-source");
    const way = Math.sign(ends[1][along] - ends[0][along]) * (onwards ? 1 : -1);
    const [dx, dy] = axis === "h" ? [way, 0] : [0, way];
    const [long, wide] = [Math.max(0.3, 7 * px), Math.max(0.2, 5 * px)];
    const off = body ? half + long : 0;
    const [cx, cy] = [x + dx * off, y + dy * off];
    const corner = (ahead: number, aside: number) =>
      `${cx + dx * ahead - dy * aside} ${cy + dy * ahead + dx * aside}`;
    const path = `M${corner(long, 0)}L${corner(-long, wide)}L${corner(-long, -wide)}Z`;
    return { x: cx, y: cy, reach: long, path };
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
    if (result) {
      const text = this.hooks.quantity(Math.abs(result.current), "A");
      lines.push({ text, cls: "s-result answer" });
    }
    return lines;
  }

  private partLabel({ part, lines }: PartLabel, taken: Box[], room: Box, px: number) {
    const width = Math.max(...lines.map(({ text }) => this.textWidth(text))) * px;
    const height = lines.length * lineHeight * px;
    const places = labelPlaces(part, width, height);
    const box = places[chooseLabelBox(places, taken, room)]!;
    taken.push(box);
    return lines.map(
      ({ text, cls }, i) => svg`<text class=${cls} x=${box.x0}
        y=${box.y0 + (i + 0.8) * lineHeight * px} font-size=${fontSize * px}>${text}</text>`,
    );
  }

  private nodeLabel(id: string, taken: Box[], room: Box, px: number) {
    const anchor = this.layout.nodeAt.get(id);
    if (!anchor) return nothing;
    const name = this.hooks.name("node", id);
    const volts = this.run?.nodes.get(id);
    const result = volts === undefined ? "" : ` ${this.hooks.quantity(volts, "V")}`;
    const [x, y] = [anchor[0] * unit, anchor[1] * unit];
    const [w, h, off] = [this.textWidth(name + result) * px, lineHeight * px, 6 * px];
    const places = [
      boxAt(x + off, y - off - h, w, h),
      boxAt(x - off - w, y - off - h, w, h),
      boxAt(x + off, y + off, w, h),
      boxAt(x - off - w, y + off, w, h),
    ];
    const box = places[chooseLabelBox(places, taken, room)]!;
    taken.push(box);
    return svg`<text class="s-name" data-node=${id} x=${box.x0} y=${box.y0 + 0.8 * h}
      font-size=${fontSize * px}>${name}<tspan class="s-result answer">${result}</tspan></text>`;
  }

  /** In pixels, as bold as a label may be. */
  private textWidth(text: string): number {
    if (!this.ruler) return text.length * 0.56 * fontSize;
    this.ruler.font = `600 ${fontSize}px ${getComputedStyle(this.root).fontFamily}`;
    return this.ruler.measureText(text).width;
  }
}

/** The middle of a part and half its length. */
function placeOf({ ends, body = ends }: SchematicPart) {
  const [[ax, ay], [bx, by]] = body;
  const half = (Math.abs(bx - ax) + Math.abs(by - ay)) / 2;
  return { x: ((ax + bx) / 2) * unit, y: ((ay + by) / 2) * unit, half: half * unit };
}

function bodyBox(part: SchematicPart): Box {
  const { x, y, half } = placeOf(part);
  const [rx, ry] = part.axis === "h" ? [half, bodyReach] : [bodyReach, half];
  return { x0: x - rx, y0: y - ry, x1: x + rx, y1: y + ry };
}

const boxAt = (x: number, y: number, w: number, h: number): Box => ({
  x0: x,
  y0: y,
  x1: x + w,
  y1: y + h,
});

const grown = ({ x0, y0, x1, y1 }: Box, by: number): Box => ({
  x0: x0 - by,
  y0: y0 - by,
  x1: x1 + by,
  y1: y1 + by,
});

/** Where a part's label may stand, the best place first. */
function labelPlaces(part: SchematicPart, w: number, h: number): Box[] {
  const { x, y, half } = placeOf(part);
  const [above, below] = [y - labelGap - h, y + labelGap];
  const [left, right] = [x - labelGap - w, x + labelGap];
  const [end, start] = [half + labelGap, -half - labelGap];
  const places: [number, number][] =
    part.axis === "h"
      ? [
          [x - w / 2, above],
          [x - w / 2, below],
          [x + end, y - h / 2],
          [x + start - w, y - h / 2],
          [x - half, below],
          [x + half - w, below],
          [x - half, above],
          [x + half - w, above],
        ]
      : [
          [right, y - h / 2],
          [left, y - h / 2],
          [x - w / 2, y + start - h],
          [x - w / 2, y + end],
          [right, y - half],
          [right, y + half - h],
          [left, y - half],
          [left, y + half - h],
        ];
  return places.map(([px, py]) => boxAt(px, py, w, h));
}
