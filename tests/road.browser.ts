import { readFile } from "node:fs/promises";
import { type Page, expect as playwrightExpect, test } from "@playwright/test";

// a busy machine without a graphics card takes seconds for its first picture
const expect = playwrightExpect.configure({ timeout: 20_000 });

// From the library to a finished run, and the learner's work across visits.

interface Hook {
  snapshot(): { loaded: boolean; state: string; params: Record<string, number> };
  screenOf(target: string): { x: number; y: number } | null;
}

const hook = <Result>(page: Page, read: (lab: Hook) => Result): Promise<Result> =>
  page.evaluate(`(${read})(window.__vorn)`) as Promise<Result>;
const parameters = (page: Page) => hook(page, lab => lab.snapshot().params);

let faults: string[] = [];
test.beforeEach(({ page }) => {
  faults = [];
  page.on("pageerror", error => faults.push(String(error)));
  page.on("console", message => {
    if (message.type() === "error") faults.push(message.text());
  });
});
test.afterEach(() => expect(faults).toEqual([]));

async function openRamp(page: Page, query = ""): Promise<void> {
  await page.goto(`/?lesson=inclined-plane-lesson${query}`);
  await expect(page.locator("#bStart")).toBeEnabled();
}

test("a learner picks a lesson, runs it to its end and goes on with it another day", async ({
  page,
}) => {
  await page.goto("/?lang=en");
  await page.getByRole("searchbox").fill("slide or stay");
  await page
    .getByRole("button", { name: /slide or stay/i })
    .first()
    .dblclick();
  await expect(page.locator("#lessonTitle")).toContainText(/slide or stay/i);
  await expect(page).toHaveURL(/lesson=/);

  await page.locator("#bStart").click();
  await page.locator("#bPause").click();
  expect(await hook(page, lab => lab.snapshot().state)).toBe("paused");
  await page.locator("#bPause").click();
  await expect.poll(() => hook(page, lab => lab.snapshot().state)).toBe("stopped");
  await expect(page.locator("#m_distance")).toContainText(/^1\.5/);

  await page.evaluate("window.__vorn.setParam('mass', 4)");
  await page.locator("#btnSave").click();
  await expect(page.locator("#btnSave")).toHaveAttribute("data-state", "saved");
  await page.goto("/?lang=en");
  await page.getByRole("button", { name: /^continue/i }).click();
  await expect(page.locator("#status")).toHaveText("Project restored.");
  expect(await parameters(page)).toMatchObject({ mass: 4 });
});

test("the ramp turns by its handle, and a tap selects what it meets", async ({ page }) => {
  await openRamp(page);
  const handle = await hook(page, lab => lab.screenOf("handle"));
  const before = await parameters(page);
  if (!handle) throw new Error("the ramp has no handle");
  await page.mouse.move(handle.x, handle.y);
  await page.mouse.down();
  await page.mouse.move(handle.x, handle.y + 60, { steps: 5 });
  await page.mouse.up();
  const after = await parameters(page);
  expect(after.angle).toBeLessThan(before.angle!);
  expect(Number.isInteger(after.angle)).toBe(true);

  const block = await hook(page, lab => lab.screenOf("block"));
  await page.mouse.click(block!.x, block!.y);
  await expect(page.locator("#selInfo")).toContainText(/block/i);
});

test("work goes out as a file and comes back; a foreign file changes nothing", async ({ page }) => {
  await openRamp(page, "&lang=en");
  await page.evaluate("window.__vorn.setParam('mass', 4)");
  const exported = page.waitForEvent("download");
  await page.evaluate("document.getElementById('prjExport').click()");
  const path = await (await exported).path();
  await page.evaluate("window.__vorn.setParam('mass', 2)");

  const choose = (name: string, buffer: Buffer) =>
    page.locator("#file").setInputFiles({ name, buffer, mimeType: "application/octet-stream" });
  await choose("letter.txt", Buffer.from("Dear Sir"));
  await expect(page.locator("#status")).toHaveClass("error");
  expect(await parameters(page)).toMatchObject({ mass: 2 });
  await choose("mine.vornproject", await readFile(path));
  await expect(page.locator("#status")).toHaveText(
    "Project restored from the file: mine.vornproject",
  );
  expect(await parameters(page)).toMatchObject({ mass: 4 });
});
