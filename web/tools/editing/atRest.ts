/** Which pointers are down on the page, and when one last moved. */
const pressed = new Set<number>();
let movedAt = 0;
let watching = false;

const still = 60; // ms without a movement
const retry = 40; // ms
const patience = 800; // ms after which a pointer that only wanders about isn't waited for

function watchPointers(): void {
  if (watching || typeof document === "undefined") return;
  watching = true;
  const options = { capture: true, passive: true };
  const released = ({ pointerId }: PointerEvent) => pressed.delete(pointerId);
  addEventListener("pointerdown", ({ pointerId }) => pressed.add(pointerId), options);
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

/**
 * Work that would make the page stutter. It waits until nothing has asked for it for a while and
 * the learner's hands rest: a drag is never held up by it.
 */
export class AtRest {
  private timer: ReturnType<typeof setTimeout> | undefined;
  private due = 0;

  constructor(
    private readonly work: () => void,
    private readonly delay: number,
  ) {
    watchPointers();
  }

  /** Asks for the work, or puts it off if it was asked for already. */
  soon(): void {
    this.cancel();
    this.due = performance.now() + this.delay;
    this.wait(this.delay);
  }

  cancel(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  private wait(ms: number): void {
    this.timer = setTimeout(() => {
      const now = performance.now();
      const moving = now - movedAt < still && now - this.due < patience;
      if (pressed.size > 0 || moving) {
        this.wait(retry);
        return;
      }
      this.timer = undefined;
      this.work();
    }, ms);
  }
}
