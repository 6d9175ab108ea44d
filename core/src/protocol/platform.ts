import { VornError } from "./error.ts";

/** A JSON schema of the supported subset of draft 2020-12. */
export type JsonSchema = boolean | { readonly [keyword: string]: unknown };

/** Everything the core needs of its host. All of it answers at once. */
export interface PlatformServices {
  /** SHA-256 as 64 lower-case hexadecimal digits; a text is hashed as UTF-8. */
  sha256Hex(content: string | Uint8Array): string;
  /** Decompresses raw deflate and fails as soon as the output would exceed `limit` bytes. */
  inflateRaw(compressed: Uint8Array, limit: number): Uint8Array;
  crc32(bytes: Uint8Array): number;
  /** A fresh copy of the schema of that name; an unknown name fails. */
  schema(name: string): JsonSchema;
}

let installed: PlatformServices | undefined;

/** Puts the host's services into the core's one slot. */
export function installPlatform(services: PlatformServices): void {
  installed = services;
}

export function platform(): PlatformServices {
  if (!installed) {
    throw new VornError(
      "PLATFORM_MISSING",
      "no platform is installed: load the headless entry core/src/node or install the web platform first",
    );
  }
  return installed;
}
