import { test } from "vitest";
import { createEngineRegistry } from "../engines/index.ts";
import { checkPack } from "../packs/check.ts";
import { samplePack } from "./samplePack.ts";
import { type Change } from "./lessonProblems.ts";
export * from "./lessonProblems.ts";
const registry = createEngineRegistry();
let seed = 99;
const random = (n: number) => { seed = (Math.imul(seed, 1664525) + 1013904223) >>> 0; return Math.floor(seed / 2 ** 32 * n); };
const values = [0, -1, 1, 2, 3, 5, 0.5, 1e-9, 1e308, -1e308, 1000, "constructor", "toString", "a", "b", "s", "l", "", [], {}, null, true, false, "__proto__", "mass", {$param:"constructor"}, {$param:"mass"}, {$param:"mass", scale:1e308}];
export function cases(lesson: Change): void {
  test("fuzz", () => {
    let sem = 0, slow = 0; const seen = new Set<string>();
    for (let i = 0; i < 25000; i++) {
      let what = "";
      const bytes = samplePack(p => {
        lesson(p);
        for (let m = 0; m <= random(2); m++) {
          const places: [any, string][] = [];
          const names = Object.keys(p.documents).filter(n => !["scene", "locales/en"].includes(n));
          const name = names[random(names.length)]!;
          (function walk(v: any) { if (typeof v !== "object" || !v) return; for (const k of Object.keys(v)) { places.push([v, k]); walk(v[k]); } })(p.documents[name]);
          const [o, k] = places[random(places.length)]!;
          const mode = random(6);
          if (mode === 0) delete o[k];
          else if (mode === 1 && Array.isArray(o)) o.push(structuredClone(o[k]));
          else if (mode === 2) { const [o2, k2] = places[random(places.length)]!; o[k] = structuredClone(o2[k2]); }
          else { const v = o[k]; const same = [...values, ...places.map(([a, b]) => a[b])].filter(x => typeof x === typeof v && Array.isArray(x) === Array.isArray(v)); o[k] = structuredClone(same[random(same.length)] ?? v); }
          what += name + " " + k + "=" + JSON.stringify(o[k])?.slice(0,200) + "; ";
        }
      });
      const t = performance.now();
      try { const r = checkPack(bytes, registry); if (r.problems.length) sem++; }
      catch (e) { const s = String((e as Error).stack).split("\n").slice(0, 4).join(" | "); if (!seen.has(s.slice(0,150))) { seen.add(s.slice(0,150)); console.log("THROW", what, s); } }
      const d = performance.now() - t; if (d > slow) { slow = d; if (d > 500) console.log("slow", d, what); }
    }
    console.log("semantic refusals", sem, "slowest", slow);
  }, 600000);
}
