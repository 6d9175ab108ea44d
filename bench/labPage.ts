import { existsSync, readFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { availableParallelism, loadavg, tmpdir } from "node:os";
import { extname, join } from "node:path";
import { gzipSync } from "node:zlib";
import { type Browser, chromium, type Page } from "@playwright/test";
import type { Figure } from "./figure.ts";

// The built Lab page, in a browser of its own.

export const size = { width: 1280, height: 800 };
const patience = 300_000; // ms

interface Spot {
  x: number;
  y: number;
}

interface Hook {
  timing(): { readyMs: number; lastImportMs: number };
  snapshot(): { state: string; webgl: boolean };
  setMode(mode: string): Promise<void>;
  perf(): { fpsMean: number; frameMsP95: number };
  perfReset(): void;
  importBytes(bytes: Uint8Array): Promise<boolean>;
  editorPoint(target: Record<string, string>): Spot | null;
  logicPoint(target: Record<string, string>): Spot | null;
  designPoint(target: Record<string, string>): Spot | null;
  mechMarker(id: string): Spot | null;
}

declare global {
  interface Window {
    __vorn?: Hook;
    /** When the lesson was tapped and when its picture was finished. */
    __opened?: { tapped: number; drawn?: number };
  }
}

/** Builds the page, serves it to a browser without a graphics chip, and takes all down afterwards. */
export async function withLab(
  measure: (browser: Browser, address: string) => Promise<Figure[]>,
): Promise<Figure[]> {
  const steps: {
    findWholeChromium(): string;
    run(command: string, args: string[], options?: object): void;
  } = await import(new URL("../bin/steps.mjs", import.meta.url).href);
  const executablePath = steps.findWholeChromium();
  const folder = await mkdtemp(join(tmpdir(), "vornalis-page-"));
  let server: Server | undefined;
  let browser: Browser | undefined;
  try {
    steps.run("node", ["bin/vornpack", "build"], { stdio: "ignore" });
    const build = ["build", "--outDir", folder, "--emptyOutDir", "--logLevel", "error"];
    steps.run("node", ["node_modules/vite/bin/vite.js", ...build]);
    server = await serve(folder);
    const address = `http://localhost:${(server.address() as AddressInfo).port}/`;
    // WebGL 2 without a graphics card
    const args = ["--use-angle=swiftshader", "--enable-unsafe-swiftshader"];
    browser = await chromium.launch({ executablePath, args });
    console.log(`  in Chromium ${browser.version()}, ${executablePath}`);
    const busy = (100 * loadavg()[0]!) / availableParallelism();
    // other programs make every figure below worse
    const load = { name: "load of the machine before it", value: busy, unit: "%" };
    return [load, ...(await measure(browser, address))];
  } finally {
    await browser?.close();
    server?.close();
    await rm(folder, { recursive: true });
  }
}

const types: Readonly<Record<string, string>> = {
  ".html": "text/html",
  ".js": "text/javascript",
  ".css": "text/css",
  ".json": "application/json",
  ".svg": "image/svg+xml",
  ".woff2": "font/woff2",
};

/** Serves a folder as a website does: texts go out compressed, and are compressed only once. */
async function serve(folder: string): Promise<Server> {
  const packed = new Map<string, Buffer>();
  const server = createServer((request, response) => {
    const { pathname } = new URL(request.url ?? "/", "http://localhost");
    const path = join(folder, pathname.endsWith("/") ? `${pathname}index.html` : pathname);
    if (!existsSync(path)) {
      response.writeHead(404).end();
      return;
    }
    const body = packed.get(path) ?? gzipSync(readFileSync(path));
    packed.set(path, body);
    const type = types[extname(path)] ?? "application/octet-stream";
    response.writeHead(200, { "content-type": type, "content-encoding": "gzip" }).end(body);
  });
  await new Promise<void>(resolve => server.listen(0, "localhost", resolve));
  return server;
}

/** A page that a visitor sees for the first time, once it has its hook for automation. */
export async function visit(browser: Browser, address: string, hook = "__vorn"): Promise<Page> {
  const context = await browser.newContext({ viewport: size, locale: "en" });
  // on a busy machine the figures are poor, but there are some
  context.setDefaultTimeout(patience);
  // the loader of these files wraps every named function in a call of this one
  await context.addInitScript("globalThis.__name = named => named");
  const page = await context.newPage();
  await page.goto(address);
  await page.waitForFunction(name => name in window, hook);
  return page;
}

/** As long as a learner looks for a lesson, at the least. */
export async function settle(page: Page): Promise<void> {
  await page.waitForFunction(() => window.__vorn?.snapshot().webgl);
  await page.waitForTimeout(2000);
}
