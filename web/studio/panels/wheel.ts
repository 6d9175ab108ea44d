/**
 * Lets the wheel scroll the form past its drawings. It zooms only the one that the author pressed last,
 * or any as long as Ctrl is held, which is also how a touchpad tells of two fingers.
 */
export function scrollPastDrawings(): void {
  const drawingOf = ({ target }: Event) =>
    target instanceof Element ? target.closest(".bpanel .editor-drawing") : null;
  const options = { capture: true, passive: true };
  let inHand: Element | null = null;
  addEventListener("pointerdown", event => (inHand = drawingOf(event)), options);
  addEventListener(
    "wheel",
    event => {
      const drawing = drawingOf(event);
      if (drawing && drawing !== inHand && !event.ctrlKey) event.stopPropagation();
    },
    options,
  );
}
