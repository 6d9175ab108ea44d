import { nothing, render, svg } from "lit-html";
import {
  type BoardPoint,
  logicHalfExtents,
  logicPartSize,
  logicPortHeading,
  logicPortOffsets,
  logicPortPosition,
} from "../../../../core/src/builders/logic/geometry.ts";
import { logicGateTypes, logicPartPorts } from "../../../../core/src/builders/logic/offer.ts";
import { routeLogicWire } from "../../../../core/src/builders/logic/route.ts";
import type {
  LogicDesignWire,
  LogicPart,
  LogicPartType,
  LogicPortRef,
} from "../../../../core/src/lesson/builderTasks.ts";
import type { BoardEvent, BoardTarget, KeyboardStop } from "../../boards/boardTarget.ts";
import { BoardView, type DragKind, type Release } from "../../boards/boardView.ts";
import { type LogicEditModel, sameLogicPort } from "./logicEditModel.ts";
import { logicSymbol } from "./logicSymbols.ts";
import { wireJunctions } from "./wireJunctions.ts";

/**
 * Where the values on a board come from. A signal is named by a part, whose own value it then is, or
 * by "part.port"; an input port has the value of the output that drives it.
 */
export interface SignalReader {
  /** NaN when the value isn't known. */
  value(signal: string): number;
  /** The parts that the running circuit has. */
  known: ReadonlySet<string>;
  /** The parts that have just counted a clock edge. */
  flashes: ReadonlySet<string>;
}

export interface LogicBoardHooks {
  label(part: LogicPart): string;
  /** The word inside a gate. */
  symbol(part: LogicPart): string;
  onTapPort(port: LogicPortRef): void;
  /** The empty board was tapped while a palette entry is being placed. */
  onPlace(x: number, y: number): void;
  onTapPart(id: string): void;
  /** A press on a part that is held returns what ends it. */
  onPressPart(id: string): Release | undefined;
  /** A wire was drawn from a port to another, or to none. */
  onWireDrag(from: LogicPortRef, to: LogicPortRef | null): void;
  /** A way for the wire instead of the usual one. */
  route?(wire: LogicDesignWire): BoardPoint[];
}

/** A thing or place on the board, as automation names it. */
export type LogicBoardPlace =
  { port: LogicPortRef } | { part: string } | { wire: string } | { board: BoardPoint };

interface DrawnPart {
  part: LogicPart;
  type: LogicPartType;
}

/** How near to a port a pointer has to be, in px; on a part the part itself counts for more. */
const portReach = { touch: 28, pen: 20, mouse: 14, onPart: 10 };

const clamp = (value: number, low: number, high: number) => Math.min(Math.max(value, low), high);

/** The drawing of a logic circuit, on which it is built and its signals are seen. */
export class LogicBoardView extends BoardView {
  readonly model: LogicEditModel;
  private readonly hooks: LogicBoardHooks;
  private signals: SignalReader | null = null;
  private issues = { parts: new Set<string>(), ports: new Set<string>() };
  /** The wires' ways, until the design changes. */
  private readonly routes = new Map<string, BoardPoint[]>();
  /** The wire that is being drawn. */
  private band: { from: BoardPoint; to: BoardPoint } | null = null;
  private holding = false;
  private readonly stopListening: () => void;
  /** Pixels per board unit in the present view. */
  private scale = 1;

  /** `id` is the drawing's on the page, which may show several. */
  constructor(
    container: HTMLElement,
    model: LogicEditModel,
    hooks: LogicBoardHooks,
    id = "logicSvg",
  ) {
    super(container, {
      id,
      label: "logic circuit editor",
      layers: ["circuit"],
      board: () => [model.spec.board.width, model.spec.board.height],
    });
    this.model = model;
    this.hooks = hooks;
    this.stopListening = model.onChange(designChanged => {
      if (designChanged) this.routes.clear();
      this.render();
    });
    this.fit();
  }

  override destroy(): void {
    this.stopListening();
    super.destroy();
  }

  /** Marks the parts of a loop, and the inputs ("part.port") that lack a wire. */
  setIssues(parts: Iterable<string>, ports: Iterable<string>): void {
    this.issues = { parts: new Set(parts), ports: new Set(ports) };
    this.render();
  }

  setSignals(signals: SignalReader | null): void {
    this.signals = signals;
    this.draw();
  }

  route(wire: LogicDesignWire): BoardPoint[] {
    let points = this.routes.get(wire.id);
    if (!points) {
      const { design, offer } = this.model;
      points = this.hooks.route?.(wire) ?? routeLogicWire(design, offer, wire);
      this.routes.set(wire.id, points);
    }
    return points;
  }

  private parts(): DrawnPart[] {
    return this.model.design.parts.flatMap(part => {
      const type = this.model.typeOf(part.id);
      return type ? { part, type } : [];
    });
  }

  // Values

  /** The signal of a part or port; NaN when the running circuit doesn't have the part. */
  private signalOf(part: string, port?: string): number {
    if (!this.signals?.known.has(part)) return Number.NaN;
    return this.signals.value(port === undefined ? part : `${part}.${port}`);
  }

  private partValue({ part, type }: DrawnPart): number {
    return this.signalOf(part.id, logicGateTypes.includes(type) ? "y" : undefined);
  }

  /** What an output gives, or what the wire at an input brings. */
  private portValue(port: LogicPortRef): number {
    if (this.model.dirOf(port) === "out") return this.signalOf(port.part, port.port);
    const driver = this.model.driverOf(port);
    return driver ? this.wireValue(driver) : Number.NaN;
  }

  private wireValue({ from }: LogicDesignWire): number {
    return this.signalOf(from.part, from.port);
  }

  /** What every wire and part shows now: 1, 0 or null. */
  drawnStates() {
    const shown = (value: number) => (Number.isNaN(value) ? null : value);
    const { wires } = this.model.design;
    return {
      wires: Object.fromEntries(wires.map(wire => [wire.id, shown(this.wireValue(wire))])),
      parts: Object.fromEntries(
        this.parts().map(drawn => [drawn.part.id, shown(this.partValue(drawn))]),
      ),
    };
  }

  // Drawing

  override render(): void {
    this.scale = this.pxPerUnit();
    this.draw();
  }

  /** Runs on every tick, so it leaves the page's layout unasked. */
  private draw(): void {
    const [width, height] = this.boardSize;
    const parts = this.parts();
    const { wires } = this.model.design;
    const sheet = { x: -0.5, y: -0.5, width: width + 1, height: height + 1 };
    const { x, y, width: w, height: h } = sheet;
    render(
      svg`
        <rect class="board" data-kind="board" x=${x} y=${y} width=${w} height=${h} rx=".3" />
        <rect class="grid" x=${x} y=${y} width=${w} height=${h} fill=${this.gridFill} />
        ${wires.map(wire => this.drawWire(wire))}
        ${parts.map(drawn => this.drawJunctions(drawn))}
        ${parts.map(drawn => this.drawPart(drawn))}
        ${parts.map(drawn => this.drawLabel(drawn))}
        ${parts.map(drawn => this.drawPorts(drawn))}
        ${this.drawBand()}`,
      this.layers.get("circuit")!,
    );
  }

  private drawWire(wire: LogicDesignWire) {
    const { selected, reconnect } = this.model;
    const points = this.route(wire).join(" ");
    const cls = classes("lwire", bitClass(this.wireValue(wire)), {
      selected: selected?.kind === "wire" && selected.id === wire.id,
      moving: reconnect?.wire === wire.id,
    });
    const reach = clamp(18 / this.scale, 0.35, 0.7);
    return svg`<polyline class=${cls} data-wire=${wire.id} points=${points} />
      <polyline class="wire-hit" data-kind="wire" data-id=${wire.id} points=${points}
        stroke-width=${reach} />`;
  }

  private drawJunctions({ part, type }: DrawnPart) {
    return logicPartPorts(type, part).out.map(port => {
      const wires = this.model.wiresAt(portRef(part.id, port));
      const cls = classes("ljunction", bitClass(this.signalOf(part.id, port)));
      return wireJunctions(wires.map(wire => this.route(wire))).map(
        ([x, y]) => svg`<circle class=${cls} cx=${x} cy=${y} r=".13" />`,
      );
    });
  }

  private drawPart(drawn: DrawnPart) {
    const { part, type } = drawn;
    const { id, x, y, rot } = part;
    const { selected } = this.model;
    const [width, height] = logicPartSize(type, part);
    const value = this.partValue(drawn);
    const inputs = logicPartPorts(type, part).in;
    const round = type === "button" || type === "lamp" || type === "siren";
    const cls = classes(`lpart t-${type}`, bitClass(value), {
      selected: selected?.kind === "part" && selected.id === id,
      issue: this.issues.parts.has(id),
      flash: this.signals?.flashes.has(id),
      unknown: this.signals && !this.signals.known.has(id),
    });
    const leads = [...logicPortOffsets(type, part)].map(([port, [from, along]]) => {
      const edge = inputs.includes(port) ? -width / 2 : width / 2;
      const cls = classes("lead", bitClass(this.portValue(portRef(id, port))));
      return svg`<line class=${cls} x1=${from} x2=${edge} y1=${along} y2=${along} />`;
    });
    return svg`<g class=${cls} data-part-id=${id} transform="translate(${x} ${y}) rotate(${rot})">
      ${leads}
      <rect class="lbody" data-kind="part" data-id=${id} x=${-width / 2} y=${-height / 2}
        width=${width} height=${height} rx=${round ? 0.5 : 0.2} />
      ${logicSymbol(type, part, value, this.hooks.symbol(part))}
    </g>`;
  }

  /** A gate says what it is already; only one of several also needs its number. */
  private drawLabel({ part, type }: DrawnPart) {
    const label = this.hooks.label(part);
    if (label === "" || (logicGateTypes.includes(type) && !/\d/.test(label))) return nothing;
    const top = part.y - logicHalfExtents(type, part).y;
    const size = clamp(11 / this.scale, 0.45, 0.85);
    return svg`<text class="llabel" data-label-of=${part.id} x=${part.x} y=${top - (part.rot % 180 === 0 ? 0.2 : 0.45)}
      font-size=${size}>${label}</text>`;
  }

  private drawPorts({ part, type }: DrawnPart) {
    const ports = logicPartPorts(type, part);
    return [...ports.in, ...ports.out].map(port => {
      const ref = portRef(part.id, port);
      const output = ports.out.includes(port);
      const { pending } = this.model;
      const wires = this.model.wiresAt(ref);
      const value = this.portValue(ref);
      const chosen = sameLogicPort(pending, ref);
      const cls = classes(`lport ${output ? "out" : "in"}`, bitClass(value), {
        pending: chosen,
        target: pending && !output && wires.length === 0,
        wired: wires.length > 0,
        branch: output && wires.length > 1,
        loose: this.issues.ports.has(`${part.id}.${port}`),
      });
      const [x, y] = logicPortPosition(type, part, port);
      return svg`<circle class=${cls} data-port-of=${part.id} data-port=${port} cx=${x} cy=${y}
          r=${chosen ? 0.3 : 0.22} />
        ${output ? this.drawBadge({ part, type }, port, value) : nothing}`;
    });
  }

  /** The value beside an output, for those who can't go by the colours. */
  private drawBadge({ part, type }: DrawnPart, port: string, value: number) {
    const [x, y] = logicPortPosition(type, part, port);
    const [hx, hy] = logicPortHeading(type, part, port);
    const aside = hy === 0 ? [0, -0.3] : [0.35, 0.15];
    return svg`<text class=${classes("bit", bitClass(value))} data-badge="${part.id}.${port}"
      x=${x + hx / 2 + aside[0]!} y=${y + hy / 2 + aside[1]!}
      font-size=${clamp(12 / this.scale, 0.5, 0.8)}>${Number.isNaN(value) ? "" : value}</text>`;
  }

  private drawBand() {
    if (!this.band) return nothing;
    const [[x1, y1], [x2, y2]] = [this.band.from, this.band.to];
    return svg`<line class="band" x1=${x1} y1=${y1} x2=${x2} y2=${y2} />`;
  }

  // Pointing

  private positionOf({ part: id, port }: LogicPortRef): BoardPoint | undefined {
    const part = this.model.part(id);
    const type = this.model.typeOf(id);
    return part && type && logicPortPosition(type, part, port);
  }

  private allPorts(): LogicPortRef[] {
    return this.parts().flatMap(({ part, type }) => {
      const ports = logicPartPorts(type, part);
      return [...ports.in, ...ports.out].map(port => portRef(part.id, port));
    });
  }

  override pick(event: BoardEvent): BoardTarget {
    const target = super.pick(event);
    const reach = target.kind === "part" ? portReach.onPart : reachOf(event);
    const port = this.portNear(event.clientX, event.clientY, reach);
    return port ? { kind: "port", ...port } : target;
  }

  /** The port nearest to a point of the page, within a radius in px. */
  portNear(clientX: number, clientY: number, radius: number): LogicPortRef | null {
    let nearest: LogicPortRef | null = null;
    let least = radius;
    for (const port of this.allPorts()) {
      const { x, y } = this.toClient(...this.positionOf(port)!);
      const distance = Math.hypot(x - clientX, y - clientY);
      if (distance > least) continue;
      nearest = port;
      least = distance;
    }
    return nearest;
  }

  override extraStops(): KeyboardStop[] {
    return this.allPorts().map(port => {
      const [x, y] = this.positionOf(port)!;
      return { target: { kind: "port", ...port }, x, y };
    });
  }

  override press(target: BoardTarget): Release | undefined {
    const release = target.kind === "part" ? this.hooks.onPressPart(target.id ?? "") : undefined;
    if (!release) return undefined;
    this.holding = true;
    return () => {
      this.holding = false;
      release();
    };
  }

  override dragKind({ kind }: BoardTarget): DragKind | null {
    if (kind === "part") return this.holding || !this.model.allowed("move") ? null : "drag";
    if (kind !== "port") return "pan";
    return this.model.allowed("connect") && !this.model.reconnect ? "custom" : null;
  }

  override dragStart(target: BoardTarget, x: number, y: number): void {
    if (target.kind === "part") {
      this.model.beginDrag();
      this.model.select({ kind: "part", id: target.id ?? "" });
      return;
    }
    this.band = { from: this.positionOf(portOf(target)) ?? [x, y], to: [x, y] };
    this.render();
  }

  override dragMove(target: BoardTarget, x: number, y: number): void {
    if (target.kind === "part") this.model.dragTo(target.id ?? "", x, y);
    else if (this.band) {
      this.band.to = [x, y];
      this.render();
    }
  }

  override dragEnd(target: BoardTarget, event: BoardEvent | null): void {
    if (target.kind === "part") {
      this.model.endDrag();
      return;
    }
    this.band = null;
    this.render();
    if (!event) return;
    const end = this.portNear(event.clientX, event.clientY, reachOf(event));
    this.hooks.onWireDrag(portOf(target), end);
  }

  override tap(target: BoardTarget, event: BoardEvent): void {
    const { model, hooks } = this;
    const { kind, id = "" } = target;
    if (kind === "port") hooks.onTapPort(portOf(target));
    else if (kind === "part") hooks.onTapPart(id);
    else if (kind === "wire") {
      model.pending = null;
      model.select({ kind, id });
    } else if (model.placing !== null) {
      hooks.onPlace(...this.toBoard(event.clientX, event.clientY));
    } else {
      model.cancel();
      model.select(null);
    }
  }

  /** Where a thing is on the page. */
  screenOf(place: LogicBoardPlace): { x: number; y: number } | null {
    const point = this.pointOf(place);
    return point ? this.toClient(...point) : null;
  }

  private pointOf(place: LogicBoardPlace): BoardPoint | undefined {
    if ("board" in place) return place.board;
    if ("port" in place) return this.positionOf(place.port);
    if ("part" in place) {
      const part = this.model.part(place.part);
      return part && [part.x, part.y];
    }
    const wire = this.model.wire(place.wire);
    return wire && middleOfLongest(this.route(wire));
  }
}

const bitClass = (value: number) => (value === 1 ? "hi" : value === 0 ? "lo" : "");

function classes(base: string, bit: string, marks: Record<string, unknown> = {}): string {
  const set = Object.keys(marks).filter(name => marks[name]);
  return [base, ...set, bit].filter(Boolean).join(" ");
}

/** The names come from the parts themselves, whose lists of ports are plain texts. */
const portRef = (part: string, port: string) => ({ part, port }) as LogicPortRef;

const portOf = ({ part = "", port = "" }: BoardTarget) => portRef(part, port);

function reachOf({ pointerType }: BoardEvent): number {
  if (pointerType === "touch") return portReach.touch;
  return pointerType === "pen" ? portReach.pen : portReach.mouse;
}

function middleOfLongest(points: readonly BoardPoint[]): BoardPoint | undefined {
  let middle = points[0];
  let longest = 0;
  for (let i = 1; i < points.length; i++) {
    const [[x1, y1], [x2, y2]] = [points[i - 1]!, points[i]!];
    const length = Math.hypot(x2 - x1, y2 - y1);
    if (length <= longest) continue;
    longest = length;
    middle = [(x1 + x2) / 2, (y1 + y2) / 2];
  }
  return middle;
}
