import { defineConfig, devices } from "@playwright/test";

const port = Number(process.env.PORT ?? 4173);

export default defineConfig({
  testDir: "tests",
  testMatch: "**/*.browser.ts",
  outputDir: "test-results",
  fullyParallel: true,
  workers: "100%",
  // a machine that does much else at once is slow, not wrong
  timeout: 300_000,
  expect: { toPass: { intervals: [100] } },
  reporter: [["list"]],
  use: {
    ...devices["Desktop Chrome"],
    // a page of its own for each test takes half as long again: what a test stores is cleared after it
    reuseContext: true,
    baseURL: `http://localhost:${port}`,
    launchOptions: {
      executablePath: process.env.CHROMIUM ?? "/usr/bin/chromium-headless-shell",
      // WebGL 2 without a graphics card; the page itself is drawn faster without it
      args: [
        "--use-angle=swiftshader",
        "--enable-unsafe-swiftshader",
        "--disable-gpu-rasterization",
        "--disable-gpu-compositing",
        // a page is gone before the threads that optimise its code pay off
        "--js-flags=--single-threaded",
      ],
    },
  },
  webServer: {
    command: `node node_modules/vite/bin/vite.js preview --port ${port} --strictPort --bypass-lock`,
    port,
    reuseExistingServer: true,
  },
});
