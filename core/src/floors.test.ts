import { readdirSync, readFileSync } from "node:fs";
import { dirname, join, normalize } from "node:path";
import { fileURLToPath } from "node:url";
import { expect, test } from "vitest";

const root = fileURLToPath(new URL("../../", import.meta.url));

/** The imports by which one folder uses another that comes after it in the list. */
function upwardImports(folder: string, floors: readonly string[]): string[] {
  const floorOf = (path: string) => floors.indexOf(path.slice(folder.length + 1).split("/")[0]!);
  const files = readdirSync(join(root, folder), { recursive: true, encoding: "utf8" });
  return files
    .filter(file => file.endsWith(".ts") && !file.endsWith(".test.ts"))
    .flatMap(file => {
      const path = `${folder}/${file}`;
      const source = readFileSync(join(root, path), "utf8");
      const imports = source.matchAll(/(?:from|import\()\s*"(\.[^"]+)"/g);
      return Array.from(imports, ([, target]) => normalize(join(dirname(path), target!)))
        .filter(target => target.startsWith(`${folder}/`))
        .filter(target => floorOf(path) >= 0 && floorOf(target) > floorOf(path))
        .map(target => `${path} uses ${target}`);
    });
}

test.each([
  [
    "core/src",
    "protocol",
    "documents",
    "engines",
    "designs",
    "lesson",
    "run",
    "builders",
    "packs",
    "node",
  ],
  // no page uses another, whichever of them comes first
  ["web", "i18n", "platform", "page", "tools", "lab", "studio", "translate"],
  ["web", "i18n", "platform", "page", "tools", "translate", "studio", "lab"],
])("each folder of %s uses only those before it", (folder, ...floors) => {
  expect(upwardImports(folder, floors)).toEqual([]);
});
