import type { StudioKey } from "../../i18n/studioTexts.ts";
import "./styles.ts";
import { html, nothing, render } from "lit-html";
import { labText } from "../../i18n/labTexts.ts";
import type { Telling } from "../../page/pageStatus.ts";
import { EditorPlaces } from "../../tools/editing/places.ts";
import type { FormContext } from "../form/context.ts";

export interface FrameOptions {
  form: FormContext;
  /** The panel's key in the section, such as `start`. */
  key: string;
  /** Begins the ids of its elements. */
  prefix: string;
  className: string;
  /** Of the box with the drawing. */
  drawingClass: string;
}

/** A button under the drawing. */
export interface RunButton {
  id: string;
  /** The text's key. */
  label: StudioKey;
  primary?: boolean;
  run(): void;
}

/** A card beside the drawing, which the builder fills. */
export interface FrameCard {
  /** The id of the element that it fills. */
  id: string;
  heading: StudioKey;
  className: string;
  /** The id of the whole card, where the builder shows and hides it. */
  card?: string;
}

/**
 * The places that a learners' builder fills, inside the form: its tools, its drawing, the buttons of a
 * run, what it says, and its cards.
 */
export class BuilderFrame {
  readonly root = document.createElement("div");
  readonly places: EditorPlaces;
  private said: { telling: Telling; refused: boolean } = { telling: "", refused: false };

  constructor(private readonly options: FrameOptions) {
    const { key, prefix, className } = options;
    this.places = new EditorPlaces(`${prefix}_${key.replace(/[^a-zA-Z0-9]/g, "_")}_`, this.root);
    this.root.className = `${className} bpanel`;
    this.root.dataset.panel = key;
  }

  /** Draws what stands around the builder's own parts. It leaves those alone. */
  draw(buttons: readonly RunButton[], cards: readonly FrameCard[]): void {
    const { id } = this.places;
    const { form, drawingClass } = this.options;
    render(
      html`<div class="editor-stage">
          <div id=${id("editor")} class=${`editor-drawing bview dview ${drawingClass}`}></div>
          <div id=${id("editorBar")} class="btools editor-tools" role="toolbar"></div>
        </div>
        <div class="runrow">
          <div class="runbuttons">${buttons.map(
            ({ id: name, label, primary = false, run }) =>
              html`<button id=${id(name)} type="button" class=${primary ? "btn primary" : "btn"}
                @click=${run}>${form.text(label)}</button>`,
          )}</div>
          <p id=${id("said")} class="note kmsg" role="status"></p>
        </div>
        <div class="kcards">${cards.map(
          ({ id: name, heading, className, card }) =>
            html`<section id=${card ? id(card) : nothing} class="kcard">
              <h3>${form.text(heading)}</h3>
              <div id=${id(name)} class=${className}></div>
            </section>`,
        )}</div>
        <div hidden><div id=${id("bChallenges")}></div><select id=${id("bExamples")}></select></div>`,
      this.root,
    );
    this.say(this.said.telling, this.said.refused);
  }

  /**
   * Says that a design can't be shown, and why where the form has a word for it: it stays in the draft
   * as it is.
   */
  drawUnfit(misfit: string | undefined, key: StudioKey = "kUnfit"): void {
    const { form } = this.options;
    const detail = misfit ?? labText(form.lang, "de_notOffered");
    const text = form.text(key, { detail });
    render(html`<div class="warnbox">${text}</div>`, this.root);
  }

  /** What the status line shows now. */
  get told(): string {
    return this.places.element("said").textContent ?? "";
  }

  say(telling: Telling, refused = false): void {
    this.said = { telling, refused };
    const line = this.places.element("said");
    line.textContent = typeof telling === "function" ? telling() : telling;
    line.classList.toggle("bad", refused);
  }
}
