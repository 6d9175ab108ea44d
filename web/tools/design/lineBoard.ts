import { nothing, svg } from "lit-html";
import type { BoardEvent, BoardTarget } from "../boards/boardTarget.ts";
import type { BoardOptions } from "../boards/boardView.ts";
import { type BoardVoice, KindBoard } from "./kindBoard.ts";
import type { KindEditModel } from "./kindEditModel.ts";

type Point = readonly [x: number, y: number];

/** The line that is being drawn, from a thing to where the pointer is. */
interface Band {
  from: string;
  to: Point;
  /** The thing that it has reached. */
  onto?: string | undefined;
}

/**
 * A drawing of things with lines between them: a line is drawn by a drag from one to the other, or by
 * a tap on each.
 */
export abstract class LineBoard<
  Ed extends KindEditModel = KindEditModel,
  Report = unknown,
> extends KindBoard<Ed, Report> {
  protected band: Band | null = null;

  constructor(container: HTMLElement, options: BoardOptions, ed: Ed, voice: BoardVoice) {
    super(container, options, ed, voice);
    this.root.addEventListener("pointermove", event => this.hover(event));
    this.root.addEventListener("pointerleave", () => this.stretch(null));
  }

  /** Whether the tool in hand draws lines. */
  protected abstract get drawsLines(): boolean;

  /** The thing that was tapped first. */
  protected abstract get begunAt(): string | null;

  /** The thing at which a line begins that is drawn from a target. */
  protected startOf({ id }: BoardTarget): string | undefined {
    return id;
  }

  /** A drag has drawn a line from one thing to wherever the event is. */
  protected abstract endLine(from: string, event: BoardEvent): void;

  protected reach(from: string, event: BoardEvent): void {
    this.stretch({ from, to: this.toBoard(event.clientX, event.clientY) });
  }

  protected stretch(band: Band | null): void {
    if (!band && !this.band) return;
    this.band = band;
    this.drawSoon();
  }

  /** With a mouse, the line that was begun follows the pointer between its two taps. */
  private hover(event: PointerEvent): void {
    if (event.pointerType !== "mouse" || event.buttons !== 0) return;
    const from = this.begunAt;
    if (from !== null) this.reach(from, event);
    else this.stretch(null);
  }

  override dragStart(target: BoardTarget, x: number, y: number): void {
    if (!this.drawsLines) super.dragStart(target, x, y);
  }

  override dragMove(target: BoardTarget, x: number, y: number, event: BoardEvent): void {
    const from = this.startOf(target);
    if (!this.drawsLines) super.dragMove(target, x, y, event);
    else if (from !== undefined) this.reach(from, event);
  }

  override dragEnd(target: BoardTarget, event: BoardEvent | null): void {
    if (!this.drawsLines) {
      super.dragEnd(target, event);
      return;
    }
    this.stretch(null);
    const from = this.startOf(target);
    if (event && from !== undefined) this.endLine(from, event);
  }

  /** Where a line begins that is drawn from a thing to a point. */
  protected bandStart(_from: string, _to: Point): Point | undefined {
    return undefined;
  }

  protected drawBand() {
    const { band } = this;
    const start = band && this.bandStart(band.from, band.to);
    return start
      ? svg`<line class="band" x1=${start[0]} y1=${start[1]} x2=${band.to[0]} y2=${band.to[1]} />`
      : nothing;
  }
}
