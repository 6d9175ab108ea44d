import type { Page } from "@playwright/test";
import { type Spot, touches } from "./hand.ts";
import { expect, type LabHook, lessonOpen } from "./page.ts";

// The drawing of a design, as a learner's hand meets it.

/** A thing by its kind and id, "node left"; or a place in the design's own units. */
export type BoardPlace = string | Record<string, string> | readonly [x: number, y: number];

interface DesignHook extends LabHook {
  designPoint(target: Record<string, string>): Spot | null;
  designEditor(): { challenges: Record<string, object> };
}

declare const __vorn: DesignHook;

/** Reads the editor's snapshot; a test names the members that it needs. */
export const readEditor = <Editor>(page: Page): Promise<Editor> =>
  page.evaluate(() => __vorn.designEditor()) as Promise<Editor>;

/** The challenges that are solved. */
export const solved = async (page: Page): Promise<string[]> =>
  Object.keys((await readEditor<{ challenges: object }>(page)).challenges).sort();

/** Opens a lesson that no library has, where the learner builds. */
export async function openPack(page: Page, pack: Uint8Array, lang = "en"): Promise<void> {
  await page.goto(`/?lang=${lang}`);
  await page.waitForFunction("window.__vorn");
  const opened = await page.evaluate(
    bytes => __vorn.importBytes(Uint8Array.from(bytes)),
    [...pack],
  );
  expect(opened).toBe(true);
  await lessonOpen(page);
  await page.locator("#modeBuild").click();
  await expect(page.locator("#editor > svg")).toBeVisible();
}

export async function pointOf(page: Page, place: BoardPlace): Promise<Spot> {
  const [kind = "", id] = typeof place === "string" ? place.split(" ") : [];
  const target =
    typeof place === "string"
      ? { kind, ...(id === undefined ? {} : { id }) }
      : isPlace(place)
        ? { kind: "board", x: String(place[0]), y: String(place[1]) }
        : place;
  const point = await page.evaluate(wanted => __vorn.designPoint(wanted), target);
  if (!point) throw new Error(`nothing at ${JSON.stringify(place)}`);
  return point;
}

const isPlace = (place: BoardPlace): place is readonly [number, number] => Array.isArray(place);

export async function tapBoard(page: Page, ...places: BoardPlace[]): Promise<void> {
  const touch = await touches(page);
  for (const place of places) {
    const { x, y } = await pointOf(page, place);
    await (touch ? page.touchscreen.tap(x, y) : page.mouse.click(x, y));
  }
}

/** Without `drop` the pointer stays down. */
export async function dragOnBoard(
  page: Page,
  from: BoardPlace,
  to: BoardPlace,
  drop = true,
): Promise<void> {
  const [start, end] = [await pointOf(page, from), await pointOf(page, to)];
  await page.mouse.move(start.x, start.y);
  await page.mouse.down();
  await page.mouse.move(end.x, end.y, { steps: 8 });
  if (drop) await page.mouse.up();
}
