import type { AssetFacts } from "../lesson/pack.ts";
import { escapePointerToken, VornError } from "../protocol/error.ts";
import type { Steps } from "../protocol/steps.ts";
import { inspectGlb, ModelRoom } from "./inspectGlb.ts";
import { inspectPng } from "./inspectPng.ts";
import { inspectSvg } from "./inspectSvg.ts";

const scriptLikePattern = /<\s*script|javascript:|vbscript:|data:text\/html/i;
const schemePattern =
  /^(?:[a-z][a-z0-9+.-]*:\/\/|(?:javascript|data|vbscript|file|blob|ftp|mailto|tel|about|chrome|intent):)/i;
/** The places of the manifest that may hold a web address. */
const addressPointer = /^(?:\/homepage|\/license\/url|\/authors\/[0-9]+\/url)$/;

/**
 * Returns the part of a text that could be taken for an address or a script, or null. Packs may not
 * contain such texts.
 */
export function activeStart(text: string): string | null {
  return (schemePattern.exec(text.trim()) ?? scriptLikePattern.exec(text))?.[0] ?? null;
}

/** Refuses a document in which any text looks like script or points outside the pack. */
export function rejectActiveStrings(value: unknown, path: string): void {
  // the keys down to the current value, turned into a pointer only for a suspicious text
  const tokens: string[] = [];
  const pointer = () => tokens.map(token => `/${escapePointerToken(token)}`).join("");
  const visit = (value: unknown): void => {
    if (typeof value === "string") {
      if (scriptLikePattern.test(value)) {
        throw new VornError(
          "ACTIVE_CONTENT",
          "script-like content in string value",
          `${path}#${pointer()}`,
        );
      }
      if (
        schemePattern.test(value.trim()) &&
        !(/^https?:\/\//.test(value) && addressPointer.test(pointer()))
      ) {
        throw new VornError(
          "EXTERNAL_REFERENCE",
          `URL / scheme references are not allowed here: ${JSON.stringify(value.slice(0, 60))}`,
          `${path}#${pointer()}`,
        );
      }
    } else if (typeof value === "object" && value !== null) {
      for (const key of Object.keys(value)) {
        tokens.push(key);
        visit((value as Record<string, unknown>)[key]);
        tokens.pop();
      }
    }
  };
  visit(value);
}

/**
 * Inspects every model, image and text of a pack, with a pause after each. Throws for active or
 * malformed content.
 */
export function* inspectAssets(
  files: ReadonlyMap<string, Uint8Array>,
): Steps<Map<string, AssetFacts>> {
  const assets = new Map<string, AssetFacts>();
  const room = new ModelRoom();
  for (const [path, bytes] of files) {
    switch (path.slice(path.lastIndexOf(".")).toLowerCase()) {
      case ".glb":
        assets.set(path, inspectGlb(bytes, path, room));
        break;
      case ".png":
        assets.set(path, inspectPng(bytes, path));
        break;
      case ".svg":
        inspectSvg(bytes, path);
        assets.set(path, {});
        break;
      case ".txt":
      case ".md":
        inspectText(bytes, path);
    }
    yield;
  }
  return assets;
}

function inspectText(bytes: Uint8Array, path: string): void {
  try {
    new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    throw new VornError("TEXT_INVALID", "text files must be UTF-8", path);
  }
  if (bytes.includes(0)) throw new VornError("TEXT_INVALID", "NUL byte in text file", path);
}
