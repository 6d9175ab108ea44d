import type { Page } from "@playwright/test";
import type { Spot } from "./hand.ts";
import { among, RandomHand, type Step } from "./randomHand.ts";

/** What a learner does to a lesson, and how likely it is. */
export const learnerActions = {
  ...{ lay: 16, adjust: 20, pull: 10, tap: 6, drag: 10, interrupt: 14 },
  ...{ key: 6, tool: 4, control: 8, undo: 4 },
  ...{ run: 4, page: 2, settle: 4, back: 2 },
};

export type LearnerStep = Step<keyof typeof learnerActions>;

const langs = ["en", "ru", "ar-XB"];

const controls = `#bSelected :is(button, input, select), #bMech :is(button, input, select),
  #bChallenges button, #bExamples, #logicIo :is(button, input), #progIo :is(button, input)`;
const tools = "#editorBar button:not(.pal)";
const layingTools = "#editorBar .kind button:not(.pal)";

/** Runs in the page: a place on the drawing, on one of its things or anywhere. */
function placeOnBoard([which, x, y]: readonly number[]): Spot {
  const board = document.querySelector("#editor svg.editor-svg") ?? document.getElementById("gl")!;
  const { left, top, width, height } = board.getBoundingClientRect();
  const inside = (spot: Spot) =>
    spot.x > left && spot.x < left + width && spot.y > top && spot.y < top + height;
  const { __vorn } = window as unknown as {
    __vorn: {
      mech(): { markers: { id: string }[] } | null;
      mechMarker(id: string): Spot | null;
    };
  };
  const drawn = [...board.querySelectorAll("[data-kind]")].map(thing => {
    const box = thing.getBoundingClientRect();
    return { x: box.left + box.width / 2, y: box.top + box.height / 2 };
  });
  const markers = (__vorn.mech()?.markers ?? []).flatMap(({ id }) => __vorn.mechMarker(id) ?? []);
  const things = [...drawn, ...markers].filter(inside);
  if (which! < 0.7 && things.length > 0) return things[Math.floor((which! / 0.7) * things.length)]!;
  return { x: left + x! * width, y: top + y! * height };
}

/** A learner without a plan. */
export class RandomLearner extends RandomHand {
  /** `touch`: works with the fingers; the page must have a touch screen. */
  static async on(page: Page, touch: boolean): Promise<RandomLearner> {
    return new RandomLearner(page, touch ? await page.context().newCDPSession(page) : undefined);
  }

  /** `settle` and `back` are the test's. */
  async act([action, ...chance]: Step): Promise<void> {
    const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0, h = 0] = chance;
    if (action === "lay") {
      await this.build();
      await this.tapAt(await this.find(layingTools, a));
      const [from, to] = [await this.place(b, c, d), await this.place(e, f, g)];
      if (h < 0.4) return this.drag(from, to, h < 0.1 ? () => this.interrupt(d, g) : undefined);
      await this.tapAt(from);
      // the way there may have bends
      if (h > 0.8) await this.tapAt(await this.place(1, h, d));
      await this.tapAt(to);
    } else if (action === "adjust") {
      await this.build();
      await this.page.keyboard.press("Escape");
      const card = "#bSelected :is(button, input, select):enabled";
      // some things belong to the task and can't be changed
      for (let tries = 0; tries < 4; tries++) {
        await this.tapAt(await this.place(((a + 0.27 * tries) % 1) * 0.7, b, c));
        if (await this.control(card, d, e, f)) break;
      }
      if (h < 0.5) await this.control(card, g, h * 2, f);
    } else if (action === "tap") {
      const at = await this.place(a, b, c);
      await this.press(at);
      await this.release();
      if (d < 0.2) await this.press(at);
      await this.release();
    } else if (action === "drag") {
      await this.drag(await this.place(a, b, c), await this.place(d, e, f));
    } else if (action === "interrupt") {
      await this.drag(await this.place(a, b, c), await this.place(d, e, f), () =>
        this.interrupt(g, a),
      );
    } else if (action === "pull") {
      const part = await this.find("#editorBar button.pal", a);
      if (part) {
        await this.drag(
          part,
          await this.place(b, c, d),
          e < 0.2 ? () => this.interrupt(f, g) : undefined,
        );
      }
    } else if (action === "key") {
      for (let times = 0; times <= b * 4; times++) await this.key(a);
      // a few keys in a row, as for moving a thing by keyboard
      if (c < 0.5) await this.key(d);
      if (c < 0.3) await this.key(e);
    } else if (action === "tool") {
      await this.tapAt(await this.find(tools, a));
    } else if (action === "control") {
      await this.control(controls, a, b, c);
    } else if (action === "undo") {
      const name = a < 0.6 ? "#tUndo" : "#tRedo";
      for (let times = 0; times <= b * 5; times++) await this.click(name);
    } else if (action === "run") {
      await this.click(among(["#bStart", "#bStart", "#bPause", "#bReset", "#bStep"], a));
    } else if (action === "page") {
      await this.aroundThePage(a, b);
    }
  }

  private place(...chance: number[]): Promise<Spot> {
    return this.page.evaluate(placeOnBoard, chance);
  }

  /** Turns to the drawing of the learner's own design. */
  private build(): Promise<void> {
    return this.page.evaluate(() => {
      if (!document.querySelector("#modeBuild[aria-pressed=true]"))
        document.getElementById("modeBuild")?.click();
      if (document.getElementById("editor")?.hidden) document.getElementById("vEdit")?.click();
    });
  }

  protected async interrupt(what: number, chance: number): Promise<void> {
    if (what < 0.3 && this.touch) return this.secondFinger(chance);
    if (what < 0.6) return this.key((what * 10) % 1);
    if (what < 0.8) return this.choose(tools, chance);
    if (what < 0.9) return this.choose(controls, chance);
    if (what < 0.95) return this.aroundThePage(chance, what);
    return this.click("#bStart");
  }

  private async aroundThePage(which: number, value: number): Promise<void> {
    if (which < 0.25) {
      await this.click("#btnLang");
      await this.click(`#langList [data-choice="${among(langs, value)}"]`);
      await this.click("#langDone");
      return;
    }
    const others = ["#modeGuided", "#modeBuild", "#btnClass", "#btnSave", "#vPersp", "#vEdit"];
    await this.click(among(others, (which - 0.25) / 0.75));
  }
}
