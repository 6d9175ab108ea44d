import { html, render } from "lit-html";
import type {
  CircuitPaletteItem,
  CircuitPartType,
} from "../../../../core/src/lesson/builderTasks.ts";
import type { CircuitBoardView } from "./circuitBoardView.ts";
import type { CircuitEditModel } from "./circuitEditModel.ts";
import { paletteSymbol } from "./circuitSymbols.ts";
import type { CircuitTexts } from "./circuitTexts.ts";

export interface ToolActions {
  choose(type: CircuitPartType): void;
  place(x: number, y: number): void;
}

const slack = 8; // px that a press on the palette may wander before the part comes along

/** The buttons over the board: the parts that can be had, and what can be done. */
export class CircuitTools {
  /** A part that is being dragged out of the palette. */
  private pull: { pointer: number; x: number; y: number; out: boolean } | undefined;
  /** The click that ends a drag chooses nothing. */
  private dragged = false;

  private readonly root = document.createElement("div");

  constructor(
    bar: HTMLElement,
    private readonly model: CircuitEditModel,
    private readonly board: CircuitBoardView,
    private readonly texts: CircuitTexts,
    private readonly actions: ToolActions,
  ) {
    // the other editors' place in the bar stays theirs
    bar.append(this.root);
    document.body.classList.add("building-circuit");
  }

  destroy(): void {
    this.root.remove();
    document.body.classList.remove("building-circuit");
  }

  render(): void {
    const { model, board, root } = this;
    const { selected } = model;
    const focused = root.querySelector<HTMLButtonElement>("button:focus-visible");
    const turn = () => {
      if (model.selected?.kind === "part") model.rotate(model.selected.id);
    };
    render(
      html`<div class="palette" role="group" aria-label=${this.texts.text("palette")}>
          ${model.palette.map(entry => this.paletteButton(entry))}
        </div>
        <div class="commands">
          ${this.button("tUndo", "undo", html`↶`, () => model.undo(), model.canUndo)}
          ${this.button("tRedo", "redo", html`↷`, () => model.redo(), model.canRedo)}
          ${this.button("tRotate", "rotate", html`⟳`, turn, selected?.kind === "part")}
          ${this.button("tDelete", "del", html`🗑`, () => model.removeSelected(), selected !== null)}
        </div>
        <div class="zoom">
          ${this.button("tZoomOut", "zoomOut", html`−`, () => board.zoom(1.25))}
          ${this.button("tZoomIn", "zoomIn", html`+`, () => board.zoom(0.8))}
          ${this.button("tFit", "fit", html`⤢`, () => board.fit())}
        </div>`,
      root,
    );
    // a button that has done all it can would take the keyboard's place on the page with it
    if (focused?.disabled) board.root.focus();
  }

  /** The page puts an icon in the place of the sign. */
  private button(id: string, key: string, sign: unknown, onClick: () => void, enabled = true) {
    const name = this.texts.text(key);
    return html`<button type="button" class="tool" id=${id} aria-label=${name} title=${name}
      ?disabled=${!enabled} @click=${onClick}>${sign}</button>`;
  }

  private paletteButton(entry: CircuitPaletteItem) {
    const { type, max } = entry;
    const left = max - this.model.countOf(type);
    const name = this.texts.entryName(entry);
    return html`<button type="button" class="tool pal" id="pal_${type}" data-decorated
        aria-pressed=${this.model.placing === type} ?disabled=${left <= 0}
        @click=${(event: MouseEvent) => this.click(event, type)}
        @pointerdown=${(event: PointerEvent) => this.down(event)}
        @pointermove=${(event: PointerEvent) => this.move(event, type)}
        @pointerup=${(event: PointerEvent) => this.up(event)}
        @pointercancel=${() => this.cancel()}>
      ${paletteSymbol(type)}<span class="lbl">${name}</span>
    </button>`;
  }

  private click({ detail }: MouseEvent, type: CircuitPartType): void {
    if (this.dragged) {
      this.dragged = false;
      return;
    }
    this.actions.choose(type);
    // pressed by the keyboard, which goes on where the part is to be placed
    if (detail === 0 && this.model.placing) this.board.root.focus();
  }

  private down(event: PointerEvent): void {
    const { pointerId, clientX, clientY } = event;
    // a quick pointer has left the button before its first move
    (event.currentTarget as Element).setPointerCapture(pointerId);
    this.dragged = false;
    this.pull = { pointer: pointerId, x: clientX, y: clientY, out: false };
  }

  private move(event: PointerEvent, type: CircuitPartType): void {
    const { pull, model, board } = this;
    if (pull?.pointer !== event.pointerId) return;
    const { clientX, clientY } = event;
    if (!pull.out) {
      if (Math.hypot(clientX - pull.x, clientY - pull.y) < slack) return;
      pull.out = true;
      if (model.placing !== type) this.actions.choose(type);
    }
    board.follow(board.toBoard(clientX, clientY));
  }

  private up({ pointerId, clientX, clientY }: PointerEvent): void {
    const { pull, board } = this;
    this.pull = undefined;
    if (pull?.pointer !== pointerId || !pull.out) return;
    this.dragged = true;
    const { left, right, top, bottom } = board.root.getBoundingClientRect();
    const onBoard = clientX > left && clientX < right && clientY > top && clientY < bottom;
    if (onBoard) this.actions.place(...board.toBoard(clientX, clientY));
    else this.model.cancel();
    board.follow(null);
  }

  private cancel(): void {
    if (this.pull?.out) this.model.cancel();
    this.pull = undefined;
    this.board.follow(null);
  }
}
