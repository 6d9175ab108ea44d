import { type Figure, median } from "./figure.ts";
import { visit, withLab } from "./labPage.ts";

const keystrokes = 40;

/** Measures the workbench for a volunteer who has translated every text of the Lab. */
export const figures = () =>
  withLab(async (browser, address): Promise<Figure[]> => {
    const page = await visit(browser, `${address}translate.html?lang=en`, "__workbench");
    // the application has all texts in this language
    await page.locator("#wTarget").selectOption("ru");
    await page.locator("#wStart").click();
    await page.locator(".wrow").first().waitFor();
    const times = await page.evaluate(type, keystrokes);
    return [
      { name: "keystroke to picture", value: median(times), unit: "ms" },
      { name: "the slowest keystroke", value: Math.max(...times), unit: "ms" },
    ];
  });

/** Runs in the page: how long each keystroke takes until everything has its place again. */
async function type(count: number): Promise<number[]> {
  const field = document.querySelector<HTMLTextAreaElement>(".wtext")!;
  const times: number[] = [];
  for (let i = 0; i < count; i++) {
    const began = performance.now();
    field.value += "a";
    field.dispatchEvent(new InputEvent("input", { bubbles: true }));
    await Promise.resolve();
    document.body.getBoundingClientRect();
    times.push(performance.now() - began);
    await new Promise(resolve => setTimeout(resolve, 30));
  }
  return times;
}
