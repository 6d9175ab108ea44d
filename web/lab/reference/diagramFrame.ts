import { nothing, render } from "lit-html";
import { byId } from "../../page/dom.ts";
import type { BoardView } from "../../tools/boards/boardView.ts";
import { viewTools } from "../../tools/editing/toolbar.ts";

/** The part of the stage in which drawings stand, emptied for a new one. */
export function diagramArea(): HTMLElement {
  const area = byId("editor");
  area.replaceChildren();
  return area;
}

/** Offers what can be done with a drawing that is only to be looked at. */
export function showDiagramTools(board: BoardView, lang: string): void {
  render(viewTools(board, lang), byId("editorBar"));
}

export function removeDiagramTools(): void {
  render(nothing, byId("editorBar"));
}
