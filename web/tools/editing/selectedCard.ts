import { html, nothing, render, type TemplateResult } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import { endTyping, setHidden } from "../../page/dom.ts";
import type { EditorPlaces } from "./places.ts";

/** The card of the selected thing. */
export class SelectedCard {
  private thing = "";
  private picks = 0;
  /** Nothing was selected until now; what a lesson has selected from the start wasn't picked. */
  private empty = false;

  /**
   * `picked` is called when the learner has picked a thing that has a card, also the same one again;
   * `whenPlaced` too, where a thing that was just placed has something to set.
   */
  constructor(
    private readonly places: EditorPlaces,
    private readonly picked?: () => void,
    private readonly whenPlaced = false,
  ) {}

  /**
   * Draws the card of the selected thing, or hides it when there is nothing to show. `picks` grows
   * with every tap on a thing, on the selected one too.
   */
  show(
    thing: { kind: string; id: string } | null,
    picks: number,
    draw: () => TemplateResult | undefined,
  ): void {
    const body = this.places.element("bSelected");
    const key = thing ? `${thing.kind} ${thing.id}` : "";
    // a value that is still being typed belongs to the thing selected before
    if (key !== this.thing && body.contains(document.activeElement)) endTyping();
    this.thing = key;
    const content = draw();
    render(content ? html`${keyed(key, content)}` : nothing, body);
    setHidden(this.places.element("bSelectedCard"), content === undefined);
    const isPlaced = this.whenPlaced && this.empty;
    const isPicked = content !== undefined && (picks !== this.picks || isPlaced);
    this.picks = picks;
    this.empty = content === undefined;
    if (isPicked) this.picked?.();
  }
}
