import { html, nothing, render } from "lit-html";
import { logicPartSize } from "../../../../core/src/builders/logic/geometry.ts";
import type {
  LogicPaletteItem,
  LogicPart,
  LogicPartType,
} from "../../../../core/src/lesson/builderTasks.ts";
import { formatPlainNumber } from "../../../i18n/numbers.ts";
import { TrayPull } from "../trayPull.ts";
import type { LogicBoardView } from "./logicBoardView.ts";
import type { LogicEditModel } from "./logicEditModel.ts";
import { logicSymbol } from "./logicSymbols.ts";
import type { LogicTexts } from "./logicTexts.ts";

export interface LogicToolActions {
  /** Stands before the ids of the buttons. */
  idPrefix: string;
  choose(item: string): void;
  place(x: number, y: number): void;
}

/** In the order in which a signal passes them. */
const groups: readonly (readonly [titleKey: string, types: readonly LogicPartType[]])[] = [
  ["lb_inputs_g", ["switch", "button", "sensor"]],
  ["lb_gates_g", ["and", "or", "not", "xor"]],
  ["lb_memory_g", ["dff", "clock"]],
  ["lb_outputs_g", ["lamp", "siren"]],
];

/** The buttons over the board: the parts that can be had, and what can be done. */
export class LogicTools {
  private readonly pull: TrayPull;

  constructor(
    private readonly bar: HTMLElement,
    private readonly model: LogicEditModel,
    private readonly board: LogicBoardView,
    private readonly texts: LogicTexts,
    private readonly actions: LogicToolActions,
  ) {
    bar.classList.add("logic-tools");
    this.pull = new TrayPull(board, {
      take: item => {
        if (model.placing !== item) actions.choose(item);
      },
      place: actions.place,
      putBack: () => model.cancel(),
    });
  }

  destroy(): void {
    // other drawings go on in the bar from what is left there
    render(nothing, this.bar);
    this.bar.classList.remove("logic-tools");
  }

  render(): void {
    const { model, board, texts } = this;
    const { selected } = model;
    const turn = () => {
      if (model.selected?.kind === "part") model.rotate(model.selected.id);
    };
    const turnable = selected?.kind === "part" && model.allowed("rotate");
    const removable =
      selected !== null && model.allowed(selected.kind === "part" ? "delete" : "disconnect");
    render(
      html`${model.allowed("add") ? this.tray() : nothing}
        <div class="commands" role="group" aria-label=${texts.text("lb_edit_g")}>
          ${this.button("tUndo", "undo", "↶", () => model.undo(), model.canUndo)}
          ${this.button("tRedo", "redo", "↷", () => model.redo(), model.canRedo)}
          ${this.button("tRotate", "rotate", "⟳", turn, turnable)}
          ${this.button("tDelete", "del", "🗑", () => model.removeSelected(), removable)}
        </div>
        <div class="zoom">
          ${this.button("tZoomOut", "zoomOut", "−", () => board.zoom(1.25))}
          ${this.button("tZoomIn", "zoomIn", "+", () => board.zoom(0.8))}
          ${this.button("tFit", "fit", "⤢", () => board.fit())}
        </div>`,
      this.bar,
    );
  }

  /** The page puts an icon in the place of the sign. */
  private button(id: string, key: string, sign: string, onClick: () => void, enabled = true) {
    const name = this.texts.text(key);
    return html`<button type="button" class="tool" id=${this.actions.idPrefix + id}
      aria-label=${name} title=${name} ?disabled=${!enabled} @click=${onClick}>${sign}</button>`;
  }

  private tray() {
    const { model, texts } = this;
    return html`<div class="tray" role="group" aria-label=${texts.text("lb_palette")}>
      ${groups.map(([titleKey, types]) => {
        const items = model.offer.palette.filter(({ type }) => types.includes(type));
        if (items.length === 0) return nothing;
        return html`<div class="tray-group" role="group" aria-label=${texts.text(titleKey)}>
          ${items.map(item => this.trayButton(item))}
        </div>`;
      })}
    </div>`;
  }

  private trayButton(item: LogicPaletteItem) {
    const { model, texts, pull, actions } = this;
    const { id, type, max, hintKey } = item;
    const left = max - model.countOf(id);
    const name = texts.itemName(item);
    // what a part with a name of its own is, and how many there still are
    const kind = item.labelKey === undefined ? "" : texts.typeName(type);
    const more = max > 1 ? `×${formatPlainNumber(left)}` : "";
    return html`<button type="button" class="tool pal" id="${actions.idPrefix}lp_${id}" data-decorated
        title=${hintKey === undefined ? kind || nothing : texts.ofPack(hintKey)}
        aria-pressed=${model.placing === id} ?disabled=${left <= 0}
        @click=${({ detail }: MouseEvent) => {
          if (pull.endsPull()) return;
          actions.choose(id);
          // a keyboard's press; the part's place is chosen on the board
          if (detail === 0 && model.placing !== null) this.board.root.focus();
        }}
        @pointerdown=${(event: PointerEvent) => pull.down(event)}
        @pointermove=${(event: PointerEvent) => pull.move(event, id)}
        @pointerup=${(event: PointerEvent) => pull.up(event)}
        @pointercancel=${() => pull.cancel()}>
      ${partPicture(type, texts.gateWord(type))}
      <span class="lbl">${name}</span>${more && html`<small class="left">${more}</small>`}
    </button>`;
  }
}

/** A part as a picture on a button. */
function partPicture(type: LogicPartType, word: string) {
  const part = { rot: 0, inputs: 1, initial: 0 } as LogicPart;
  const [width, height] = logicPartSize(type, part);
  const round = type === "button" || type === "lamp" || type === "siren";
  return html`<svg class="pal-symbol t-${type}" viewBox="-1.35 -1.2 2.7 2.4" aria-hidden="true">
    <rect class="lbody" x=${-width / 2} y=${-height / 2} width=${width} height=${height} rx=${round ? 0.5 : 0.2} />
    ${logicSymbol(type, part, Number.NaN, word)}
  </svg>`;
}
