import { expect, test } from "vitest";
import { checkBoard } from "../../../../core/src/engines/pcb-design/check.ts";
import type { PcbDesign } from "../../../../core/src/engines/pcb-design/document.ts";
import { boardPads } from "../../../../core/src/engines/pcb-design/placement.ts";
import { seededRandom } from "../../../../core/src/testing/designRuns.ts";
import { emptyBoard } from "../../../../core/src/testing/emptyBoard.ts";
import { type Box, boxAround, middleOf, overlap, type Point } from "../../boards/boxes.ts";
import { layOutBoard } from "./pcbLayout.ts";

// What is drawn on a board says the same as its check.

const pad = { y: 0, shape: "round", w: 2, h: 2, drill: 1 } as const;
const part = {
  id: "part",
  pads: [
    { ...pad, id: "a", x: -3 },
    { ...pad, id: "b", x: 3 },
  ],
  body: { w: 4, h: 3, height: 2 },
};

/** Nine parts, some of them turned, and traces from pad to pad that cross each other. */
function anyBoard(seed: number): PcbDesign {
  const random = seededRandom(seed);
  const below = (end: number) => Math.floor(random() * end);
  const components = Array.from({ length: 9 }, (_, i) => ({
    ...{ id: `p${i}`, footprint: "part", label: `P${i}` },
    x: 10 + 16 * (i % 3) + below(3),
    y: 8 + 12 * Math.floor(i / 3) + below(3),
    rotation: ([0, 90, 180, 270] as const)[below(4)]!,
  }));
  const board = { ...emptyBoard, board: { width: 54, height: 40 }, footprints: [part], components };
  const pads = boardPads(board).sort(() => random() - 0.5);
  const nets = [0, 1, 2, 3].map(i => {
    return { id: `n${i}`, pads: pads.slice(3 * i, 3 * i + 3).map(({ ref }) => ref) };
  });
  const traces = [0, 1, 2, 3, 4].map(i => {
    const [from, to] = [pads[below(12)]!, pads[below(12)]!];
    const points: [number, number][] = [from, to].map(({ x, y }) => [x, y]);
    return { id: `t${i}`, layer: "top" as const, width: 0.5, points };
  });
  return { ...board, nets, traces };
}

const away = ([x, y]: Point, { x0, y0, x1, y1 }: Box) =>
  Math.hypot(Math.max(0, x0 - x, x - x1), Math.max(0, y0 - y, y - y1));

test("names, missing connections and marks stand at what they tell of, none on another", () => {
  for (let seed = 1; seed <= 40; seed++) {
    const design = anyBoard(seed);
    const { issues, airwires } = checkBoard(design);
    const pads = boardPads(design);
    const nameOf = (id: string) => `Part ${id}`;
    const sheet = { seen: { x0: -2, y0: -2, x1: 56, y1: 42 }, pixel: 0.1 };
    const drawn = layOutBoard({ design, pads, airwires, issues, nameOf }, sheet);

    const netAt = ([x, y]: Point) => {
      const at = pads.find(one => one.x === x && one.y === y);
      return design.nets.find(net => net.pads.includes(at?.ref ?? ""))?.id;
    };
    expect(drawn.airwires).toHaveLength(airwires.length);
    for (const { net, from, to } of drawn.airwires) {
      expect([netAt(from), netAt(to)]).toEqual([net, net]);
    }

    const bodies = design.components.map(({ id, x, y, rotation }) => {
      const upright = rotation % 180 === 0;
      return { id, box: boxAround([x, y], upright ? 2 : 1.5, upright ? 1.5 : 2) };
    });
    const names = drawn.names.placed;
    expect(names).toHaveLength(9);
    for (const { component, room } of names) {
      const near = bodies.map(({ id, box }) => ({ id, gap: away(middleOf(room), box) }));
      expect(near.sort((a, b) => a.gap - b.gap)[0]?.id).toBe(component);
      const { x0, y0, x1, y1 } = room;
      expect([x0 >= 0, y0 >= 0, x1 <= 54, y1 <= 40]).not.toContain(false);
    }
    const signs = drawn.marks.flatMap(({ at, sign }) =>
      sign ? [{ at, box: boxAround(sign.at, sign.r, sign.r) }] : [],
    );
    for (const { at, box } of signs) {
      // rings that touch share a sign
      const near = signs.map(mark => away(mark.at, box));
      expect(away(at, box)).toBe(Math.min(...near));
    }
    expect(signs.length).toBeGreaterThan(0);
    const texts = [...names.map(({ room }) => room), ...signs.map(({ box }) => box)];
    const hidden = texts.flatMap((text, i) =>
      texts.slice(i + 1).map(other => overlap(text, other)),
    );
    expect(Math.max(...hidden)).toBeLessThan(0.15);
  }
});
