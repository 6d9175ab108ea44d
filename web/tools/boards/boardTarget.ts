/**
 * What a drawing says of the thing under a pointer: the data attributes of the element that carries
 * `data-kind`. Empty where nothing is.
 */
export type BoardTarget = Readonly<Record<string, string>>;

/** A pointer event, or what the keyboard cursor hands on in place of one. */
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
