import type { Plugin } from "vite";

/** The whole code of a file that hands on a bundle's exports under their own names. */
const stub = /^export\{[\w$,]+\}from"\.\/([^"]+)";?\s*$/;

/**
 * A module that is imported on demand and lies in a bundle gets a file that only hands on the
 * bundle's exports: one more request for a phone to wait for. This has the bundle imported itself.
 */
export function withoutStubs(): Plugin {
  return {
    name: "without-stubs",
    apply: "build",
    generateBundle: {
      // what each import needs is listed afterwards, from the files that are left
      order: "pre",
      handler(_options, files) {
        const chunks = Object.values(files).filter(file => file.type === "chunk");
        for (const { fileName, code, isEntry } of chunks) {
          const [, bundle] = stub.exec(code) ?? [];
          if (bundle === undefined || isEntry) continue;
          const address = `import(\`./${fileName.slice(fileName.lastIndexOf("/") + 1)}\``;
          // as long as before, for the source maps
          const direct = `import(\`./${bundle}\``.padEnd(address.length);
          for (const importer of chunks) {
            if (importer.dynamicImports.includes(fileName)) {
              importer.code = importer.code.replaceAll(address, direct);
            }
          }
          delete files[fileName];
        }
      },
    },
  };
}
