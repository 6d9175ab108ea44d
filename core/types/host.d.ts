// The two text codecs exist in every host that runs the core, the page and the headless one alike;
// declaring just them keeps the rest of the page out of the core's reach.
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
