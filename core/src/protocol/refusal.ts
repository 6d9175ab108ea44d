/**
 * Why something is refused: a name, and the values that a text about it needs. Pages find their text
 * by the name, so that the English sentence beside it may be reworded freely. An id among the values
 * is for the page to replace by the thing's own name.
 */
export interface Reason {
  readonly reason: string;
  readonly [value: string]: string | number | readonly string[];
}

/**
 * Something refused: the sentence for files, commands and logs, and the reason for pages. Errors have
 * this form too.
 */
export interface Refusal<Why extends Reason = Reason> {
  /** The error's code, if it was an error. */
  readonly code?: string | undefined;
  readonly message: string;
  readonly why?: Why | undefined;
}

/** The reasons that all kinds of document share. */
export type GeneralReason =
  /** The value makes no sense where it stands. */
  | { readonly reason: "value" }
  | { readonly reason: "between"; readonly lowest: number; readonly highest: number }
  | { readonly reason: "atLeast"; readonly lowest: number }
  | { readonly reason: "atMost"; readonly highest: number }
  | { readonly reason: "positive" }
  /** A list has more than `most` things. */
  | { readonly reason: "tooMany"; readonly most: number }
  | { readonly reason: "needsOne" }
  | { readonly reason: "overlap" }
  | { readonly reason: "outside" }
  | { readonly reason: "minBelowMax" }
  | { readonly reason: "timeOrder" }
  /** A thing of the document names another that the document doesn't have. */
  | { readonly reason: "missing" }
  | { readonly reason: "runTooLong"; readonly seconds: number }
  /** A thing can't be removed. */
  | { readonly reason: "kept" }
  /** The learner's task doesn't offer the change. */
  | { readonly reason: "notOffered" };

/** The names of the reasons that have no values. */
export type BareReason<Why extends Reason> = Why extends unknown
  ? keyof Why extends "reason"
    ? Why["reason"]
    : never
  : never;

/** A reason without values may be given by its name alone. */
export function refusal<const Name extends string>(
  message: string,
  why: Name,
): Refusal<{ readonly reason: Name }>;
export function refusal<const Why extends Reason>(message: string, why: Why): Refusal<Why>;
export function refusal(message: string, why: Reason | string): Refusal {
  return { message, why: fullReason(why) };
}

export function fullReason(why: Reason | string): Reason {
  return typeof why === "string" ? { reason: why } : why;
}

/** The reason for a number outside bounds, of which one may be missing. */
export function outOfBounds(lowest?: number, highest?: number): GeneralReason {
  if (lowest !== undefined && highest !== undefined) return { reason: "between", lowest, highest };
  if (highest !== undefined) return { reason: "atMost", highest };
  return lowest === undefined ? { reason: "value" } : { reason: "atLeast", lowest };
}

export type OfferRefusal = Refusal<{ readonly reason: "notOffered" }>;

/** The refusal of a change that the learner's task doesn't offer. */
export function notOffered(message: string): OfferRefusal {
  return { message, why: { reason: "notOffered" } };
}
