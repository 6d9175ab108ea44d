import { expect, test } from "vitest";
import { analyzeTruss } from "../../../../core/src/engines/structures/analysis.ts";
import type { StructureDesign } from "../../../../core/src/engines/structures/document.ts";
import { distanceToSegment } from "../../../../core/src/protocol/math.ts";
import { refusalOf, seededRandom } from "../../../../core/src/testing/designRuns.ts";
import { libraryDesigns } from "../../../../core/src/testing/libraryDesigns.ts";
import { labText } from "../../../i18n/labTexts.ts";
import { overlap, type Point } from "../../boards/boxes.ts";
import { boxOfText, type PlacedText, textWidth } from "../labels.ts";
import { trussScene } from "./scene.ts";
import { formatForce } from "./texts.ts";
import { layOutTruss, type PlacedBar, type TrussTexts } from "./trussLayout.ts";
import { trussMargins } from "./trussMargins.ts";

// What is drawn says the same as what was computed.

/** A row of triangles with loads from all sides; some of its bars are too thin. */
function anyTruss(seed: number): StructureDesign {
  const random = seededRandom(seed + 1);
  const below = (end: number) => Math.floor(random() * end);
  const nodes = Array.from({ length: 4 + below(6) }, (_, i) => {
    const [x, y] = [1.5 * i + below(2), i % 2 === 0 ? below(2) : 2 + below(2)];
    return { id: `n${i}`, x, y };
  });
  const pairs = nodes.flatMap((_, i) => [1, 2].map(on => [i, i + on] as const));
  const loaded = [...new Set([below(nodes.length), below(nodes.length)])];
  return {
    ...{ schemaVersion: "0.1", kind: "structure", nodes },
    materials: [{ id: "steel", E: 200, density: 7850, yield: 250 }],
    members: pairs
      .filter(([, b]) => b < nodes.length)
      .map(([a, b]) => ({
        ...{ id: `b${a}_${b}`, a: `n${a}`, b: `n${b}`, material: "steel" },
        area: [100, 400, 2000][below(3)]!,
      })),
    supports: [
      { node: "n0", type: "pin" },
      { node: nodes.at(-1)!.id, type: random() < 0.5 ? "roller" : "guide" },
    ],
    loads: loaded.map(i => ({
      node: `n${i}`,
      fx: 500 * (below(5) - 2),
      fy: -1000 * (1 + below(5)),
    })),
  };
}

/** The drawing on a screen of so many pixels, whose view was fitted to the truss as it was `before`. */
function drawing(
  design: StructureDesign,
  words: TrussTexts,
  width: number,
  height: number,
  before = design,
) {
  const [xs, ys] = [design.nodes.map(({ x }) => x), design.nodes.map(({ y }) => -y)];
  const bounds = [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)] as const;
  const { arrow, top, side, bottom } = trussMargins(before, bounds, [width, height], words);
  const [across, upright] = [bounds[2] - bounds[0], bounds[3] - bounds[1]];
  const pixel = Math.max(across / (width - 2 * side), upright / (height - top - bottom));
  const above = (height - top - bottom - upright / pixel) / 2;
  const x0 = bounds[0] + across / 2 - (width / 2) * pixel;
  const y0 = bounds[1] - (top + above) * pixel;
  const seen = { x0, y0, x1: x0 + width * pixel, y1: y0 + height * pixel };
  const { report: state, values } = analyzeTruss(design);
  const spec = { design, words, showDeformed: true };
  const sheet = { seen, pixel, arrow, narrow: width < 420 };
  return {
    ...{ design, state, values, seen, shown: layOutTruss({ ...spec, state, sheet }) },
    hidden: layOutTruss({ ...spec, state: null, sheet }),
  };
}

const screens = [
  [1000, 560],
  [640, 330],
  [308, 350],
] as const;

const plain: TrussTexts = {
  force: newtons => `${Math.abs(newtons).toFixed(0)} N`,
  scaleLabel: scale => `Deformation drawn × ${scale}`,
};
const drawings = Array.from({ length: 40 }, (_, seed) => anyTruss(seed)).flatMap((design, seed) =>
  screens.map(([width, height]) => ({
    ...{ name: `${seed} ${width}`, ...drawing(design, plain, width, height) },
  })),
);

const inLanguage = (lang: string): TrussTexts => ({
  force: newtons => formatForce(newtons, lang),
  scaleLabel: k => labText(lang, "st_scaleShort", { k }),
});
const ofLibrary = libraryDesigns("structure", "structures")
  .filter(({ design }) => refusalOf(() => analyzeTruss(design)) === "")
  .flatMap(({ name, design }) =>
    ["en", "ru"].flatMap(lang =>
      screens.map(([width, height]) => ({
        ...{ name: `${name} ${lang} ${width}` },
        ...drawing(design, inLanguage(lang), width, height),
      })),
    ),
  );

const newtons = ({ text }: PlacedText) => Number.parseFloat(text.replace(/^[^\d]+/, ""));

function unit([ax, ay]: Point, [bx, by]: Point): Point {
  const length = Math.hypot(bx - ax, by - ay);
  return [(bx - ax) / length, (by - ay) / length];
}

test("the arrows and numbers at each node hold it in balance", () => {
  let complete = 0;
  for (const { design, name, shown } of drawings) {
    const pulls = new Map(
      shown.forces.map(({ id, text }) => [
        id,
        newtons(text) * (text.text.startsWith("→←") ? -1 : 1),
      ]),
    );
    for (const { id } of design.nodes) {
      const forces = [
        ...[...shown.loads, ...shown.reactions]
          .filter(({ node }) => node === id)
          .map(({ start, head, text }) => [text && newtons(text), unit(start, head[0]!)] as const),
        ...shown.members.flatMap(({ member, from, to }) => {
          const pull = pulls.get(member.id);
          if (member.a === id) return [[pull, unit(from, to)] as const];
          return member.b === id ? [[pull, unit(to, from)] as const] : [];
        }),
      ];
      // a number without room is left out
      if (forces.some(([size]) => size === undefined)) continue;
      complete++;
      for (const axis of [0, 1] as const) {
        const sum = forces.reduce((total, [size = 0, way]) => total + size * way[axis], 0);
        expect(Math.abs(sum), `${name} at ${id}`).toBeLessThan(forces.length);
      }
    }
  }
  expect(complete).toBeGreaterThan(100);
});

test("a load on a support isn't hidden by the arrow of the reaction", () => {
  const steel = { material: "steel", area: 2000 };
  const { shown } = drawing(
    {
      ...anyTruss(0),
      nodes: [
        { id: "left", x: 0, y: 2 },
        { id: "right", x: 4, y: 2 },
        { id: "low", x: 2, y: 0 },
      ],
      members: [
        { id: "top", a: "left", b: "right", ...steel },
        { id: "b1", a: "left", b: "low", ...steel },
        { id: "b2", a: "low", b: "right", ...steel },
      ],
      supports: [
        { node: "left", type: "pin" },
        { node: "right", type: "roller" },
      ],
      loads: [{ node: "left", fx: 0, fy: -5000 }],
    },
    plain,
    ...screens[0],
  );
  const [load, reaction] = [shown.loads[0]!, shown.reactions[0]!];
  expect(load.start[1]).toBeLessThan(-2);
  expect(reaction.start[1]).toBeGreaterThan(-2);
});

test("a support that is pushed aside keeps its number in a view without room for it", () => {
  const rafter = { material: "steel", area: 3000 };
  const roof: StructureDesign = {
    ...anyTruss(0),
    nodes: [
      { id: "left", x: 0, y: 0 },
      { id: "right", x: 8, y: 0 },
      { id: "ridge", x: 4, y: 2 },
    ],
    members: [
      { id: "b1", a: "left", b: "ridge", ...rafter },
      { id: "b2", a: "ridge", b: "right", ...rafter },
    ],
    supports: [
      { node: "left", type: "pin" },
      { node: "right", type: "pin" },
    ],
    loads: [{ node: "ridge", fx: 0, fy: -20000 }],
  };
  const before = { ...roof, supports: [{ node: "left", type: "pin" as const }] };
  for (const [width, height] of screens) {
    const { seen, shown } = drawing(roof, plain, width, height, before);
    for (const { text } of shown.reactions) {
      const box = boxOfText(text!);
      const size = (box.x1 - box.x0) * (box.y1 - box.y0);
      expect(overlap(box, seen), `${width}`).toBeGreaterThan(0.95 * size);
    }
  }
});

test("a number is nearest to its own bar, and no text lies on another or outside", () => {
  const gap = ({ from, to, bow }: PlacedBar, { text, x, y, size }: PlacedText) => {
    const way = bow ? [from, bow.middle, to] : [from, to];
    const width = textWidth(text, size) + 0.5 * size;
    const letters = [-0.5, -0.25, 0, 0.25, 0.5].map((share): Point => {
      return [x + share * width, y - 0.35 * size];
    });
    return Math.min(
      ...way.slice(1).flatMap((end, i) => letters.map(at => distanceToSegment(at, way[i]!, end))),
    );
  };
  for (const { name, seen, shown } of [...drawings, ...ofLibrary]) {
    for (const { id, text } of shown.forces) {
      const nearest = shown.members.reduce((a, b) => (gap(b, text) < gap(a, text) ? b : a));
      expect(nearest.id, `${name}: ${text.text}`).toBe(id);
    }
    const arrows = [...shown.loads, ...shown.reactions];
    const sizes = arrows.flatMap(({ text }) => (text ? [text] : []));
    for (const text of sizes) {
      const { x0, y0, x1, y1 } = boxOfText(text);
      const crossed = arrows.some(({ start, neck }) => {
        const [x, y] = [(start[0] + neck[0]) / 2, (start[1] + neck[1]) / 2];
        return x > x0 && x < x1 && y > y0 && y < y1;
      });
      expect(crossed, `${name}: ${text.text}`).toBe(false);
    }
    const texts = [...shown.forces.map(({ text }) => text), ...sizes, ...shown.scale];
    const boxes = texts.map(boxOfText);
    boxes.forEach((box, i) => {
      const size = (box.x1 - box.x0) * (box.y1 - box.y0);
      expect(overlap(box, seen), `${name}: ${texts[i]!.text}`).toBeGreaterThan(0.95 * size);
      for (const other of boxes.slice(i + 1)) {
        expect(overlap(box, other), `${name}: ${texts[i]!.text}`).toBeLessThan(0.1 * size);
      }
    });
  }
});

test("colours, curves and marks say what the run says, and nothing does without one", () => {
  for (const { design, state, name, shown, hidden } of [...drawings, ...ofLibrary]) {
    const scene = new Set(trussScene(design, false, { state }).visuals.map(({ id }) => id));
    for (const { id, load, failed, bow } of shown.members) {
      const { force, utilization } = state.members[id]!;
      const buckled = state.issues.some(issue => issue.code === "buckling" && issue.member === id);
      const expected = Math.abs(force) < 1e-6 ? "idle" : force > 0 ? "tension" : "compression";
      const drawn = [load, failed, bow !== undefined, scene.has(`v_${id}_bend1`)];
      expect(drawn, `${name}: ${id}`).toEqual([expected, utilization > 1, buckled, buckled]);
    }
    expect(hidden.members.some(({ load, failed, bow }) => load || failed || bow)).toBe(false);
    const { forces, reactions, deformed, scale } = hidden;
    expect([...forces, ...reactions, ...deformed, ...scale], name).toEqual([]);
  }
});
