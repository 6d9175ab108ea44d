import type { Page } from "@playwright/test";
import { type Figure, median } from "./figure.ts";
import { largestMechanism } from "./largestMechanism.ts";

const dragSteps = 60;
const edits = 10;

/**
 * What edits of the largest mechanism cost a page that has the Lab open: the time of the processor
 * from the event until the picture is handed over to be drawn, whatever else the machine does.
 */
export async function mechanismEdits(page: Page): Promise<Figure[]> {
  const opened = await page.evaluate(
    pack => window.__vorn?.importBytes(Uint8Array.from(pack)),
    [...largestMechanism()],
  );
  if (!opened) throw new Error("the largest mechanism is refused");
  await page.locator("#pal_link").waitFor();
  await page.waitForTimeout(1500);

  const session = await page.context().newCDPSession(page);
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  const busy = async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    return 1000 * (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN);
  };
  const cost = async (action: () => Promise<void>) => {
    const before = await busy();
    await action();
    const spent = (await busy()) - before;
    // what the editor puts off is not part of it
    await page.waitForTimeout(500);
    return spent;
  };

  const drag = (point: string) =>
    cost(() =>
      page.evaluate(
        async ([id, steps]) => {
          const at = window.__vorn?.mechMarker(id);
          const canvas = document.getElementById("gl");
          if (!at || !canvas) throw new Error(`${id} is not in the picture`);
          // only a pointer that is really down can be captured
          canvas.setPointerCapture = () => {};
          const pointer = (type: string, step: number) => {
            const place = { clientX: at.x - step / 4, clientY: at.y + step / 2 };
            const mouse = { pointerId: 1, pointerType: "mouse", isPrimary: true, bubbles: true };
            canvas.dispatchEvent(new PointerEvent(type, { ...place, ...mouse }));
          };
          pointer("pointerdown", 0);
          for (let step = 1; step <= steps; step++) {
            pointer("pointermove", step);
            await new Promise(requestAnimationFrame);
          }
          pointer("pointerup", steps);
        },
        [point, dragSteps] as const,
      ),
    );
  const click = (id: string) =>
    page.evaluate(async button => {
      document.getElementById(button)?.click();
      await new Promise(requestAnimationFrame);
    }, id);

  const support = (await drag("s1.pin")) / dragSteps;
  const motor = (await drag("crank.b")) / dragSteps;
  const parts: number[] = [];
  while (parts.length < edits) {
    await click("mp_rod0");
    parts.push(await cost(() => click("tDelete")), await cost(() => click("tUndo")));
  }
  return [
    { name: "mechanism: a step of a dragged support", value: support, unit: "ms" },
    { name: "mechanism: a step of the turned motor", value: motor, unit: "ms" },
    { name: "mechanism: a part more or less", value: median(parts), unit: "ms" },
    { name: "mechanism: the quickest of these edits", value: Math.min(...parts), unit: "ms" },
  ];
}
