import { defineConfig } from "vite";

export default defineConfig({
  base: "./",
  build: {
    outDir: "dist",
    sourcemap: true,
    target: "es2022",
    // an inlined asset would be a data: address, which the pages' content policy refuses for styles and fonts
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    rollupOptions: {
      input: ["index.html", "studio.html", "translate.html"],
    },
  },
});
