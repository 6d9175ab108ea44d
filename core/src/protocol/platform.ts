import { VornError } from "./error.ts";

/** A JSON schema of the supported subset of draft 2020-12. */
export type JsonSchema = boolean | { readonly [keyword: string]: unknown };

/** Everything the core needs from its host. All services are synchronous. */
export interface PlatformServices {
  /** SHA-256 as 64 lower-case hexadecimal digits; a text is hashed as UTF-8. */
  sha256Hex(content: string | Uint8Array): string;
  /** Decompresses raw deflate and fails as soon as the output would exceed `limit` bytes. */
  inflateRaw(compressed: Uint8Array, limit: number): Uint8Array;
  crc32(bytes: Uint8Array): number;
  /** A fresh copy of the schema of that name; throws for an unknown name. */
  schema(name: string): JsonSchema;
}

let installed: PlatformServices | undefined;

/** Installs the host's services for the whole core. */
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
