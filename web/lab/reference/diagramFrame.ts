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

/**
 * The base of the diagrams of lessons' own circuits: their place on the page, and their drawing.
 */
export abstract class DiagramFrame<Board extends BoardView> {
  readonly reference = true;
  editor: Board | undefined;

  protected constructor(protected readonly lang: () => string) {}

  unmount(): void {
    this.editor?.destroy();
    this.editor = undefined;
    render(nothing, byId("editorBar"));
  }

  translate(): void {
    if (!this.editor) return;
    // it is only to be looked at
    render(viewTools(this.editor, this.lang()), byId("editorBar"));
    this.editor.render();
  }

  refresh(): void {
    this.editor?.render();
  }
}
