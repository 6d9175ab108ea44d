/*
 * Measures in a real browser how much processor time it takes to edit the largest design of each
 * builder. Each subject gets a new page, which imports the design, switches to build mode and is
 * then driven by pointer events, clicks and keys. A place pairs a finder of the page's hook with
 * its argument, and the finder gives the point on the screen to act on. Costs are differences of
 * the browser's own task counter around an action.
 */
import type { Browser, Page } from "@playwright/test";
import { designKindNames } from "../core/src/designs/kinds.ts";
import { type Figure, median } from "./figure.ts";
import { settle, visit, withLab } from "./labPage.ts";
import { largestCircuit, largestDesign, largestLogic, largestMechanism } from "./largestDesigns.ts";

const dragSteps = 60;
const edits = 10;

/** Where a thing is that the Lab's hook for automation finds. */
type Place =
  | readonly ["editorPoint" | "logicPoint" | "designPoint", Record<string, string>]
  | readonly ["mechMarker", string];

interface Subject {
  name: string;
  pack(): Uint8Array;
  /** The thing to drag over the drawing; absent for a slider. */
  drag?: Place;
  /** The thing to remove and bring back; without one the drag is undone and done again. */
  remove?: Place;
}

const thing = (kind: string, id: string): Place => ["designPoint", { kind, id }];

const subjects: readonly Subject[] = [
  {
    name: "circuit",
    pack: largestCircuit,
    drag: ["editorPoint", { kind: "part", id: "r1" }],
    remove: ["editorPoint", { kind: "part", id: "r9" }],
  },
  {
    name: "logic",
    pack: largestLogic,
    drag: ["logicPoint", { kind: "part", id: "p9" }],
    remove: ["logicPoint", { kind: "part", id: "p20" }],
  },
  {
    name: "mechanism",
    pack: largestMechanism,
    drag: ["mechMarker", "s1.pin"],
    remove: ["mechMarker", "rod0.b"],
  },
  ...designKindNames.map((kind): Subject => {
    // The rows are optional: a kind without one would get neither drag nor remove, and so be
    // measured with the slider and with undo and redo.
    const things: { [Kind in typeof kind]?: Omit<Subject, "name" | "pack"> } = {
      pcb: { drag: thing("part", "u27"), remove: thing("trace", "t100") },
      structure: { drag: thing("node", "u12"), remove: thing("member", "m40") },
      program: { drag: thing("state", "s5"), remove: thing("state", "s9") },
      robot: { drag: ["designPoint", { kind: "robot" }] },
      thermal: { drag: thing("body", "b5"), remove: thing("link", "l9") },
      optics: { drag: thing("source", "s3"), remove: thing("mirror", "m5") },
      fluid: { drag: thing("node", "n12"), remove: thing("pipe", "p20") },
    };
    return { name: kind, pack: () => largestDesign(kind), ...things[kind] };
  }),
];

/** How long a learner waits for the picture after each change of a full drawing. */
export const figures = () =>
  withLab(async (browser, address) => {
    const rows: Figure[] = [];
    // One subject after another, so that two pages never compete for the processor.
    for (const subject of subjects) rows.push(...(await measure(browser, address, subject)));
    return rows;
  });

/** Editors put some work off until no pointer is down; this one holds it back while measuring. */
const hold = (page: Page, type: "pointerdown" | "pointerup") =>
  page.evaluate(event => dispatchEvent(new PointerEvent(event, { pointerId: 99 })), type);

/**
 * The time of the processor from the event until the picture is handed over to be drawn, whatever
 * else the machine does.
 */
async function measure(browser: Browser, address: string, subject: Subject): Promise<Figure[]> {
  const page = await visit(browser, address);
  await settle(page);
  // The design crosses into the page as a plain array of numbers and becomes bytes again there.
  const opened = await page.evaluate(
    pack => window.__vorn?.importBytes(Uint8Array.from(pack)),
    [...subject.pack()],
  );
  if (!opened) throw new Error(`${subject.name}: the largest design is refused`);
  await page.evaluate(() => window.__vorn?.setMode("build"));
  await page.waitForTimeout(2000);

  const session = await page.context().newCDPSession(page);
  // Thread ticks advance only while the thread runs, so the time that other programs take from it
  // is left out.
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  // TaskDuration is a running total in seconds: a growth of 0.25 means 250 ms. A missing metric
  // gives NaN, which shows in the figure where a zero would pass for a result.
  const busy = async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    return 1000 * (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN);
  };
  // The second reading comes before the pointer goes up, so work put off until then stays out of
  // the figure. The pause afterwards lets that work run before the next measurement.
  const cost = async (action: () => Promise<unknown>) => {
    await hold(page, "pointerdown");
    const before = await busy();
    await action();
    const spent = (await busy()) - before;
    await hold(page, "pointerup");
    await page.waitForTimeout(500);
    return spent;
  };

  const { name, drag, remove } = subject;
  // The whole drag is shared out over its 60 steps, so 90 ms in all would give 1.5 ms a step.
  const step = (await cost(() => (drag ? dragThing(page, drag) : slide(page)))) / dragSteps;
  const times: number[] = [];
  // Each round adds two times, so ten edits are five rounds. A thing to remove is deleted and
  // brought back with Ctrl+Z. Without one, Ctrl+Z undoes the drag or slide measured above and
  // Ctrl+Y does it again, so that step has to come first.
  while (times.length < edits) {
    if (remove) {
      // The place is looked up anew in each round, and the click that selects the thing is not
      // part of the measured time.
      const { x, y } = await spotOf(page, remove);
      await page.mouse.click(x, y);
      await page.waitForTimeout(300);
    }
    times.push(await cost(() => press(page, remove ? "Delete" : "z", !remove)));
    times.push(await cost(() => press(page, remove ? "z" : "y", true)));
  }
  await page.context().close();
  return [
    { name: `${name}: a step of a drag`, value: step, unit: "ms" },
    { name: `${name}: an edit`, value: median(times), unit: "ms" },
  ];
}

async function spotOf(page: Page, [finder, target]: Place): Promise<{ x: number; y: number }> {
  const spot = await page.evaluate(
    ([find, wanted]) => {
      // The finder's name is data here, so the hook is treated as a table of functions. A missing
      // finder ends in null, just like one that finds nothing, and both are reported by the error
      // below.
      const lab = window.__vorn as unknown as Record<string, (of: unknown) => DOMPoint | null>;
      return lab[find]?.(wanted) ?? null;
    },
    [finder, target] as const,
  );
  if (!spot) throw new Error(`${JSON.stringify(target)} is not in the picture`);
  return spot;
}

async function dragThing(page: Page, place: Place): Promise<void> {
  const from = await spotOf(page, place);
  await page.evaluate(
    async ([{ x, y }, steps]) => {
      // The point may hit a shape inside the drawing, so the events go to the svg or canvas around
      // it.
      const drawing = document.elementFromPoint(x, y)?.closest("svg, canvas");
      if (!drawing) throw new Error("nothing is drawn there");
      // only a pointer that is really down can be captured
      drawing.setPointerCapture = () => {};
      const pointer = (type: string, step: number) => {
        // Each step goes a third of a pixel to the left and half a pixel down, so 60 steps end 20
        // px left of the start and 30 px below it.
        const at = { clientX: x - step / 3, clientY: y + step / 2 };
        const mouse = { pointerId: 1, pointerType: "mouse", isPrimary: true, bubbles: true };
        drawing.dispatchEvent(new PointerEvent(type, { ...at, ...mouse, buttons: 1 }));
      };
      pointer("pointerdown", 0);
      for (let step = 1; step <= steps; step++) {
        pointer("pointermove", step);
        // Waiting for a frame gives the page the chance to draw every step; without it, all moves
        // could end up in a single picture.
        await new Promise(requestAnimationFrame);
      }
      pointer("pointerup", steps);
    },
    [from, dragSteps] as const,
  );
}

/** The card's first slider, from one end to the other. */
const slide = (page: Page) =>
  page.evaluate(async steps => {
    const slider = document.querySelector<HTMLInputElement>('#bSelected input[type="range"]');
    if (!slider) throw new Error("there is no slider");
    for (let step = 1; step <= steps; step++) {
      // A slider with a maximum of 120 goes through 2, 4, 6 and so on up to 120.
      slider.value = String((Number(slider.max) * step) / steps);
      slider.dispatchEvent(new Event("input", { bubbles: true }));
      await new Promise(requestAnimationFrame);
    }
    slider.dispatchEvent(new Event("change", { bubbles: true }));
  }, dragSteps);

/**
 * Ends only in the next animation frame, so that work which the key puts off until that frame
 * still counts into the cost.
 */
const press = (page: Page, key: string, ctrlKey: boolean) =>
  page.evaluate(
    async options => {
      document.dispatchEvent(new KeyboardEvent("keydown", { ...options, bubbles: true }));
      await new Promise(requestAnimationFrame);
    },
    { key, ctrlKey },
  );
