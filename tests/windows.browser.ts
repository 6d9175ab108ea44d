import type { Page } from "@playwright/test";
import { expect, hook, lessonOpen, test } from "./page.ts";

// In every window, from a phone's to a desk's that is zoomed in far, a learner can see the drawing and
// reach each tab and command.

const sizes = [
  [853, 593],
  [427, 297],
  [320, 223],
  [360, 740],
  [768, 1024],
  [1366, 768],
] as const;

const editors = [
  ["circuit-basics", "#editorSvg"],
  ["four-bar", "#gl"],
  ["smart-alarm", "#logicSvg"],
  ["pcb-first-board", "#pcbSvg"],
  ["structures-bridge", "#trussSvg"],
  ["automation-fan", "#progSvg"],
  ["robotics-square", "#robotSvg"],
  ["thermal-house", "#thermalSvg"],
  ["optics-periscope", "#opticsSvg"],
  ["fluids-garden", "#fluidSvg"],
  ["control-thermostat", "#controlSvg"],
] as const;

/** The controls that stay out of reach or under something else after the page has scrolled to them. */
const unreachable = (page: Page) =>
  page.evaluate(() => {
    const controls = document.querySelectorAll<HTMLElement>(
      ".runbar .btn, #panelTabs > [role=tab], .editor-tools button, #viewbar > .btn, #modeBar > .btn",
    );
    return Array.from(controls)
      .filter(control => control.checkVisibility({ visibilityProperty: true }))
      .filter(control => {
        control.scrollIntoView({ block: "center", inline: "center" });
        const { left, top, width, height } = control.getBoundingClientRect();
        const met = document.elementFromPoint(left + width / 2, top + height / 2);
        return width < 24 || height < 24 || !met || !control.contains(met);
      })
      .map(control => control.id || control.textContent?.trim());
  });

for (const [lesson, drawing] of editors) {
  test(`${lesson} can be built in every window`, async ({ page }) => {
    await page.goto(`/?lang=en&lesson=${lesson}`);
    await lessonOpen(page);
    if (await page.locator("#modeBuild").isVisible()) await hook(page, lab => lab.setMode("build"));
    for (const [width, height] of sizes) {
      const window = `${width} × ${height}`;
      await page.setViewportSize({ width, height });
      await expect(async () => {
        const box = await page.locator(drawing).boundingBox();
        expect(Math.min(box?.width ?? 0, box?.height ?? 0), window).toBeGreaterThanOrEqual(160);
      }).toPass({ timeout: 5000 });
      expect(await unreachable(page), window).toEqual([]);
      const sideways = await page.evaluate(() => document.documentElement.scrollWidth);
      expect(sideways, window).toBeLessThanOrEqual(width);
    }
  });
}
