import { existsSync, readFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { availableParallelism, loadavg, tmpdir } from "node:os";
import { extname, join } from "node:path";
import { gzipSync } from "node:zlib";
import { type Browser, type CDPSession, chromium, type Page } from "@playwright/test";
import { type Figure, median } from "./figure.ts";
import { largestCircuit } from "./largestDesigns.ts";
import { logicEdits } from "./logicEdits.ts";
import { mechanismEdits } from "./mechanismEdits.ts";

const coldLoads = 10;
const runSeconds = 3;
const size = { width: 1280, height: 800 };

/** One of each sort of stage: a moving body, a mechanism, a circuit's diagram, designs of three kinds. */
const opened = [
  "Friction: slide or stay?",
  "The windscreen wiper",
  "An electric circuit",
  "A bridge of triangles",
  "Robot, stop!",
  "A cup in a sock",
];
/** Lessons that move longer than they are measured. */
const running = ["four-bar", "robotics-stop"];

interface Hook {
  timing(): { readyMs: number; lastImportMs: number };
  snapshot(): { state: string; webgl: boolean };
  setMode(mode: string): Promise<void>;
  perf(): { fpsMean: number; frameMsP95: number };
  perfReset(): void;
  importBytes(bytes: Uint8Array): Promise<boolean>;
  editorPoint(target: Record<string, string>): { x: number; y: number } | null;
  mechMarker(id: string): { x: number; y: number } | null;
}

declare global {
  interface Window {
    __vorn?: Hook;
    /** When the lesson was tapped and when its picture was finished. */
    __opened?: { tapped: number; drawn?: number };
  }
}

/** How quickly the built Lab page comes, opens lessons and draws, each in a browser without a past. */
export async function figures(): Promise<Figure[]> {
  const steps: {
    findChromium(): string;
    run(command: string, args: string[], options?: object): void;
  } = await import(new URL("../bin/steps.mjs", import.meta.url).href);
  const executablePath = steps.findChromium();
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
    const busy = (100 * loadavg()[0]!) / availableParallelism();
    return [
      // other programs make every figure below worse
      { name: "load of the machine before it", value: busy, unit: "%" },
      ...(await start(browser, address)),
      ...(await openings(browser, address)),
      ...(await frames(browser, address)),
      ...(await edits(browser, address)),
      ...(await logicEdits(await visit(browser, address))),
      ...(await buildingEdits(browser, address)),
    ];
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

/** A page that a visitor sees for the first time, once the library can be used. */
async function visit(browser: Browser, address: string): Promise<Page> {
  const context = await browser.newContext({ viewport: size, locale: "en" });
  // the loader of these files wraps every named function in a call of this one
  await context.addInitScript("globalThis.__name = named => named");
  const page = await context.newPage();
  await page.goto(address);
  await page.waitForFunction(() => window.__vorn !== undefined);
  return page;
}

/** As long as a learner looks for a lesson, at the least. */
async function settle(page: Page): Promise<void> {
  await page.waitForFunction(() => window.__vorn?.snapshot().webgl);
  await page.waitForTimeout(2000);
}

/**
 * When a page that nobody watches says that it is ready. A page that Playwright opens reports its
 * requests with the place in the script that made them, for which the browser parses it once more.
 */
async function coldLoad(session: CDPSession, address: string): Promise<number> {
  const { browserContextId } = await session.send("Target.createBrowserContext");
  const { targetId } = await session.send("Target.createTarget", {
    url: "about:blank",
    browserContextId,
    ...size,
  });
  const { sessionId } = await session.send("Target.attachToTarget", { targetId, flatten: false });
  let id = 0;
  const send = async (method: string, params: object) => {
    const message = JSON.stringify({ id: ++id, method, params });
    const answer = new Promise<string>(resolve =>
      session.once("Target.receivedMessageFromTarget", event => resolve(event.message)),
    );
    await session.send("Target.sendMessageToTarget", { sessionId, message });
    return JSON.parse(await answer).result;
  };
  // the new tab itself is there before anybody enters an address
  await new Promise(resolve => setTimeout(resolve, 500));
  await send("Page.navigate", { url: address });
  let ready: number | undefined;
  while (!ready) {
    // rarely, as each question takes the page's time
    await new Promise(resolve => setTimeout(resolve, 1000));
    const expression = "window.__vorn?.timing().readyMs";
    ready = (await send("Runtime.evaluate", { expression })).result.value;
  }
  await session.send("Target.disposeBrowserContext", { browserContextId });
  return ready;
}

async function start(browser: Browser, address: string): Promise<Figure[]> {
  const session = await browser.newBrowserCDPSession();
  // the first one also starts what the browser itself needs
  await coldLoad(session, address);
  const times: number[] = [];
  while (times.length < coldLoads) times.push(await coldLoad(session, address));

  const page = await visit(browser, address);
  await settle(page);
  const [first, later] = await page.evaluate(() => {
    const ready = window.__vorn?.timing().readyMs ?? 0;
    const code = performance
      .getEntriesByType("resource")
      .filter(({ name }) => /\.(js|css)$/.test(name)) as PerformanceResourceTiming[];
    const sum = (files: PerformanceResourceTiming[]) =>
      files.reduce((total, file) => total + file.encodedBodySize, 0) / 1000;
    return [
      sum(code.filter(file => file.startTime < ready)),
      sum(code.filter(file => file.startTime >= ready)),
    ] as const;
  });
  await page.context().close();
  return [
    { name: `ready, median of ${coldLoads} cold loads`, value: median(times), unit: "ms" },
    { name: "ready, the quickest of them", value: Math.min(...times), unit: "ms" },
    { name: "script and style until then, compressed", value: first, unit: "kB" },
    { name: "script and style fetched after it, compressed", value: later, unit: "kB" },
  ];
}

/** Opens lessons as the first of a visit, and then once more in a page that has opened others. */
async function openings(browser: Browser, address: string): Promise<Figure[]> {
  const first: number[] = [];
  for (const title of opened) {
    const page = await visit(browser, address);
    await settle(page);
    first.push(await openLesson(page, title));
    await page.context().close();
  }
  const next: number[] = [];
  const page = await visit(browser, address);
  await settle(page);
  for (const title of opened) {
    next.push(await openLesson(page, title));
    await page.locator("#btnLibrary").click();
  }
  await page.context().close();
  return [
    { name: "a visit's first lesson, from tap to picture", value: median(first), unit: "ms" },
    { name: "its next lessons", value: median(next.slice(1)), unit: "ms" },
  ];
}

/** From the tap on a lesson's card until the graphics chip has finished its picture. */
async function openLesson(page: Page, title: string): Promise<number> {
  await page.getByRole("searchbox").fill(title);
  await page.evaluate(() => {
    delete window.__opened;
    const before = window.__vorn?.timing().lastImportMs;
    const finish = () => {
      // reading a pixel waits for everything that was drawn
      const gl = document.querySelector("canvas")?.getContext("webgl2");
      gl?.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, new Uint8Array(4));
      if (window.__opened) window.__opened.drawn = performance.now();
    };
    const watch = () => {
      // the page draws in the frame that sees the lesson open
      if (window.__vorn?.timing().lastImportMs === before) requestAnimationFrame(watch);
      else setTimeout(finish);
    };
    const tapped = (event: Event) => {
      window.__opened = { tapped: event.timeStamp };
      watch();
    };
    addEventListener("click", tapped, { capture: true, once: true });
  });
  const card = page.locator(".lib-lesson").first();
  await card.hover();
  await page.waitForTimeout(300);
  await card.click();
  await page.waitForFunction(() => window.__opened?.drawn);
  return page.evaluate(() => (window.__opened?.drawn ?? 0) - (window.__opened?.tapped ?? 0));
}

/** What a learner waits for after each change of the largest design. */
async function buildingEdits(browser: Browser, address: string): Promise<Figure[]> {
  const page = await visit(browser, address);
  await settle(page);
  const figures = await mechanismEdits(page);
  await page.context().close();
  return figures;
}

async function frames(browser: Browser, address: string): Promise<Figure[]> {
  const figures: Figure[] = [];
  for (const name of running) {
    const page = await visit(browser, `${address}?lesson=${name}`);
    await page.locator("#bStart:enabled").waitFor();
    await page.evaluate(() => window.__vorn?.setMode("guided"));
    await page.locator("#bStart").click();
    // the first frames still upload the scene
    await page.waitForTimeout(1000);
    await page.evaluate(() => window.__vorn?.perfReset());
    await page.waitForTimeout(runSeconds * 1000);
    const { state, perf } = await page.evaluate(() => {
      return { state: window.__vorn?.snapshot().state, perf: window.__vorn?.perf() };
    });
    if (state !== "running") throw new Error(`${name}: ${state} after ${runSeconds} s`);
    figures.push({ name: `${name} running`, value: perf?.fpsMean ?? 0, unit: "frames/s" });
    await page.context().close();
  }
  return figures;
}

/** What an edit of the largest circuit costs the page, from the event to the finished picture. */
async function edits(browser: Browser, address: string): Promise<Figure[]> {
  const page = await visit(browser, address);
  await settle(page);
  const opened = await page.evaluate(
    pack => window.__vorn?.importBytes(Uint8Array.from(pack)),
    [...largestCircuit()],
  );
  if (!opened) throw new Error("the largest circuit is refused");
  await page.locator("#editorSvg").waitFor();
  await page.waitForTimeout(1000);
  const times = await page.evaluate(async () => {
    const board = document.getElementById("editorSvg")!;
    const part = window.__vorn?.editorPoint({ kind: "part", id: "r1" });
    if (!part) throw new Error("the board is not there");
    const channel = new MessageChannel();
    const pointer = (type: string, x: number, y: number) =>
      board.dispatchEvent(
        new PointerEvent(type, { clientX: x, clientY: y, pointerId: 1, pointerType: "mouse" }),
      );
    /** Does something at the beginning of a frame and waits until that frame is painted. */
    const cost = (action: () => void) =>
      new Promise<number>(resolve => {
        requestAnimationFrame(() => {
          const began = performance.now();
          action();
          channel.port1.onmessage = () => resolve(performance.now() - began);
          channel.port2.postMessage(null);
        });
      });
    // only a pointer that is really down can be captured
    board.setPointerCapture = () => {};
    const drag: number[] = [];
    pointer("pointerdown", part.x, part.y);
    for (let step = 1; step <= 60; step++) {
      const [x, y] = [part.x + 4 * step, part.y + 3 * step];
      drag.push(await cost(() => pointer("pointermove", x, y)));
    }
    pointer("pointerup", part.x, part.y);
    const turn: number[] = [];
    const key = (name: string) =>
      document.dispatchEvent(new KeyboardEvent("keydown", { key: name, bubbles: true }));
    for (let step = 0; step < 40; step++) turn.push(await cost(() => key("r")));
    return { drag, turn };
  });
  await page.context().close();
  return [
    { name: "circuit: a dragged part, to picture", value: median(times.drag), unit: "ms" },
    { name: "circuit: the quickest step of the drag", value: Math.min(...times.drag), unit: "ms" },
    { name: "circuit: an edit, to picture", value: median(times.turn), unit: "ms" },
    { name: "circuit: the quickest edit", value: Math.min(...times.turn), unit: "ms" },
  ];
}
