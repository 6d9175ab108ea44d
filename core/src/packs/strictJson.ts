import { messageOf, VornError } from "../protocol/error.ts";

const deepest = 32;
/**
 * `JSON.parse` takes seconds for hundreds of thousands of levels, so deeper texts are refused
 * first.
 */
const parsable = 1000;

const decoder = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });

/**
 * Reads a JSON document of a pack. Unlike `JSON.parse` it refuses a byte-order mark, deep nesting
 * and a key that an object holds twice, so that every reader sees the same document.
 */
export function parseStrictJson(bytes: Uint8Array, location: string, depth = deepest): unknown {
  const refuse = (text: string) => new VornError("JSON_INVALID", text, location);
  let text: string;
  try {
    text = decoder.decode(bytes);
  } catch {
    throw refuse("not valid UTF-8");
  }
  if (text.startsWith("\ufeff")) throw refuse("byte-order mark is not allowed");
  if (nestsBeyond(text, parsable)) throw refuse(`nesting deeper than ${depth} levels`);
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (error) {
    throw refuse(messageOf(error));
  }
  checkJsonStructure(text, location, depth);
  return value;
}

/** Refuses deep nesting and repeated keys in a text that is known to be JSON. */
export function checkJsonStructure(text: string, location: string, depth = deepest): void {
  // the keys so far of each open object; undefined for an array
  const open: (Set<string> | undefined)[] = [];
  let keyNext = false;
  for (let i = 0; i < text.length; i++) {
    switch (text.charCodeAt(i)) {
      case 0x7b: // {
      case 0x5b: {
        const isObject = text[i] === "{";
        open.push(isObject ? new Set() : undefined);
        if (open.length > depth) {
          throw new VornError("JSON_INVALID", `nesting deeper than ${depth} levels`, location);
        }
        keyNext = isObject;
        break;
      }
      case 0x7d: // }
      case 0x5d:
        open.pop();
        keyNext = false;
        break;
      case 0x2c: // ,
        keyNext = open.at(-1) !== undefined;
        break;
      case 0x22: {
        const start = i;
        i = endOfString(text, start);
        if (!keyNext) break;
        keyNext = false;
        const written = text.slice(start + 1, i);
        const key: string = written.includes("\\") ? JSON.parse(`"${written}"`) : written;
        const keys = open.at(-1);
        if (keys?.has(key)) {
          throw new VornError("JSON_INVALID", `duplicate key "${key}"`, location);
        }
        keys?.add(key);
      }
    }
  }
}

/** Whether a text nests deeper than `levels`. The text needn't be valid JSON. */
function nestsBeyond(text: string, levels: number): boolean {
  let open = 0;
  for (let i = 0; i < text.length && open <= levels; i++) {
    const c = text.charCodeAt(i);
    if (c === 0x7b || c === 0x5b) open++;
    else if (c === 0x7d || c === 0x5d) open--;
    else if (c === 0x22) i = endOfString(text, i);
  }
  return open > levels;
}

/** The index of the closing quote, or an index past the end without one. */
function endOfString(text: string, start: number): number {
  let i = start + 1;
  while (i < text.length && text.charCodeAt(i) !== 0x22) i += text.charCodeAt(i) === 0x5c ? 2 : 1;
  return i;
}
