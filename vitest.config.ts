import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["core/**/*.test.ts", "web/**/*.test.ts", "tests/**/*.test.ts"],
    // a machine that does much else at once is slow, not wrong
    testTimeout: 300_000,
    // starting a process for each file takes a fifth of the time
    pool: "threads",
    setupFiles: ["core/src/testing/setup.ts"],
  },
});
