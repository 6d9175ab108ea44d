import AxeBuilder from "@axe-core/playwright";
import type { Page } from "@playwright/test";
import { glassesLesson, periscopeLesson } from "./opticsLesson.ts";
import { expect, type LabHook, lessonOpen, test } from "./page.ts";

// The learner leads the light to where it is wanted, with real pointers and keys.

interface Thing {
  id: string;
  x: number;
  y: number;
  angle: number;
}

interface DesignHook {
  designPoint(target: Record<string, string>): { x: number; y: number } | null;
  designEditor(): {
    design: { mirrors: Thing[]; lenses: Thing[] };
    challenges: Record<string, object>;
    drawn: { hits: number; angles: string[] };
  };
}

const read = (page: Page) =>
  page.evaluate(() => (window as unknown as { __vorn: DesignHook }).__vorn.designEditor());
const hits = (page: Page) => read(page).then(({ drawn }) => drawn.hits);
const solved = (page: Page) => read(page).then(({ challenges }) => Object.keys(challenges));

async function open(page: Page, lesson: Uint8Array, lang = "en"): Promise<void> {
  await page.goto(`/?lang=${lang}`);
  await page.waitForFunction(() => "__vorn" in window);
  await page.evaluate(
    list => (window as unknown as { __vorn: LabHook }).__vorn.importBytes(Uint8Array.from(list)),
    [...lesson],
  );
  await lessonOpen(page);
  await expect(page.locator("#opticsSvg")).toBeVisible();
}

/** A place in centimetres, a thing by its kind and id, or the handle that turns the selected one. */
type Place = [x: number, y: number] | `${string}:${string}` | "turn";

async function pointOf(page: Page, place: Place): Promise<{ x: number; y: number }> {
  const [kind = "", id = ""] = typeof place === "string" ? place.split(":") : [];
  const target: Record<string, string> =
    typeof place !== "string"
      ? { kind: "board", x: String(place[0]), y: String(place[1]) }
      : id
        ? { kind, id }
        : { kind };
  const point = await page.evaluate(
    wanted => (window as unknown as { __vorn: DesignHook }).__vorn.designPoint(wanted),
    target,
  );
  if (!point) throw new Error(`nothing at ${place}`);
  return point;
}

async function tap(page: Page, place: Place): Promise<void> {
  const touch = await page.evaluate(() => navigator.maxTouchPoints > 0);
  const { x, y } = await pointOf(page, place);
  await (touch ? page.touchscreen.tap(x, y) : page.mouse.click(x, y));
}

async function drag(page: Page, from: Place, to: Place, drop = true): Promise<void> {
  const [start, end] = [await pointOf(page, from), await pointOf(page, to)];
  await page.mouse.move(start.x, start.y);
  await page.mouse.down();
  await page.mouse.move(end.x, end.y, { steps: 8 });
  if (drop) await page.mouse.up();
}

async function addMirror(page: Page, x: number, y: number): Promise<void> {
  await page.locator("#opMirror").click();
  await tap(page, [x, y]);
  await drag(page, "turn", [x - 9, y + 9]);
}

async function buildPeriscope(page: Page): Promise<void> {
  await tap(page, "mirror:old");
  await page.locator("#tDelete").click();
  await addMirror(page, 35, 33);
  await addMirror(page, 35, 7);
}

test("two mirrors look over the deck, and the light follows every step of a drag", async ({
  page,
}) => {
  await open(page, periscopeLesson());
  await buildPeriscope(page);
  expect((await read(page)).drawn).toMatchObject({ hits: 3, angles: ["45°", "45°", "45°", "45°"] });

  await drag(page, "mirror:m2", [35, 16], false);
  expect(await hits(page)).toBe(0);
  await pointOf(page, [35, 7]).then(({ x, y }) => page.mouse.move(x, y));
  expect(await hits(page)).toBe(3);
  await page.mouse.up();

  await page.locator("#opMirror").click();
  await tap(page, [45, 20]);
  await expect(page.locator("#status")).toHaveText("Not allowed: no more mirrors in this task");
  await page.locator("#bStart").click();
  await expect(page.locator("#status")).toHaveText("Task solved: see");
  await expect(page.locator("#bResults")).toContainText("Rays on Eye: 3");
});

test.describe("by touch on a phone", () => {
  test.use({ viewport: { width: 360, height: 740 }, hasTouch: true, isMobile: true });

  test("weak glasses that spread the light make the picture sharp", async ({ page }) => {
    await open(page, glassesLesson());
    await page.locator("#opLens").tap();
    await tap(page, [35, 13]);
    await expect(page.locator("#bSelected")).toContainText("Converging lens, focal length 55 cm");
    await page.locator("#opFocal_2").tap();
    await expect(page.locator("#bSelected")).toContainText("Diverging lens, focal length 55 cm");
    await page.locator("#bStart").tap();
    await expect.poll(() => solved(page)).toEqual(["sharp"]);

    await tap(page, "medium:slab");
    await page.locator("#opMaterial_1").tap();
    await expect(page.locator("#bSelected")).toContainText("refractive index 1.5");
    await page.locator("#tUndo").tap();
    await expect(page.locator("#bSelected")).toContainText("refractive index 1.1");
  });
});

test("a mirror is placed, turned, moved and put back with the keyboard alone", async ({ page }) => {
  await open(page, periscopeLesson());
  const said = page.locator("#opticsSvgLive");
  const press = async (keys: string) => {
    for (const key of keys.split(" ")) await page.keyboard.press(key);
  };
  await page.locator("#opticsSvg").focus();
  await press("m Enter");
  await expect(said).toHaveText("mirror M1");
  const mirror = async () => (await read(page)).design.mirrors.at(-1);
  const placed = await mirror();
  await press("r r Shift+R g ArrowRight Escape");
  await expect(said).toHaveText("mirror M1 put back.");
  expect(await mirror()).toEqual({ ...placed, angle: 95 });
  await press("g Shift+ArrowRight Enter");
  expect(await mirror()).toMatchObject({ x: (placed?.x ?? 0) + 1, y: placed?.y });
  await press("Delete");
  expect((await mirror())?.id).toBe("old");
});

for (const [lang, width] of [
  ["en", 1280],
  ["ar-XB", 360],
] as const) {
  test(`the editor is accessible in ${lang} at ${width} pixels`, async ({ page }) => {
    await page.setViewportSize({ width, height: 740 });
    await open(page, periscopeLesson(), lang);
    const inspect = async () => {
      const { violations } = await new AxeBuilder({ page }).setLegacyMode().analyze();
      return violations.map(({ id, nodes }) => [id, nodes.map(node => node.html)]);
    };
    await page.locator("#modeGuided").click();
    expect(await inspect()).toEqual([]);
    await page.locator("#modeBuild").click();
    await buildPeriscope(page);
    expect(await inspect()).toEqual([]);
    await page.locator("#bStart").click();
    await expect.poll(() => solved(page)).toEqual(["see"]);
    expect(await inspect()).toEqual([]);
  });
}
