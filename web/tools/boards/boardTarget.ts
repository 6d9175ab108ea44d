/**
 * The element under a pointer, as the data attributes of the closest element with `data-kind`.
 * Empty without one.
 */
export type BoardTarget = Readonly<Record<string, string>>;

/** A pointer event, or the object that the keyboard cursor passes instead. */
export type BoardEvent = Pick<
  PointerEvent,
  | "target"
  | "clientX"
  | "clientY"
  | "pointerType"
  | "pointerId"
  | "isPrimary"
  | "button"
  | "buttons"
  | "preventDefault"
  | "stopPropagation"
>;

/** A place that the keyboard jumps to, in board units. */
export interface KeyboardStop {
  target: BoardTarget;
  x: number;
  y: number;
}

export const dataOf = (element: Element): BoardTarget =>
  ({ ...(element as SVGElement).dataset }) as BoardTarget;

/** The `pointerId` of the keyboard cursor, which stands exactly where it is meant to. */
export const keyboardPointer = -1;
