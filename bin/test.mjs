import { findChromium, installPackages, run } from "./steps.mjs";

installPackages();
const chromium = findChromium();
const tool = (path, ...args) =>
  run("node", [`node_modules/${path}`, ...args], { env: { ...process.env, CHROMIUM: chromium } });

tool("@biomejs/biome/bin/biome", "check", ".");
tool("typescript/bin/tsc", "-p", "core");
tool("typescript/bin/tsc", "-p", ".");
run("node", ["bin/vornpack", "build"]);
tool("vite/bin/vite.js", "build", "--logLevel", "warn");
tool("vitest/vitest.mjs", "run");
tool("@playwright/test/cli.js", "test");
