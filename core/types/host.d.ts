// Both hosts of the core, browsers and Node, have these. Declaring only them keeps the rest of the
// DOM out of the core.
interface TextEncoder {
  encode(text?: string): Uint8Array<ArrayBuffer>;
}
interface TextDecoder {
  decode(bytes?: ArrayBufferView | ArrayBuffer): string;
}
declare var TextEncoder: { new (): TextEncoder };
declare var TextDecoder: {
  new (label?: string, options?: { fatal?: boolean; ignoreBOM?: boolean }): TextDecoder;
};
declare function structuredClone<T>(value: T): T;
