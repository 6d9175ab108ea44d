/**
 * Knows whether a pointer is down on the page. Leaving a field changes the form, and what is drawn
 * between the press and the release of a button could move it from under the hand: the click would
 * be lost. `released` is called once the click has done its work.
 */
export class Pressing {
  now = false;

  constructor(released: () => void) {
    const options = { capture: true, passive: true };
    const end = () => {
      // the click comes after the release, and before any timer
      setTimeout(() => {
        this.now = false;
        released();
      });
    };
    addEventListener("pointerdown", () => (this.now = true), options);
    addEventListener("pointerup", end, options);
    addEventListener("pointercancel", end, options);
  }
}
