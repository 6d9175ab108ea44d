import { VornError } from "../protocol/error.ts";
import { requireTextureSize } from "./inspectPng.ts";

/** Returns the size of a JPEG image, as its frame header has it. */
export function inspectJpeg(bytes: Uint8Array, path: string): { width: number; height: number } {
  const refuse = (text: string) => new VornError("GLB_INVALID", text, path);
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  if (bytes.length < 2 || view.getUint16(0) !== 0xffd8) throw refuse("bad JPEG signature");
  for (let at = 2; at + 9 <= bytes.length; ) {
    if (bytes[at] !== 0xff) break;
    const marker = view.getUint8(at + 1);
    if (marker === 0xff) {
      // a marker may have any number of these before it
      at++;
    } else if (isFrame(marker)) {
      const [height, width] = [view.getUint16(at + 5), view.getUint16(at + 7)];
      requireTextureSize(width, height, path, refuse);
      return { width, height };
    } else {
      at += 2 + view.getUint16(at + 2);
    }
  }
  throw refuse("no frame header");
}

/** C4, C8 and CC lie among the markers of frames and stand for tables and an extension. */
const isFrame = (marker: number) =>
  marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
