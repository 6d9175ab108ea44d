import type { Browser, CDPSession, Page } from "@playwright/test";
import { type Figure, median } from "./figure.ts";
import { settle, size, visit, withLab } from "./labPage.ts";

const coldLoads = 10;
const runSeconds = 3;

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
const running = ["four-bar", "robotics-zigzag"];

/** How quickly the built Lab page comes, opens lessons and draws, each in a browser without a past. */
export const figures = () =>
  withLab(async (browser, address) => [
    ...(await start(browser, address)),
    ...(await openings(browser, address)),
    ...(await frames(browser, address)),
  ]);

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
