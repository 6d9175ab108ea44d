import type { Page } from "@playwright/test";

// The drawing of a design, as a learner's hand meets it.

/** A thing by its kind and id, or a place in the design's own units. */
export type BoardPlace = { kind: string; id?: string } | [x: number, y: number];

interface DesignHook {
  designPoint(target: Record<string, string>): { x: number; y: number } | null;
  designEditor(): object;
}

/** What the editor says of itself, of which a test names the part that it needs. */
export const readEditor = <Editor>(page: Page): Promise<Editor> =>
  page.evaluate(() =>
    (window as unknown as { __vorn: DesignHook }).__vorn.designEditor(),
  ) as Promise<Editor>;

async function pointOf(page: Page, place: BoardPlace): Promise<{ x: number; y: number }> {
  const target = Array.isArray(place)
    ? { kind: "board", x: String(place[0]), y: String(place[1]) }
    : place;
  const point = await page.evaluate(
    wanted => (window as unknown as { __vorn: DesignHook }).__vorn.designPoint(wanted),
    target as Record<string, string>,
  );
  if (!point) throw new Error(`nothing at ${JSON.stringify(place)}`);
  return point;
}

export async function tapBoard(page: Page, ...places: BoardPlace[]): Promise<void> {
  const touch = await page.evaluate(() => navigator.maxTouchPoints > 0);
  for (const place of places) {
    const { x, y } = await pointOf(page, place);
    await (touch ? page.touchscreen.tap(x, y) : page.mouse.click(x, y));
  }
}

export async function dragOnBoard(page: Page, from: BoardPlace, to: BoardPlace): Promise<void> {
  const [start, end] = [await pointOf(page, from), await pointOf(page, to)];
  await page.mouse.move(start.x, start.y);
  await page.mouse.down();
  await page.mouse.move(end.x, end.y, { steps: 8 });
  await page.mouse.up();
}
