import { expect, test } from "vitest";
import type {
  FluidDesign,
  FluidPipe,
} from "../../../../core/src/engines/fluid-networks/document.ts";
import { fluidNodeDistance } from "../../../../core/src/engines/fluid-networks/pipeLength.ts";
import { solvePipeNetwork } from "../../../../core/src/engines/fluid-networks/solution.ts";
import { distanceToSegment } from "../../../../core/src/protocol/math.ts";
import { seededRandom } from "../../../../core/src/testing/designRuns.ts";
import { overlap, type Point } from "../../boards/boxes.ts";
import { rampColour } from "../colourRamp.ts";
import { DesignModel } from "../designModel.ts";
import { boxOfText, type Label } from "../labels.ts";
import { FluidEditModel } from "./fluidEditModel.ts";
import { layOutPipes } from "./pipeLayout.ts";
import { PipePlan } from "./pipePlan.ts";
import type { SolvedNetwork } from "./pressureAlong.ts";

// What is drawn says the same as what was computed.

/** A tank that feeds outlets over a few pipes, some of them side by side, with valves and pumps. */
function anyNetwork(seed: number): FluidDesign {
  const random = seededRandom(seed + 1);
  const below = (end: number) => Math.floor(random() * end);
  const grid = [0, 1, 2].flatMap(row => [0, 1, 2, 3].map(column => [column, row] as const));
  const nodes = Array.from({ length: 7 }, (_, i) => {
    const [x, up] = grid.splice(below(grid.length), 1)[0]!;
    return { id: `n${i}`, nameKey: `Place ${i}`, x: 3 * x, y: 2 * up, z: 2 * up };
  });
  const pipes = Array.from({ length: 9 }, (_, i): FluidPipe => {
    // each node is joined to one before it; the rest are rings
    const [a, b] = i < 6 ? [below(i + 1), i + 1] : [below(3), 3 + below(4)];
    const [from, to] = random() < 0.5 ? [nodes[a]!, nodes[b]!] : [nodes[b]!, nodes[a]!];
    return {
      ...{ id: `p${i}`, a: from.id, b: to.id, length: fluidNodeDistance(from, to) + 1 },
      diameter: 2 + 2 * below(3),
      ...(random() < 0.2 && { valve: { opening: 0.5 } }),
      ...(random() < 0.1 && { pump: { pressure: 20 } }),
    };
  });
  return {
    ...{ schemaVersion: "0.1", kind: "fluid", fluid: { density: 1000, viscosity: 30 } },
    ...{ nodes, pipes, tanks: [{ id: "tank", node: "n0", level: 0.5 }] },
    outlets: [4, 6].map(i => ({ id: `tap${i}`, node: `n${i}` })),
  };
}

/** The drawing on a screen of so many pixels. */
function drawing(design: FluidDesign, view: "plan" | "side", width: number, height: number) {
  const model = new DesignModel({ operations: [], view }, design, undefined, { frozen: true });
  const plan = new PipePlan(new FluidEditModel(model));
  plan.fill(width - 150, height - 110);
  const { x0, y0, x1, y1 } = plan.area;
  const pixel = Math.max((x1 - x0) / (width - 150), (y1 - y0) / (height - 110));
  const [left, top] = [x0 - 90 * pixel, y0 - 60 * pixel];
  const seen = { x0: left, y0: top, x1: left + width * pixel, y1: top + height * pixel };
  const { report: state, values } = solvePipeNetwork(design);
  const at = (solution: SolvedNetwork | null) =>
    layOutPipes({
      ...{ design, plan, solution, fromSide: view === "side", widest: 6 },
      words: { lang: "en", givenName: ({ nameKey }) => nameKey },
      sheet: {
        ...{ seen, pixel, textSize: 12, tank: { width: 38, height: 32 } },
        measure: view === "side" ? 40 : 0,
      },
    });
  return { state, seen, shown: at({ state, values }), hidden: at(null) };
}

const seeds = Array.from({ length: 30 }, (_, seed) => seed);
const drawings = seeds.flatMap(seed =>
  (["plan", "side"] as const).flatMap(view =>
    [[1000, 560] as const, [340, 420] as const].map(([width, height]) => {
      const design = anyNetwork(seed);
      return { design, name: `${seed} ${view} ${width}`, ...drawing(design, view, width, height) };
    }),
  ),
);

const isFlow = ({ lines }: Label) => lines[0]?.cls.includes("flow-label");

test("the arrows and numbers bring as much to a node as they take from it", () => {
  let complete = 0;
  for (const { design, name, shown } of drawings) {
    const flows = new Map(
      shown.labels.filter(isFlow).map(({ id, lines }) => [id, Number.parseFloat(lines[0]!.text)]),
    );
    const arrivals = shown.pipes.map(({ id, pipe, route, arrow }) => {
      const way = arrow && Math.cos((arrow.turn * Math.PI) / 180) * route.along[0];
      const rise = arrow && Math.sin((arrow.turn * Math.PI) / 180) * route.along[1];
      const towardsB = (way ?? 0) + (rise ?? 0);
      return { pipe, flow: towardsB * (flows.get(id) ?? Number.NaN) };
    });
    const open = new Set([...(design.tanks ?? []), ...(design.outlets ?? [])].map(t => t.node));
    for (const { id } of design.nodes.filter(node => !open.has(node.id))) {
      const here = arrivals.flatMap(({ pipe, flow }) =>
        pipe.b === id ? [flow] : pipe.a === id ? [-flow] : [],
      );
      // a number without room is left out
      if (here.length < 2 || here.some(Number.isNaN)) continue;
      complete++;
      const sum = here.reduce((total, flow) => total + flow, 0);
      expect(Math.abs(sum), `${name} at ${id}`).toBeLessThan(
        0.01 * here.reduce((total, flow) => total + Math.abs(flow), 0) + 1e-3,
      );
    }
  }
  expect(complete).toBeGreaterThan(100);
});

test("a number is nearest to its own pipe, and no text lies on another or outside", () => {
  for (const { name, seen, shown } of drawings) {
    const texts = shown.labels.flatMap(label => label.lines.map(line => ({ label, line })));
    const boxes = texts.map(({ line }) => boxOfText(line));
    texts.forEach(({ label, line }, i) => {
      const box = boxes[i]!;
      const size = (box.x1 - box.x0) * (box.y1 - box.y0);
      expect(overlap(box, seen), `${name}: ${line.text}`).toBeGreaterThan(0.99 * size);
      for (const other of boxes.slice(i + 1)) {
        expect(overlap(box, other), `${name}: ${line.text}`).toBeLessThan(0.15 * size);
      }
      if (!isFlow(label)) return;
      const letters = Array.from({ length: 9 }, (_, letter): Point => {
        return [box.x0 + ((box.x1 - box.x0) * letter) / 8, (box.y0 + box.y1) / 2];
      });
      const gaps = shown.pipes.map(({ id, route: { points } }) => {
        const pieces = points.slice(1).map((end, k) => [points[k]!, end] as const);
        const all = letters.flatMap(at => pieces.map(piece => distanceToSegment(at, ...piece)));
        return { id, gap: Math.min(...all) };
      });
      const nearest = gaps.reduce((a, b) => (b.gap < a.gap ? b : a));
      expect(nearest.id, `${name}: ${line.text}`).toBe(label.id);
    });
  }
});

test("colours say the pressures, and a class that still guesses sees none of them", () => {
  for (const { state, shown, hidden } of drawings) {
    const [lowest, highest] = shown.scale!.scale;
    for (const { id, colour } of shown.nodes) {
      expect(colour).toEqual(rampColour(state.pressures[id]!, lowest, highest));
    }
    const colourOf = new Map(shown.nodes.map(({ id, colour }) => [id, colour]));
    for (const { pipe, colours } of shown.pipes) {
      if (colours.length === 0) continue;
      for (const [end, node] of [
        [colours[0], pipe.a],
        [colours.at(-1), pipe.b],
      ] as const) {
        end![1].forEach((channel, i) => {
          expect(channel).toBeCloseTo(colourOf.get(node)![i]!, 6);
        });
      }
    }
    const told = [
      ...hidden.pipes.flatMap(({ arrow, colours }) => [...(arrow ? [arrow] : []), ...colours]),
      ...hidden.nodes.filter(({ colour }) => colour),
      ...hidden.labels.flatMap(({ lines }) => lines.filter(({ cls }) => cls.includes("answer"))),
    ];
    expect([told, hidden.scale]).toEqual([[], undefined]);
  }
});
