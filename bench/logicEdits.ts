import "../core/src/node/index.ts";
import type { Page } from "@playwright/test";
import { logicLimits } from "../core/src/builders/logic/offer.ts";
import { createEngineRegistry } from "../core/src/engines/index.ts";
import type {
  LogicBuilderTask,
  LogicDesignWire,
  LogicPart,
} from "../core/src/lesson/builderTasks.ts";
import { buildLesson } from "../core/src/node/library.ts";
import { jsonFileBytes, writePack } from "../core/src/packs/archiveWriter.ts";
import { loadPack } from "../core/src/packs/loadPack.ts";
import { type Figure, median } from "./figure.ts";

/** A lesson whose board begins with as many parts and wires as a logic circuit may have. */
function largestLogic(): Uint8Array {
  const inputs = 2;
  const lamp = logicLimits.parts - 1;
  const perItem = 8; // the most that a lesson may offer of one
  const itemOf = (i: number) =>
    i < inputs ? "input" : i === lamp ? "lamp" : `gate${Math.floor((i - inputs) / perItem)}`;
  const parts = Array.from({ length: logicLimits.parts }, (_, i): LogicPart => {
    const place = { x: 3 + 5 * (i % 7), y: 2.5 + 4.5 * Math.floor(i / 7), rot: 0 } as const;
    const part = { id: `p${i}`, item: itemOf(i), ...place };
    // some gates take what would be left of the wires
    return i < inputs || i === lamp ? part : { ...part, inputs: i < inputs + 5 ? 3 : 2 };
  });
  // every gate listens to the parts right before it
  const wires = parts.flatMap((part, i): LogicDesignWire[] => {
    const ports = (["a", "b", "c"] as const).slice(
      0,
      part.inputs ?? (part.item === "lamp" ? 1 : 0),
    );
    return ports.map((port, n) => ({
      id: `w${i}${port}`,
      from: { part: `p${Math.max(0, i - 1 - n)}`, port: "y" },
      to: { part: part.id, port },
    }));
  });
  if (wires.length !== logicLimits.wires) throw new Error(`${wires.length} wires`);
  const gates = { type: "xor", max: perItem, inputs: { default: 2, min: 2, max: 3 } } as const;
  const logicBuilder: LogicBuilderTask = {
    board: { width: 36, height: 24 },
    palette: [
      { id: "input", type: "switch", max: inputs },
      ...[0, 1, 2, 3].map(n => ({ ...gates, id: `gate${n}` })),
      { id: "lamp", type: "lamp", max: 1 },
    ],
    initial: { version: 1, parts, wires },
  };

  const { bytes } = buildLesson("lessons", "logic", "logic-fridge", createEngineRegistry());
  const { manifest, lesson, files } = loadPack(bytes);
  const { contents, ...head } = manifest;
  return writePack(
    head,
    new Map(
      contents.map(({ path, role }) => {
        const changed = role === "lesson" && jsonFileBytes({ ...lesson, logicBuilder });
        return [path, { role, bytes: changed || files.get(path)! }];
      }),
    ),
  );
}

interface LogicHook {
  importBytes(bytes: Uint8Array): Promise<boolean>;
  logicPoint(target: Record<string, string>): { x: number; y: number } | null;
}

/** What an edit of the largest logic circuit costs the page, from the event to the finished picture. */
export async function logicEdits(page: Page): Promise<Figure[]> {
  const opened = await page.evaluate(
    pack => (window.__vorn as unknown as LogicHook).importBytes(Uint8Array.from(pack)),
    [...largestLogic()],
  );
  if (!opened) throw new Error("the largest logic circuit is refused");
  await page.locator("#logicSvg").waitFor();
  await page.waitForTimeout(1000);
  const times = await page.evaluate(async () => {
    const board = document.getElementById("logicSvg")!;
    const part = (window.__vorn as unknown as LogicHook).logicPoint({ kind: "part", id: "p9" });
    if (!part) throw new Error("the board is not there");
    const channel = new MessageChannel();
    const pointer = (type: string, x: number, y: number) =>
      board.dispatchEvent(
        new PointerEvent(type, { clientX: x, clientY: y, pointerId: 1, pointerType: "mouse" }),
      );
    /** Does something at the beginning of a frame and waits until that frame is painted. */
    const cost = (action: () => void) =>
      new Promise<number>(resolve => {
        requestAnimationFrame(() => {
          const began = performance.now();
          action();
          channel.port1.onmessage = () => resolve(performance.now() - began);
          channel.port2.postMessage(null);
        });
      });
    // only a pointer that is really down can be captured
    board.setPointerCapture = () => {};
    const drag: number[] = [];
    pointer("pointerdown", part.x, part.y);
    for (let step = 1; step <= 60; step++) {
      drag.push(await cost(() => pointer("pointermove", part.x + 3 * step, part.y + 2 * step)));
    }
    pointer("pointerup", part.x, part.y);
    const turn: number[] = [];
    const key = (name: string) =>
      document.dispatchEvent(new KeyboardEvent("keydown", { key: name, bubbles: true }));
    for (let step = 0; step < 40; step++) turn.push(await cost(() => key("r")));
    return { drag, turn };
  });
  await page.context().close();
  return [
    { name: "logic: a dragged part, to picture", value: median(times.drag), unit: "ms" },
    { name: "logic: the slowest step of the drag", value: Math.max(...times.drag), unit: "ms" },
    { name: "logic: an edit, to picture", value: median(times.turn), unit: "ms" },
    { name: "logic: the slowest edit", value: Math.max(...times.turn), unit: "ms" },
  ];
}
