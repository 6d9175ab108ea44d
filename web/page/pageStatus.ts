import { setText } from "./dom.ts";

/** A text, or a function that writes it in the language that the page has at that moment. */
export type Telling = string | (() => string);

/** The page's status line. It can say its message again after the language has changed. */
export class PageStatus {
  text = "";
  /** The last action was refused, and the text says why. */
  refused = false;
  /** The text is good news. */
  done = false;
  private again: (() => string) | undefined;

  constructor(private readonly line: () => HTMLElement) {}

  set(telling: Telling, refused = false, done = false): void {
    this.again = typeof telling === "function" ? telling : undefined;
    this.text = typeof telling === "function" ? telling() : telling;
    this.refused = refused;
    this.done = done;
    const line = this.line();
    setText(line, this.text);
    line.className = refused ? "error" : done ? "done" : "";
  }

  /** Shows "Label: file name", the name kept from translation and from right-to-left order. */
  setFile(label: string, fileName: string): void {
    this.set(`${label}: ${fileName}`);
    const name = document.createElement("span");
    name.translate = false;
    name.dir = "ltr";
    // a name can hold signs that turn the letters after them, and read as another file's
    name.textContent = fileName.replace(/[\u202a-\u202e\u2066-\u2069]/g, "");
    this.line().replaceChildren(`${label}: `, name);
  }

  /** Writes the message in the page's new language, or clears one that is a finished text. */
  translate(): void {
    this.set(this.again ?? "", this.again !== undefined && this.refused);
  }
}
