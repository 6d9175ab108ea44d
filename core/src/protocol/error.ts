/**
 * The refusal of every bad input or misuse. Callers compare `code`, never the message; `where` says
 * which place of the offending document is meant and may be empty.
 */
export class VornError extends Error {
  override readonly name = "VornError";
  readonly code: string;
  readonly where: string;

  constructor(code: string, text: string, where = "") {
    super(where === "" ? text : `${text} [${where}]`);
    this.code = code;
    this.where = where;
  }
}

/** The message without the place that the constructor appended to it. */
export function plainMessage(error: VornError): string {
  const tail = ` [${error.where}]`;
  return error.where !== "" && error.message.endsWith(tail)
    ? error.message.slice(0, -tail.length)
    : error.message;
}

/** What went wrong, of anything that was thrown. */
export function messageOf(thrown: unknown): string {
  return thrown instanceof Error && thrown.message !== "" ? thrown.message : String(thrown);
}

/** An object key as one token of a JSON pointer. */
export function escapePointerToken(key: string): string {
  return key.replaceAll("~", "~0").replaceAll("/", "~1");
}
