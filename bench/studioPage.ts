import type { Browser, Page } from "@playwright/test";
import type { StudioDraft } from "../web/studio/model/draft.ts";
import { draftKind, type LessonKind } from "../web/studio/model/kinds.ts";
import { type Figure, median } from "./figure.ts";
import { visit, withLab } from "./labPage.ts";
import { largestLessons } from "./largestLessons.ts";

const hook = "__studio";
const visits = 5;
const keystrokes = 20;
const checks = 3;

/** What a teacher waits for in the built Studio page: aims are 400 ms, and 16 ms for all others. */
export const figures = () =>
  withLab(async (browser, address) => {
    const studio = `${address}studio.html?lang=en`;
    const found = [await start(browser, studio)];
    // one after the other: pages that compute at the same time slow each other
    for (const draft of largestLessons()) found.push(...(await work(browser, studio, draft)));
    return found;
  });

async function start(browser: Browser, address: string): Promise<Figure> {
  const times: number[] = [];
  while (times.length < visits) {
    const page = await visit(browser, address, hook);
    // the page shows nothing before the choice of a lesson
    times.push(
      await page.evaluate(
        () => performance.getEntriesByName("first-contentful-paint")[0]?.startTime ?? Number.NaN,
      ),
    );
    await page.context().close();
  }
  return { name: `the choice of a lesson, median of ${visits}`, value: median(times), unit: "ms" };
}

/** Types into the title of the lesson, and changes its model in the panel. */
async function work(browser: Browser, address: string, draft: StudioDraft): Promise<Figure[]> {
  const page = await visit(browser, address, hook);
  await open(page, draft);
  const kind = draftKind(draft);
  const stroke = await keystroke(page);
  await browser.startTracing(undefined, { categories: ["toplevel", "blink.user_timing"] });
  await change(page, kind);
  const trace = (await browser.stopTracing()).toString();
  const { traceEvents }: { traceEvents: TraceEvent[] } = JSON.parse(trace);
  await page.context().close();
  const figure = (name: string, value: number) => ({ name: `${kind}: ${name}`, value, unit: "ms" });
  return [
    figure("keystroke to picture", stroke),
    figure("longest task of a check", longestTask(traceEvents, kind, "letter")),
    ...(edits[kind]
      ? [figure("the same after an edit of its model", longestTask(traceEvents, kind, "edit"))]
      : []),
  ];
}

async function change(page: Page, kind: LessonKind): Promise<void> {
  const checked = async (what: Change, action: () => Promise<unknown>) => {
    await action();
    await page.evaluate(async name => {
      await new Promise(requestAnimationFrame);
      await new Promise(resolve => setTimeout(resolve));
      performance.mark(name);
    }, `${kind}: ${what}`);
    await settled(page);
    await page.evaluate(name => void performance.mark(name), `${kind}: checked`);
  };
  for (let i = 0; i < checks; i++) await checked("letter", () => type(page));
  const edit = edits[kind];
  if (!edit) return;
  const press = (button: string) => page.locator(`[data-panel] [id$="${button}"]`).first().click();
  await checked("edit", () => edit(page));
  await checked("edit", () => press("tUndo"));
  await checked("edit", () => press("tRedo"));
}

/** Brings the draft into the page as a backup does, since not every one could be exported. */
async function open(page: Page, draft: StudioDraft): Promise<void> {
  const record = { uid: "largest", title: "", updatedAt: "2030", draft, source: null };
  const backup = { format: "vornalis-studio-drafts", version: 1, drafts: [record] };
  const buffer = Buffer.from(JSON.stringify(backup));
  const file = { name: "a.vorndrafts", mimeType: "application/json", buffer };
  await page.locator("#drFile").setInputFiles(file);
  await page.locator("#sStatus", { hasText: "Restored drafts: 1" }).waitFor();
  await page.locator("#sStartDrafts").click();
  await page.locator("#sDrafts").selectOption("largest");
  await page.locator('[data-k="info::title:en"]').waitFor();
  await settled(page);
  // an error would spare the page most of each check
  const packed = await page.evaluate("__studio.bytes() !== null");
  if (!packed) throw new Error(`the largest ${draftKind(draft)} lesson has errors in the page`);
}

/** Waits until the page has checked and stored everything and computes nothing more. */
async function settled(page: Page): Promise<void> {
  while (!(await page.evaluate("__studio.settled()"))) await page.waitForTimeout(100);
}

/** The processor's time from a letter until its picture is handed over to be drawn. */
async function keystroke(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  const busy = async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    return 1000 * (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN);
  };
  const times: number[] = [];
  while (times.length < keystrokes) {
    const before = await busy();
    await type(page);
    times.push((await busy()) - before);
  }
  await session.detach();
  await settled(page);
  return median(times);
}

const type = (page: Page) =>
  page.evaluate(async () => {
    const input = document.querySelector<HTMLInputElement>(".lessonhead input");
    if (!input) throw new Error("no lesson is open");
    input.value += "a";
    input.dispatchEvent(new InputEvent("input", { bubbles: true }));
    await new Promise(requestAnimationFrame);
  });

type Edit = (page: Page) => Promise<void>;

/** Taps the thing at the place that the page's hook returns for this call, and removes it. */
const remove =
  (call: string): Edit =>
  async page => {
    const { x, y } = await spot(page, call);
    await page.mouse.click(x, y);
    await page.locator('[data-panel] [id$="tDelete"]').first().click();
  };

async function spot(page: Page, call: string): Promise<{ x: number; y: number }> {
  const found = await page.evaluate(`__studio.${call}`);
  if (!found) throw new Error(`${call} finds nothing in the picture`);
  return found as { x: number; y: number };
}

/** A change of each kind's model, where it is drawn. */
const edits: { readonly [Kind in LessonKind]?: Edit } = {
  electrical: remove('point({ kind: "part", id: "r9" })'),
  kinematics: remove('kinMarker("design", "rod0.b")'),
  logic: remove('logicPoint("design", { kind: "part", id: "or3" })'),
  structure: remove('designPoint("design", { kind: "member", id: "m40" })'),
  program: remove('designPoint("design", { kind: "state", id: "s9" })'),
  pcb: remove('designPoint("design", { kind: "trace", id: "t100" })'),
  thermal: remove('designPoint("design", { kind: "link", id: "l9" })'),
  optics: remove('designPoint("design", { kind: "mirror", id: "m5" })'),
  fluid: remove('designPoint("design", { kind: "pipe", id: "p20" })'),
  async control(page) {
    const strength = page.locator("[data-panel] input.num").first();
    await strength.fill("3");
    await strength.blur();
  },
  async robot(page) {
    const { x, y } = await spot(page, 'designPoint("design", { kind: "robot" })');
    await page.mouse.move(x, y);
    await page.mouse.down();
    await page.mouse.move(x + 30, y - 10, { steps: 3 });
    await page.mouse.up();
  },
};

type Change = "letter" | "edit";

interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  ts: number;
  /** Microseconds of the processor. */
  tdur?: number;
}

/**
 * The longest time for which the page couldn't answer after such a change, from the change's own
 * picture until everything was checked. It is the processor's time, whatever else the machine does.
 */
function longestTask(events: readonly TraceEvent[], kind: LessonKind, what: Change): number {
  const named = (name: string) =>
    events.filter(event => event.name === `${kind}: ${name}`).sort((a, b) => a.ts - b.ts);
  const times = named(what).map(drawn => {
    const checked = named("checked").find(({ ts }) => ts > drawn.ts);
    if (!checked) throw new Error(`the trace lacks the end of a check of ${kind}`);
    // other threads don't hold the page
    const tasks = events.filter(
      ({ name, pid, tid, ts }) =>
        name.endsWith("RunTask") &&
        pid === drawn.pid &&
        tid === drawn.tid &&
        ts > drawn.ts &&
        ts < checked.ts,
    );
    return Math.max(...tasks.map(({ tdur = 0 }) => tdur)) / 1000;
  });
  return Math.max(...times);
}
