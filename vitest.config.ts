import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["core/**/*.test.ts", "web/**/*.test.ts", "tests/**/*.test.ts"],
    setupFiles: ["core/src/testing/setup.ts"],
  },
});
