import { findChromium, installPackages, root, run } from "./steps.mjs";

// Makes the README's picture anew: a lesson after its run, with drawing, readings and explanation.
installPackages();
const executablePath = findChromium();
run("node", ["bin/vornpack", "build"]);
run("node", ["node_modules/vite/bin/vite.js", "build", "--logLevel", "warn"]);

const { preview } = await import("vite");
const { chromium } = await import("@playwright/test");
const server = await preview({ root, logLevel: "warn", preview: { port: 0 } });
const browser = await chromium.launch({ executablePath });
try {
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
  await page.goto(`${server.resolvedUrls.local[0]}?lang=en&lesson=structures-bridge`);
  await page.locator("#bStart:enabled").waitFor();
  await page.locator("#modeGuided").click();
  await page.locator("#bStart").click();
  await page.waitForFunction(() => window.__vorn.snapshot().state === "stopped");
  await page.locator("#tabResults").click();
  // the buttons' colours change slowly
  await page.waitForTimeout(1000);
  await page.screenshot({ path: `${root}docs/lab.png` });
} finally {
  await browser.close();
  await server.close();
}
