import { VornError } from "../protocol/error.ts";

const refusedElements = new Set([
  "script",
  "foreignobject",
  "iframe",
  "object",
  "embed",
  "image",
  "audio",
  "video",
  "canvas",
  "animate",
  "set",
  "animatetransform",
  "animatemotion",
  "handler",
  "listener",
]);

// These patterns are run on untrusted text. No two neighbouring parts may match the same
// characters, or backtracking would take minutes on a small file.
const declarations = /<!\s*(?:DOCTYPE|ENTITY)/i;
const prolog = /\s*(?:<\?xml(?=[\s?])[^>]*\?>\s*)?/y;
const blanks = /\s*/y;
const root = /<svg[\s>]/iy;
const tagNames = /<\s*(?:\/\s*)?([\p{L}_:][\p{L}\p{M}\p{N}_:.-]*)/gu;
const eventHandler = /\son[a-z]+\s*=/i;
const outsideHref = /(?:^|[^\w.-])href\s*=\s*["'](?!#)/i;
const outsideResource = /javascript:|data:|@import|expression\s*\(|url\((?!\s*['"]?#)/i;

/** Refuses an SVG image with scripts, animations or references outside itself. */
export function inspectSvg(bytes: Uint8Array, path: string): void {
  const active = (text: string) => new VornError("SVG_ACTIVE_CONTENT", text, path);
  let text: string;
  try {
    text = new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    throw new VornError("SVG_INVALID", "SVG must be UTF-8", path);
  }
  if (declarations.test(text)) throw active("DOCTYPE / ENTITY declarations are not allowed");
  if (!startsWithSvg(text)) throw new VornError("SVG_INVALID", "root element is not <svg>", path);
  for (const [, name = ""] of text.matchAll(tagNames)) {
    if (refusedElements.has(name.slice(name.lastIndexOf(":") + 1).toLowerCase())) {
      throw active(`<${name}> is not allowed`);
    }
  }
  if (eventHandler.test(text)) throw active("event handler attribute");
  if (outsideHref.test(text)) throw active("only fragment (#id) hrefs are allowed");
  if (outsideResource.test(text)) {
    throw active("script/data URL or external resource reference");
  }
}

/** Whether the root element is svg, after any XML declaration and comments. */
function startsWithSvg(text: string): boolean {
  let at = skip(prolog, text, 0);
  while (text.startsWith("<!--", at)) {
    const end = text.indexOf("-->", at + 4);
    if (end < 0) return false;
    at = skip(blanks, text, end + 3);
  }
  root.lastIndex = at;
  return root.test(text);
}

function skip(pattern: RegExp, text: string, at: number): number {
  pattern.lastIndex = at;
  pattern.test(text);
  return pattern.lastIndex;
}
