/*
 * Walks a PNG chunk by chunk from the signature to IEND and takes the size from the leading IHDR.
 * Damaged structure is refused with PNG_INVALID as soon as it is met, and the size limits are
 * checked last. The JPEG reader shares that last check and passes its own `refuse`, so a zero
 * dimension is reported under the code of its format.
 */
import { VornError } from "../protocol/error.ts";
import { platform } from "../protocol/platform.ts";

/** The longest side of an image in pixels. */
const maxTextureSide = 2048;

const signature = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];

/** Returns the size of a PNG image. Verifies its chunks, but doesn't decompress its pixels. */
export function inspectPng(bytes: Uint8Array, path: string): { width: number; height: number } {
  const refuse = (text: string) => new VornError("PNG_INVALID", text, path);
  if (!signature.every((byte, i) => bytes[i] === byte)) throw refuse("bad PNG signature");
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  let width = 0;
  let height = 0;
  let hasData = false;
  let ended = false;
  let at = signature.length;
  while (at < bytes.length && !ended) {
    if (at + 8 > bytes.length) throw refuse("truncated chunk header");
    const length = view.getUint32(at);
    // The 12 bytes are the length, type and CRC fields around the data: an IHDR at 8 with 13 data
    // bytes ends at 33. The length is unsigned, so each pass moves forward.
    const next = at + length + 12;
    if (next > bytes.length) throw refuse("chunk runs past end of file");
    const type = String.fromCharCode(...bytes.subarray(at + 4, at + 8));
    // The CRC covers type and data but not the length field.
    if (platform().crc32(bytes.subarray(at + 4, next - 4)) !== view.getUint32(next - 4)) {
      throw refuse(`CRC mismatch in chunk ${type}`);
    }
    if (at === signature.length) {
      if (type !== "IHDR" || length !== 13) throw refuse("first chunk must be IHDR");
      width = view.getUint32(at + 8);
      height = view.getUint32(at + 12);
    }
    hasData ||= type === "IDAT";
    ended = type === "IEND";
    at = next;
  }
  if (!hasData || !ended) throw refuse("missing IDAT or IEND");
  if (at < bytes.length) throw refuse("trailing data after IEND");
  requireTextureSize(width, height, path, refuse);
  return { width, height };
}

/** Throws for an image that has no pixels or is too large for a phone. */
export function requireTextureSize(
  width: number,
  height: number,
  path: string,
  refuse: (text: string) => VornError,
): void {
  if (width === 0 || height === 0) throw refuse("zero image dimension");
  if (Math.max(width, height) <= maxTextureSide) return;
  const text = `${width}x${height} exceeds ${maxTextureSide} px`;
  // Bypasses `refuse`, so both formats report an oversized image under one code.
  throw new VornError("TEXTURE_TOO_LARGE", text, path);
}
