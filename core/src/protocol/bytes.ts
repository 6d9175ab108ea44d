const alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
const letterCodes = Uint8Array.from(alphabet, letter => letter.charCodeAt(0));
const paddingCode = "=".charCodeAt(0);
const sextets = new Uint8Array(128);
letterCodes.forEach((code, sextet) => {
  sextets[code] = sextet;
});

const encoder = new TextEncoder();
const decoder = new TextDecoder();

export function encodeUtf8(text: string): Uint8Array<ArrayBuffer> {
  return encoder.encode(text);
}

/** Reads UTF-8 leniently: invalid sequences become U+FFFD and a byte-order mark is dropped. */
export function decodeUtf8(bytes: Uint8Array): string {
  return decoder.decode(bytes);
}

/** Collects character codes and decodes them at once, which is much faster than joining strings. */
export function base64Encode(bytes: Uint8Array): string {
  const codes = new Uint8Array(4 * Math.ceil(bytes.length / 3));
  for (let i = 0, out = 0; i < bytes.length; i += 3) {
    const bits = (bytes[i]! << 16) | ((bytes[i + 1] ?? 0) << 8) | (bytes[i + 2] ?? 0);
    codes[out++] = letterCodes[bits >> 18]!;
    codes[out++] = letterCodes[(bits >> 12) & 63]!;
    codes[out++] = letterCodes[(bits >> 6) & 63]!;
    codes[out++] = letterCodes[bits & 63]!;
  }
  const padding = (3 - (bytes.length % 3)) % 3;
  codes.fill(paddingCode, codes.length - padding);
  return decoder.decode(codes);
}

/** Decodes strict base64. Throws "not base64" for anything else. */
export function base64Decode(text: string): Uint8Array<ArrayBuffer> {
  if (text.length % 4 !== 0 || !/^[A-Za-z0-9+/]*={0,2}$/.test(text)) throw new Error("not base64");
  const padding = text.endsWith("==") ? 2 : text.endsWith("=") ? 1 : 0;
  const bytes = new Uint8Array((text.length / 4) * 3 - padding);
  for (let i = 0, out = 0; i < text.length; i += 4) {
    const bits =
      (sextets[text.charCodeAt(i)]! << 18) |
      (sextets[text.charCodeAt(i + 1)]! << 12) |
      (sextets[text.charCodeAt(i + 2)]! << 6) |
      sextets[text.charCodeAt(i + 3)]!;
    bytes[out++] = bits >> 16;
    if (out < bytes.length) bytes[out++] = bits >> 8;
    if (out < bytes.length) bytes[out++] = bits;
  }
  return bytes;
}
