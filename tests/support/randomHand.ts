import type { BrowserContext, CDPSession, Page } from "@playwright/test";
import type { Spot } from "./hand.ts";

// What people without a plan have in common: they touch whatever can be touched, in any order.

/**
 * Something that is done to the page. The numbers from 0 to 1 choose among what the page offers at that
 * moment, so a list of steps still means something after some of them were left out.
 */
export type Step<Action extends string = string> = readonly [action: Action, ...chance: number[]];

const chances = 8; // that an action may use

/** The same steps for the same seed. The weights tell how likely each action is. */
export function randomSteps<Action extends string>(
  weights: Readonly<Record<Action, number>>,
  seed: number,
  length: number,
): Step<Action>[] {
  const random = generator(seed);
  const actions = (Object.keys(weights) as Action[]).flatMap(name =>
    Array<Action>(weights[name]).fill(name),
  );
  return Array.from({ length }, () => {
    const numbers = Array.from({ length: chances }, () => Math.round(random() * 999) / 1000);
    return [among(actions, random()), ...numbers] as const;
  });
}

/** Mulberry32: numbers from 0 to 1. */
export function generator(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

export const among = <Item>(list: readonly Item[], chance: number): Item =>
  list[Math.min(Math.floor(chance * list.length), list.length - 1)]!;

/**
 * Plays the steps. A search shortens those that fail; they are printed, and can be given as REPLAY
 * with the rest of the printed line.
 */
export async function playSteps<Action extends string>(
  name: string,
  steps: readonly Step<Action>[],
  play: (steps: readonly Step<Action>[]) => Promise<void>,
): Promise<void> {
  const { REPLAY, RUNS } = process.env;
  let played: readonly Step<Action>[] = REPLAY ? JSON.parse(REPLAY) : steps;
  try {
    await play(played);
  } catch (error) {
    const fails = (fewer: readonly Step<Action>[]) =>
      play(fewer).then(
        () => false,
        () => true,
      );
    if (RUNS !== undefined) {
      // the search takes so long that the test seems to hang
      console.log(String(error));
      played = await shortened(played, fails);
    }
    console.log(`${name} REPLAY='${JSON.stringify(played)}'`);
    throw error;
  }
}

/** The steps without those that the fault doesn't need. */
async function shortened<Action extends string>(
  steps: readonly Step<Action>[],
  fails: (steps: readonly Step<Action>[]) => Promise<boolean>,
): Promise<readonly Step<Action>[]> {
  let needed = steps;
  for (let size = Math.ceil(steps.length / 2); ; size = Math.ceil(size / 2)) {
    for (let at = 0; at < needed.length; ) {
      const fewer = [...needed.slice(0, at), ...needed.slice(at + size)];
      if (await fails(fewer)) needed = fewer;
      else at += size;
    }
    if (size === 1) return needed;
  }
}

/** What goes wrong on the pages from now on. */
export function errorsIn(context: BrowserContext): string[] {
  const errors: string[] = [];
  context.on("weberror", error => errors.push(String(error.error().stack)));
  context.on("console", message => {
    if (message.type() === "error") errors.push(message.text());
  });
  return errors;
}

/** A record that the page has saved on the device. */
export const savedRecord = <Saved>(
  page: Page,
  ...place: readonly [database: string, store: string, key: string]
): Promise<Saved | undefined> =>
  page.evaluate(async ([name, store, key]) => {
    const database = await new Promise<IDBDatabase>((resolve, reject) => {
      const opening = indexedDB.open(name);
      opening.onsuccess = () => resolve(opening.result);
      opening.onerror = () => reject(opening.error);
    });
    try {
      if (!database.objectStoreNames.contains(store)) return undefined;
      return await new Promise<Saved | undefined>((resolve, reject) => {
        const request = database.transaction(store).objectStore(store).get(key);
        request.onsuccess = () => resolve(request.result);
        request.onerror = () => reject(request.error);
      });
    } finally {
      database.close();
    }
  }, place);

const keys = [
  ...["Escape", "Delete", "Backspace", "Enter", "Space", "g", "r", "PageDown", "PageUp", "Tab"],
  ...["ArrowLeft", "ArrowRight", "ArrowUp", "ArrowDown", "Shift+ArrowDown", "Control+z"],
  ...["Control+Shift+z", "Control+y", "w", "s", "1"],
];

/** A mouse or fingers, and a keyboard. */
export abstract class RandomHand {
  constructor(
    protected readonly page: Page,
    /** Given on a page that is worked on with the fingers. */
    protected readonly touch: CDPSession | undefined,
  ) {}

  /** Something happens while a pointer is down. */
  protected abstract interrupt(what: number, chance: number): Promise<void>;

  /** Lets go of everything; typed text counts, and what the keyboard carries goes back. */
  async rest(): Promise<void> {
    await this.release();
    await this.page.evaluate(async () => {
      (document.activeElement as HTMLElement | null)?.blur();
      // a page may answer the end of the typing with its next picture
      await new Promise(requestAnimationFrame);
      await new Promise(resolve => setTimeout(resolve));
    });
  }

  private held: Spot | undefined;

  protected async press(at: Spot): Promise<void> {
    this.held = at;
    if (this.touch) return this.send("touchStart", [at]);
    await this.page.mouse.move(at.x, at.y);
    await this.page.mouse.down();
  }

  protected async moveTo(to: Spot): Promise<void> {
    const from = this.held ?? to;
    this.held = to;
    if (!this.touch) return this.page.mouse.move(to.x, to.y, { steps: 3 });
    for (const share of [0.3, 0.7, 1]) {
      const at = { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share };
      await this.send("touchMove", [at]);
    }
  }

  protected async release(): Promise<void> {
    if (!this.held) return;
    this.held = undefined;
    await (this.touch ? this.send("touchEnd", []) : this.page.mouse.up());
  }

  protected async send(type: string, touchPoints: Spot[]): Promise<void> {
    await this.touch?.send("Input.dispatchTouchEvent", {
      type: type as "touchStart",
      touchPoints: touchPoints.map((at, id) => ({ ...at, id })),
    });
  }

  protected async drag(from: Spot, to: Spot, halfway?: () => Promise<void>): Promise<void> {
    await this.press(from);
    if (halfway) {
      await this.moveTo({ x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 });
      await halfway();
    }
    if (this.held) await this.moveTo(to);
    await this.release();
  }

  private async interruptSometimes(chance: number, what: number): Promise<void> {
    if (chance < 0.4) await this.interrupt(what, chance);
  }

  /** A second finger comes down beside the first, which may stay. */
  protected async secondFinger(chance: number): Promise<void> {
    const { held } = this;
    if (!this.touch || !held) return;
    const second = { x: held.x + 60, y: held.y + 40 };
    await this.send("touchStart", [held, second]);
    await this.send("touchMove", [held, { x: second.x + 20, y: second.y }]);
    if (chance < 0.5) return this.send("touchEnd", [held]);
    this.held = undefined;
    await this.send(chance < 0.75 ? "touchEnd" : "touchCancel", []);
  }

  protected key(chance: number): Promise<void> {
    return this.page.keyboard.press(among(keys, chance));
  }

  /** Presses a button without a pointer, as a shortcut or an assistive device does. */
  protected async click(selector: string): Promise<void> {
    await this.page.evaluate(wanted => {
      document.querySelector<HTMLElement>(wanted)?.click();
    }, selector);
  }

  protected async choose(selector: string, chance: number): Promise<void> {
    await this.page.evaluate(
      ([wanted, chance]) => {
        const found = [...document.querySelectorAll<HTMLElement>(wanted)];
        found[Math.floor(chance * found.length)]?.click();
      },
      [selector, chance] as const,
    );
  }

  /** One of the elements that can be seen and pressed; its panel is turned to first. */
  protected async find(
    selector: string,
    chance: number,
  ): Promise<(Spot & { type: string }) | null> {
    return this.page.evaluate(
      async ([wanted, chance]) => {
        // cards and tools follow with the next picture
        for (let i = 0; i < 2; i++) await new Promise(requestAnimationFrame);
        const found = [...document.querySelectorAll<HTMLInputElement>(wanted)].filter(
          one => !one.disabled && !one.closest(".card[hidden]"),
        );
        const chosen = found[Math.floor(chance * found.length)];
        if (!chosen) return null;
        const pane = chosen.closest("[role=tabpanel]");
        if (pane) document.querySelector<HTMLElement>(`[aria-controls="${pane.id}"]`)?.click();
        chosen.scrollIntoView({ block: "center", inline: "center" });
        const { left, top, width, height } = chosen.getBoundingClientRect();
        // a slider is taken by its knob
        const { type, min, max, valueAsNumber } = chosen;
        const share =
          type === "range" ? (valueAsNumber - Number(min)) / (Number(max) - Number(min)) : 0.5;
        const [x, y] = [left + 10 + (width - 20) * share, top + height / 2];
        const hit = document.elementFromPoint(x, y);
        if (width === 0 || !hit || !(chosen.contains(hit) || hit.contains(chosen))) return null;
        for (const one of document.querySelectorAll("[data-chosen]"))
          one.removeAttribute("data-chosen");
        chosen.dataset.chosen = "";
        return { x, y, width, type: chosen.type };
      },
      [selector, chance] as const,
    );
  }

  protected async tapAt(at: Spot | null): Promise<void> {
    if (!at) return;
    await this.press(at);
    await this.release();
  }

  /** Uses a control of a card. */
  protected async control(
    selector: string,
    which: number,
    value: number,
    more: number,
  ): Promise<boolean> {
    const found = await this.find(selector, which);
    if (!found) return false;
    if (found.type === "range") {
      const by = (value - 0.5) * 120;
      const aside = { x: found.x + by, y: found.y };
      // one that ends where it began reports no change
      if (more > 0.7) await this.drag(found, found, () => this.moveTo(aside));
      else await this.drag(found, aside, () => this.interruptSometimes(more / 0.7, value));
    } else if (found.type === "select-one") {
      await this.page.evaluate(value => {
        const list = document.querySelector<HTMLSelectElement>("[data-chosen]");
        if (!list) return;
        list.selectedIndex = Math.floor(value * list.options.length);
        list.dispatchEvent(new Event("change", { bubbles: true }));
      }, value);
    } else if (found.type === "number" || found.type === "text") {
      const texts = found.type === "number" ? ["0", "1", "2.5", "-3", "40", "1e9", ""] : ["A", ""];
      await this.tapAt(found);
      await this.page.keyboard.press("Control+a");
      await this.page.keyboard.type(among(texts, value));
      // otherwise the next press elsewhere ends the typing
      if (more < 0.5) await this.page.keyboard.press("Enter");
    } else {
      await this.tapAt(found);
    }
    return true;
  }
}
