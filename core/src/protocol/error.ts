import type { Reason } from "./refusal.ts";

/**
 * The error for bad input and misuse. Callers compare `code`, never the message. `where` is the
 * place in the offending document and may be empty. `why` names the reason where pages have a text
 * for it.
 */
export class VornError extends Error {
  override readonly name = "VornError";
  readonly code: string;
  readonly where: string;
  readonly why: Reason | undefined;

  constructor(code: string, text: string, where = "", why?: Reason) {
    super(where === "" ? text : `${text} [${where}]`);
    this.code = code;
    this.where = where;
    this.why = why;
  }
}

/** The code of a `VornError` for an engine's refusal, from the engine's own code. */
export const clientErrorCode = (code: string): string => `ENGINE_${code.toUpperCase()}`;

/** The message without the location that the constructor appended. */
export function plainMessage(error: VornError): string {
  const tail = ` [${error.where}]`;
  return error.where !== "" && error.message.endsWith(tail)
    ? error.message.slice(0, -tail.length)
    : error.message;
}

/** Returns the message of anything that was thrown. */
export function messageOf(thrown: unknown): string {
  return thrown instanceof Error && thrown.message !== "" ? thrown.message : String(thrown);
}

/** An object key as one token of a JSON pointer. */
export function escapePointerToken(key: string): string {
  return key.replaceAll("~", "~0").replaceAll("/", "~1");
}
