import { isForField } from "../../tools/editing/editKeys.ts";

type KeyHandler = (event: KeyboardEvent) => void;

let pressed: { root: HTMLElement; keydown: KeyHandler } | undefined;

/**
 * Hands the panel the keys that are pressed in it but mean nothing to a field, and those that follow a
 * press into its drawing, which doesn't take the focus.
 */
export function takeKeys(root: HTMLElement, keydown: KeyHandler): void {
  root.addEventListener("keydown", event => isForField(event) || keydown(event));
  const press = ({ target }: Event) => {
    pressed = { root, keydown };
    const drawing = (target as Element).closest(".editor-drawing");
    const focused = document.activeElement;
    // what was typed counts before the drawing answers the press
    if (drawing && focused instanceof HTMLElement && !drawing.contains(focused)) focused.blur();
  };
  root.addEventListener("pointerdown", press, { capture: true, passive: true });
}

addEventListener("pointerdown", () => (pressed = undefined), { capture: true, passive: true });
addEventListener("keydown", event => {
  if (event.target === document.body && pressed?.root.isConnected) pressed.keydown(event);
});
