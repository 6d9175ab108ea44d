import { readFileSync, statSync } from "node:fs";
import { VornError } from "../protocol/error.ts";

const noRight = "you have no right to use it";
const faults: ReadonlyMap<string, string> = new Map([
  ["ENOENT", "there is no such file or folder"],
  ["EISDIR", "this is a folder, not a file"],
  ["ENOTDIR", "this is a file, not a folder"],
  ["EEXIST", "this is a file, not a folder"],
  ["EACCES", noRight],
  ["EPERM", noRight],
  ["EROFS", "nothing can be written there"],
  ["ENOSPC", "the disk is full"],
]);

/**
 * What is wrong with a file that an author named or wrote, in one line; undefined for any other
 * error, which is a bug of this program and needs its stack trace.
 */
export function fileFault(error: unknown): string | undefined {
  if (error instanceof VornError) return error.message;
  if (!(error instanceof Error && "syscall" in error)) return undefined;
  const { code = "", path, message } = error as NodeJS.ErrnoException;
  const fault = faults.get(code);
  if (fault === undefined) return message;
  return path ? `${fault} [${path}]` : fault;
}

/** Reads a file. Its errors name it, also where it is a folder. */
export function readBytes(path: string): Buffer {
  try {
    const kind = statSync(path);
    // reading a pipe would wait until somebody writes to it
    if (!kind.isFile() && !kind.isDirectory()) {
      throw new VornError("FILE_KIND", "this is not a plain file", path);
    }
    return readFileSync(path);
  } catch (error) {
    throw Object.assign(error as NodeJS.ErrnoException, { path });
  }
}
