import { html, nothing, render, type TemplateResult } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import { endTyping, setHidden } from "../../page/dom.ts";
import type { EditorPlaces } from "./places.ts";

/** The card of the selected thing, on a page that turns to the card when it appears. */
export class SelectedCard {
  private thing = "";
  private picks = 0;

  constructor(private readonly places: EditorPlaces) {}

  /**
   * Draws the card of the selected thing, or hides it when there is nothing to show. `picks` grows
   * with every tap on a thing, on the selected one too: then the page turns to its card.
   */
  show(
    thing: { kind: string; id: string } | null,
    picks: number,
    draw: () => TemplateResult | undefined,
  ): void {
    const body = this.places.element("bSelected");
    const card = this.places.element("bSelectedCard");
    const key = thing ? `${thing.kind} ${thing.id}` : "";
    // a value that is still being typed belongs to the thing selected before
    if (key !== this.thing && body.contains(document.activeElement)) endTyping();
    this.thing = key;
    const content = draw();
    render(content ? html`${keyed(key, content)}` : nothing, body);
    if (picks !== this.picks) setHidden(card, true);
    this.picks = picks;
    setHidden(card, content === undefined);
  }
}
