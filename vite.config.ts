import { defineConfig, type Rolldown } from "vite";

/**
 * What a visit to the Lab always needs together, by the module that brings it in. Each is one file
 * with everything that the ones before it don't have: a phone spends longer on thirty small files
 * than on one large one.
 */
const bundles = [
  ["lab", "/web/lab/main.ts"],
  ["lesson", "/web/tools/lessonCode.ts"],
  ["view", "/web/tools/stage/view3d.ts"],
] as const;
/** What the editors share. */
const building = /\/web\/tools\/(boards|editing|widgets)\/|\/web\/tools\/builders\/[^/]+$/;

export default defineConfig({
  base: "./",
  build: {
    outDir: "dist",
    sourcemap: true,
    target: "es2022",
    // an inlined asset would be a data: address, which the pages' content policy refuses for styles and fonts
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 800,
  },
  environments: {
    client: {
      build: {
        rollupOptions: {
          input: ["index.html"],
          output: {
            codeSplitting: {
              groups: [{ name: labBundle(), debugName: "lab" }],
              // `labBundle` knows where each module belongs
              includeDependenciesRecursively: false,
            },
          },
        },
      },
    },
    authors: {
      consumer: "client",
      build: { emptyOutDir: false, rollupOptions: { input: ["studio.html", "translate.html"] } },
    },
  },
  builder: {
    // built on its own, the Lab isn't cut up by what the authors' pages share with it
    async buildApp({ build, environments }) {
      for (const page of ["client", "authors"]) await build(environments[page]!);
    },
  },
});

function labBundle(): (id: string, context: Rolldown.ChunkingContext) => string | null {
  let found: Map<string, string> | undefined;
  return (id, context) => {
    if (!found) {
      found = new Map();
      for (const [name, root] of bundles) {
        const open = [`${import.meta.dirname}${root}`];
        for (let next = open.pop(); next; next = open.pop()) {
          if (found.has(next)) continue;
          found.set(next, name);
          open.push(...(context.getModuleInfo(next)?.importedIds ?? []));
        }
      }
    }
    return found.get(id) ?? (building.test(id) ? "building" : null);
  };
}
