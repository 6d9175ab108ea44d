type KeyHandler = (event: KeyboardEvent) => void;

let pressed: { root: HTMLElement; keydown: KeyHandler } | undefined;

/**
 * Hands the panel the keys that are pressed in it, and those that follow a press into its drawing,
 * which doesn't take the focus.
 */
export function takeKeys(root: HTMLElement, keydown: KeyHandler): void {
  root.addEventListener("keydown", keydown);
  root.addEventListener("pointerdown", () => {
    pressed = { root, keydown };
  });
}

addEventListener("pointerdown", () => (pressed = undefined), { capture: true, passive: true });
addEventListener("keydown", event => {
  if (event.target === document.body && pressed?.root.isConnected) pressed.keydown(event);
});
