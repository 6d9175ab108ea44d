import { deflateSync } from "fflate";
import { checkPack } from "../core/src/packs/check.ts";
import { loadPack } from "../core/src/packs/loadPack.ts";
import { inflateRaw, sha256Hex } from "../core/src/packs/services.ts";
import { type Figure, medianMs } from "./figure.ts";
import { libraryLessons, registry } from "./library.ts";

const megabytes = 8;

/** The time to check each lesson of the library, and the speed of the two parts that grow with size. */
export function figures(): Figure[] {
  const lessons = libraryLessons();
  const checks = lessons.map(({ entry, bytes }): Figure => {
    const value = medianMs(20, () => checkPack(bytes, registry));
    return {
      name: `check ${entry.name} (${(entry.size / 1000).toFixed(1)} kB)`,
      value,
      unit: "ms",
    };
  });

  const content = new Uint8Array(megabytes * 1e6);
  const files = lessons.flatMap(({ bytes }) => [...loadPack(bytes).files.values()]);
  for (let at = 0, i = 0; at < content.length; i = (i + 1) % files.length) {
    const file = files[i]?.subarray(0, content.length - at) ?? content;
    content.set(file, at);
    at += file.length;
  }
  const packed = deflateSync(content);
  const perSecond = (name: string, action: () => void): Figure => {
    return { name, value: megabytes / (medianMs(20, action) / 1000), unit: "MB/s" };
  };
  return [
    ...checks,
    perSecond("SHA-256", () => sha256Hex(content)),
    perSecond("inflate", () => inflateRaw(packed, content.length)),
  ];
}
