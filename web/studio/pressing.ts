/**
 * Knows whether a pointer is down on the page. Leaving a field changes the form, and what is drawn
 * between the press and the release of a button could move it from under the hand: the click would
 * be lost. `due` is called as soon as the page may be drawn: just before the click does its work,
 * so that the button acts on what the field has changed, or else after the release.
 */
export class Pressing {
  now = false;

  constructor(due: () => void) {
    const options = { capture: true, passive: true };
    const end = () => {
      this.now = false;
      due();
    };
    const begin = ({ target, button }: MouseEvent) => {
      // a list or a menu opens at the press, and the release may never be heard of
      this.now = button === 0 && !(target instanceof HTMLSelectElement);
    };
    // a finger's field is left only after its release, by the mouse events that follow
    for (const name of ["pointerdown", "mousedown"] as const)
      addEventListener(name, begin, options);
    // the click comes after the release, and before any timer
    for (const name of ["pointerup", "mouseup"]) {
      addEventListener(name, () => setTimeout(end), options);
    }
    let pressed: Element | null = null;
    addEventListener(
      "click",
      event => {
        const { target, detail } = event;
        const button = (target as Element).closest("button");
        const isMeant = detail < 2 || !button || button === pressed;
        pressed = button;
        // a check box has its new state already, which the form doesn't know yet
        if (target instanceof HTMLInputElement) return;
        // a double click isn't meant for the button that its first press has brought under the pointer
        if (isMeant) end();
        else event.stopImmediatePropagation();
      },
      options,
    );
    addEventListener("pointercancel", end, options);
  }
}

/**
 * Draws the form. The drawing that its author has in hand stays where it is in the window, whatever
 * is said above it from now on.
 */
export function holdDrawing(draw: () => void): void {
  const stage = document.querySelector(".editor-stage.in-hand");
  const before = stage?.getBoundingClientRect();
  draw();
  if (!stage?.isConnected || !before || before.bottom < 0 || before.top > innerHeight) return;
  scrollBy(0, stage.getBoundingClientRect().top - before.top);
}
