import { placeholderPattern } from "../../i18n/languageTags.ts";
import type { TextParameters } from "../../i18n/textCatalog.ts";

export type KeyboardTexts = (key: string, parameters?: TextParameters) => string;
export type BoardNames = (boardId: string, defaultName: string) => string;

// A board speaks English until its page says how it translates.
const englishKeyboardTexts: ReadonlyMap<string, string> = new Map([
  [
    "kb_help",
    "Arrow keys move the cursor (with Shift: a small step); Enter or Space does what a tap does; G picks up what is under the cursor, the arrows carry it, Enter puts it down, Escape puts it back; Page Down and Page Up go to the next and the previous thing on the board.",
  ],
  ["kb_carry", "Carrying {name}: arrow keys move it, Enter puts it down, Escape puts it back."],
  ["kb_dropped", "{name} put down."],
  ["kb_back", "{name} put back."],
  ["kb_fixed", "{name} cannot be moved."],
  ["kb_empty", "Empty place on the board."],
  ["kb_named", "{kind} {name}"],
]);

let keyboardTexts: KeyboardTexts = (key, parameters = {}) =>
  (englishKeyboardTexts.get(key) ?? key.replace(/^kbk_/, "")).replace(
    placeholderPattern,
    (_, name: string) => (Object.hasOwn(parameters, name) ? String(parameters[name]) : ""),
  );

let boardNames: BoardNames = (_, defaultName) => defaultName;

/** A text of the keyboard cursor that every board shares. */
export function keyboardText(key: string, parameters?: TextParameters): string {
  return keyboardTexts(key, parameters);
}

/**
 * Returns the kind of board that an id belongs to: where a page has several, each id has a prefix
 * with "_" at its end.
 */
export const boardKind = (boardId: string) => boardId.replace(/^.*_/, "");

/** Returns a board's name for screen readers. */
export function boardName(boardId: string, defaultName: string): string {
  return boardNames(boardKind(boardId), defaultName);
}

/** From now on the boards' keyboard texts come from here, the help already shown included. */
export function setKeyboardTexts(texts: KeyboardTexts): void {
  keyboardTexts = texts;
  const help = texts("kb_help");
  for (const element of document.querySelectorAll(".kb-help")) {
    if (element.textContent !== help) element.textContent = help;
  }
}

/** From now on the boards are named by this, those already on the page included. */
export function setBoardNames(names: BoardNames): void {
  boardNames = names;
  for (const board of document.querySelectorAll<SVGSVGElement>("svg.editor-svg")) {
    const name = names(boardKind(board.id), board.dataset.name ?? "");
    if (board.getAttribute("aria-label") !== name) board.setAttribute("aria-label", name);
  }
}
