import { nothing, render } from "lit-html";
import { labText } from "../../i18n/labTexts.ts";
import { byId } from "../../page/dom.ts";
import type { BoardView } from "../../tools/boards/boardView.ts";
import { makeButton } from "../../tools/widgets/buttons.ts";

/** The part of the stage in which drawings stand, emptied for a new one. */
export function diagramArea(): HTMLElement {
  const area = byId("editor");
  area.replaceChildren();
  return area;
}

/** Offers what can be done with a drawing that is only to be looked at. */
export function showDiagramTools(board: BoardView, lang: string): void {
  const tools = [
    ["tZoomOut", "minus", "zoomOut", () => board.zoom(1.25)],
    ["tZoomIn", "plus", "zoomIn", () => board.zoom(0.8)],
    ["tFit", "fit", "fit", () => board.fit()],
  ] as const;
  // the editors draw in the same place, each going on from what the one before has left
  render(
    tools.map(([id, icon, name, onClick]) =>
      makeButton({ id, icon, label: labText(lang, name), iconOnly: true, onClick }),
    ),
    byId("editorBar"),
  );
}

export function removeDiagramTools(): void {
  render(nothing, byId("editorBar"));
}
