import { svg } from "lit-html";
import type { BoardEvent, BoardTarget } from "../boards/boardTarget.ts";
import { type BoardOptions, BoardView } from "../boards/boardView.ts";
import type { KindEditModel } from "./kindEditModel.ts";
import { noReport, type ShownReport, type TextVars } from "./panel.ts";

/** How a board talks to the learner. */
export interface BoardVoice {
  readonly lang: string;
  /** Does an edit and says why if it is refused. */
  attempt<Result>(edit: () => Result): Result;
  say(key: string, vars?: TextVars): void;
}

/**
 * The drawing of a kind's design. It follows the edit model until it is destroyed, and moves things
 * as they were taken hold of: an edit of the model follows each step of a drag.
 */
export abstract class KindBoard<
  Ed extends KindEditModel = KindEditModel,
  Report = unknown,
> extends BoardView {
  readonly ed: Ed;
  protected readonly voice: BoardVoice;
  protected report: ShownReport<Report> = noReport;
  /** Pixels per board unit in the present view. */
  protected scale = 1;
  private readonly stopListening: () => void;
  /** Where a drag began, and from there to the middle of what is held. */
  private grip = { x: 0, y: 0, dx: 0, dy: 0 };

  /** The subclass calls `fit` when it is complete. */
  constructor(container: HTMLElement, options: BoardOptions, ed: Ed, voice: BoardVoice) {
    super(container, options);
    this.ed = ed;
    this.voice = voice;
    if (ed.model.frozen) this.root.classList.add("reference");
    this.stopListening = ed.model.onChange(() => this.drawSoon());
  }

  override destroy(): void {
    this.stopListening();
    super.destroy();
  }

  showReport(report: ShownReport<Report>): void {
    this.report = report;
    this.drawSoon();
  }

  override render(): void {
    this.scale = this.pxPerUnit();
    this.draw();
  }

  /** Draws the design and the report. It runs at every step of a drag, so it mustn't measure the page. */
  protected abstract override draw(): void;

  /** So many pixels of the screen in board units. */
  protected px(pixels: number): number {
    return pixels / this.scale;
  }

  /** Shows the area x0, y0, x1, y1 of the board with so many pixels around it. */
  protected frame(
    [x0, y0, x1, y1]: readonly [number, number, number, number],
    around: { top: number; side: number; bottom: number },
  ): void {
    const { clientWidth, clientHeight } = this.root;
    // in a classroom everything that is measured in pixels is drawn larger
    const larger = Number(getComputedStyle(document.body).getPropertyValue("--ui-scale")) || 1;
    const [top, side] = [around.top * larger, around.side * larger];
    const bottom = around.bottom * larger;
    const free = [clientWidth - 2 * side, clientHeight - top - bottom - this.clearance()] as const;
    const [width, height] = [Math.max(x1 - x0, 1e-3), Math.max(y1 - y0, 1e-3)];
    // before the board has a size, any frame will do: it is fitted again with the first
    const px = free[0] > 0 && free[1] > 0 ? Math.max(width / free[0], height / free[1]) : 0.01;
    this.show({
      x: x0 - side * px,
      y: y0 - top * px,
      w: width + 2 * side * px,
      h: height + (top + bottom) * px,
    });
  }

  /** Dots at every multiple of the step within an area of the board. */
  protected gridDots(step: number, x: number, y: number, width: number, height: number) {
    const id = `${this.root.id}Dots`;
    // dots that run together say nothing
    const shown = step * Math.max(1, Math.ceil(10 / (step * this.scale)));
    return svg`<pattern id=${id} x=${-shown / 2} y=${-shown / 2} width=${shown} height=${shown}
        patternUnits="userSpaceOnUse"
      ><circle class="grid-dot" cx=${shown / 2} cy=${shown / 2} r=${this.px(1.3)} /></pattern>
      <rect class="grid" x=${x} y=${y} width=${width} height=${height} fill="url(#${id})" />`;
  }

  /** Where a thing is in the window; `{ kind: "board", x, y }` is a place in the board's units. */
  pointOf(target: BoardTarget): { x: number; y: number } | null {
    if (target.kind === "board") return this.toClient(Number(target.x), Number(target.y));
    const stop = this.keyboard
      .stops()
      .find(({ target: found }) => Object.keys(target).every(key => found[key] === target[key]));
    return stop ? this.toClient(stop.x, stop.y) : null;
  }

  /** Takes hold of a thing, opening the model's drag, and tells where its middle is on the board. */
  protected grab(_target: BoardTarget): readonly [x: number, y: number] | undefined {
    return undefined;
  }

  /** Moves the thing that is held so that its middle comes near that point of the board. */
  protected carry(_target: BoardTarget, _x: number, _y: number): void {}

  override dragStart(target: BoardTarget, x: number, y: number): void {
    const [middleX, middleY] = this.grab(target) ?? [x, y];
    this.grip = { x, y, dx: middleX - x, dy: middleY - y };
  }

  override dragMove(target: BoardTarget, x: number, y: number, _event: BoardEvent): void {
    const { grip } = this;
    // what is put back stands exactly where it stood, on the grid or not
    if (Math.hypot(x - grip.x, y - grip.y) < 1e-6) this.ed.model.dragBack();
    else this.carry(target, x + grip.dx, y + grip.dy);
  }

  override dragEnd(_target: BoardTarget, _event: BoardEvent | null): void {
    this.voice.attempt(() => this.ed.model.endDrag());
  }
}
