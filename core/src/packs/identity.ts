import type { PackManifest } from "../documents/manifest.ts";
import { decodeUtf8 } from "../protocol/bytes.ts";
import { readZipArchive } from "./archive.ts";

/** Reads which lesson a pack is, without checking it. */
export function identityOf(pack: Uint8Array): Pick<PackManifest, "id" | "version"> {
  const manifest = readZipArchive(pack).get("manifest.json");
  if (!manifest) throw new Error("the pack has no manifest");
  return JSON.parse(decodeUtf8(manifest));
}
