import type { Page } from "@playwright/test";
import { expectAccessible } from "./accessible.ts";
import { solved, tapBoard } from "./designBoard.ts";
import { expect, test } from "./page.ts";
import {
  addCase,
  exportLesson,
  newLesson,
  openInLab,
  openSection,
  tapDesign,
  writeTexts,
} from "./studioHand.ts";

// A teacher makes a lesson with the hands, and a learner solves it: the same way for every kind of design.

/** Fills a field and leaves it. */
export const type = async (page: Page, field: string, text: string): Promise<void> => {
  await page.locator(field).fill(text);
  await page.locator(field).press("Tab");
};

export interface Journey {
  kind: string;
  /** The lesson's own model. */
  build(page: Page): Promise<void>;
  /** A value of the design and what it must be. */
  goal: readonly [key: string, op: string, value: string];
  /** In the author's panel, or in the Lab where the ids have no prefix. */
  solve(page: Page, prefix: string, tap: (...places: string[]) => Promise<void>): Promise<void>;
}

/** "26 17" is a place, all else a thing. */
const placeOf = (place: string): string | readonly [number, number] => {
  const [x, y] = place.split(" ").map(Number);
  return Number.isFinite(x) ? [x!, y!] : place;
};

export function travel({ kind, build, goal, solve }: Journey): void {
  test(`${kind}: from the author's hand to the learner's`, async ({ page }) => {
    await newLesson(page, kind);
    await page.locator('[data-k="info::title:en"]').fill("Made by hand");
    await build(page);
    await page.locator("#dAddParam").selectOption({ index: 1 });
    await expectAccessible(page, "design");
    await addCase(page);

    await openSection(page, "editor");
    await page.locator("#eOn").check();
    await page.locator("#eAddChallenge").click();
    await page.locator('[data-k="gadd_0"]').click();
    const [key, op, value] = goal;
    await page.locator('[data-k="gkey_0_0"]').selectOption(key);
    await page.locator('[data-k="gop_0_0"]').selectOption(op);
    await type(page, '[data-k="gval_0_0"]', value);
    const verdict = page.locator("[data-design-check]");
    await expect(verdict).toContainText("does not reach this yet");
    await solve(page, "dp_solution_ch1_", (...places) =>
      tapDesign(page, "solution:ch1", ...places.map(placeOf)),
    );
    await expect(verdict).toContainText("confirms");
    await expectAccessible(page, "editor");

    await writeTexts(page);
    await openInLab(page, await exportLesson(page));
    await page.locator("#modeBuild").click();
    await solve(page, "", (...places) =>
      tapBoard(
        page,
        ...places.map(place => {
          const found = placeOf(place);
          return typeof found === "string" && found.startsWith("pad ")
            ? { kind: "pad", ref: found.slice(4) }
            : found;
        }),
      ),
    );
    const speed = page.locator("#speed");
    if (await speed.isVisible()) await speed.selectOption("300");
    await page.locator("#bStart").click();
    await expect.poll(() => solved(page)).toEqual(["ch1"]);
  });
}
