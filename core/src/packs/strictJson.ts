import { messageOf, VornError } from "../protocol/error.ts";

const deepest = 32;
/**
 * `JSON.parse` takes seconds for hundreds of thousands of levels and for millions of values, so
 * such texts are refused first.
 */
const parsable = { levels: 1000, marks: 1_000_000 };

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
  if (exceeds(text, parsable.levels)) throw refuse(`nesting deeper than ${depth} levels`);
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

/**
 * Reads the JSON text of a chosen file like `JSON.parse`, but refuses one that would hold the page.
 * `marks` is the most characters that it may have outside of its strings, which cost the least.
 */
export function parseChosenJson(text: string, marks = parsable.marks): unknown {
  if (exceeds(text, parsable.levels, marks)) {
    throw new VornError("JSON_INVALID", "too many values or levels for a file of this system");
  }
  return JSON.parse(text);
}

/**
 * Whether a text nests deeper than `levels` or has more than `marks` characters outside of its
 * strings. The text needn't be valid JSON.
 */
function exceeds(text: string, levels: number, marks = Number.POSITIVE_INFINITY): boolean {
  let open = 0;
  let seen = 0;
  for (let i = 0; i < text.length; i++) {
    const c = text.charCodeAt(i);
    if (c === 0x22) i = endOfString(text, i);
    else if (++seen > marks) return true;
    else if (c === 0x7b || c === 0x5b) {
      if (++open > levels) return true;
    } else if (c === 0x7d || c === 0x5d) open--;
  }
  return false;
}

/**
 * Takes the items, at most `most`, out of the first list that a JSON object has as a member, so that
 * each can be read by itself. `rest` is the object with this list empty.
 */
export function splitList(text: string, most: number): { rest: string; items: string[] } {
  const items: string[] = [];
  let open = 0;
  let start = 0;
  let item = 0;
  for (let i = 0; i < text.length; i++) {
    const c = text.charCodeAt(i);
    if (c === 0x22) i = endOfString(text, i);
    else if (c === 0x7b || c === 0x5b) {
      if (++open === 2 && c === 0x5b) start = item = i + 1;
    } else if (c === 0x2c && open === 2 && start > 0) {
      if (items.length < most) items.push(text.slice(item, i));
      item = i + 1;
    } else if ((c === 0x7d || c === 0x5d) && open-- === 2 && start > 0) {
      const last = text.slice(item, i);
      if (items.length < most && last.trim() !== "") items.push(last);
      return { rest: text.slice(0, start) + text.slice(i), items };
    }
  }
  return { rest: text, items: [] };
}

/** The index of the closing quote, or the text's length without one. */
function endOfString(text: string, start: number): number {
  // a string may be a whole pack, so its quotes are searched for and not its characters read
  for (let end = text.indexOf('"', start + 1); end >= 0; end = text.indexOf('"', end + 1)) {
    let before = end;
    while (text.charCodeAt(before - 1) === 0x5c) before--;
    if ((end - before) % 2 === 0) return end;
  }
  return text.length;
}
