/** A finger on the page. */
interface Finger {
  /** The drawing that it is on, be it on its tools. */
  stage: Element | null;
  /** When it came down, in milliseconds. */
  time: number;
}

/** The pointers that are down on the page. */
const pressed = new Map<number, Finger | undefined>();
let movedAt = 0;

// unit tests have no page
if (typeof document !== "undefined") {
  const options = { capture: true, passive: true };
  const released = ({ pointerId }: PointerEvent) => pressed.delete(pointerId);
  addEventListener(
    "pointerdown",
    ({ pointerId, pointerType, isPrimary, target, timeStamp: time }) => {
      const finger = pointerType === "touch" && target instanceof Element;
      // no other finger is down, whatever has been missed of one
      if (finger && isPrimary) pressed.clear();
      pressed.set(pointerId, finger ? { stage: target.closest(".editor-stage"), time } : undefined);
    },
    options,
  );
  addEventListener("pointerup", released, options);
  addEventListener("pointercancel", released, options);
  addEventListener(
    "pointermove",
    event => {
      movedAt = performance.now();
      // the button may have been released outside the window
      if (event.buttons === 0) released(event);
    },
    options,
  );
}

export const anyPressed = (): boolean => pressed.size > 0;

/** When a pointer last moved, in milliseconds since the page was opened. */
export const lastMove = (): number => movedAt;

const together = 300; // ms between two fingers of a hand

/**
 * Whether the pointer is one of two fingers that look closer, and so pulls nothing: another one came down
 * with it or is on the same drawing. A hand that rests elsewhere on the page is no such finger.
 */
export function isOneOfTwo({ pointerId }: Pick<PointerEvent, "pointerId">): boolean {
  const finger = pressed.get(pointerId);
  if (!finger) return false;
  const { stage, time } = finger;
  return [...pressed.values()].some(
    other =>
      other &&
      other !== finger &&
      (Math.abs(other.time - time) < together || (stage !== null && other.stage === stage)),
  );
}
