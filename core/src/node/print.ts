import { inspect } from "node:util";
import { fileFault } from "./files.ts";

/**
 * Prints one line. A file may say anything, so characters that could clear the terminal or write
 * lines of their own are shown by their codes.
 */
export function print(line: string): void {
  const code = (character: string) => `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`;
  console.log(line.replace(/\p{Cc}/gu, code));
}

/** Prints what went wrong: one line for an author's fault, and all that is known of a bug. */
export function printFault(error: unknown): void {
  const fault = fileFault(error);
  const [first, ...others] = fault === undefined ? inspect(error).split("\n") : [fault];
  print(`  failed  ${first}`);
  for (const line of others) print(line);
}
