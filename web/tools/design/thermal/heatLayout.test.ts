import { expect, test } from "vitest";
import {
  ambient,
  type ThermalDesign,
  type ThermalLink,
} from "../../../../core/src/engines/thermal/document.ts";
import { ThermalEngine } from "../../../../core/src/engines/thermal/engine.ts";
import type { ThermalReport } from "../../../../core/src/engines/thermal/readings.ts";
import { distanceToSegment } from "../../../../core/src/protocol/math.ts";
import { DesignRun, seededRandom } from "../../../../core/src/testing/designRuns.ts";
import { overlap, type Point } from "../../boards/boxes.ts";
import { rampColour } from "../colourRamp.ts";
import { boxOfText } from "../labels.ts";
import { type HeatSpec, layOutHeat } from "./heatLayout.ts";
import { layoutUnit, planHeat } from "./heatPlan.ts";

// What is drawn says the same as what was computed.

/** Bodies in a grid, with walls between some of them and to the surroundings. */
function anyNetwork(seed: number): ThermalDesign {
  const random = seededRandom(seed + 1);
  const below = (end: number) => Math.floor(random() * end);
  const grid = [0, 1, 2].flatMap(column => [0, 1].map(row => [column, row] as const));
  const bodies = Array.from({ length: 2 + below(4) }, (_, i) => {
    const [x, y] = grid.splice(below(grid.length), 1)[0]!;
    const place = { x: 4.5 * x, y: 4 * y };
    return { id: `b${i}`, material: "stone", mass: 1, initial: 10 * below(9), ...place };
  });
  const links = Array.from({ length: 2 + below(4) }, (_, i): ThermalLink => {
    const a = below(bodies.length);
    const b = below(bodies.length);
    const ends = [`b${a}`, a === b ? ambient : `b${b}`];
    if (random() < 0.5) ends.reverse();
    const way = random() < 0.5 ? { film: 20 } : { layers: [{ material: "stone", thickness: 20 }] };
    return { id: `l${i}`, a: ends[0]!, b: ends[1]!, area: 0.1, ...way };
  });
  return {
    ...{ schemaVersion: "0.1", kind: "thermal", ambient: { temperature: 15 } },
    materials: [{ id: "stone", conductivity: 1, density: 2000, specificHeat: 800 }],
    ...{ bodies, links, heaters: [{ id: "fire", body: "b0", power: 50 }] },
    sensors: [{ id: "probe", body: "b1", threshold: 40 }],
  };
}

/** The drawing on a screen of so many pixels, after a minute. */
function drawing(design: ThermalDesign, width: number, height: number) {
  const plan = planHeat(design, design, layoutUnit(design.bodies));
  const { x0, y0, x1, y1 } = plan.room;
  const pixel = Math.max((x1 - x0) / (width - 80), (y1 - y0) / (height - 60));
  const [left, top] = [x0 - 10 * pixel, y0 - 40 * pixel];
  const seen = { x0: left, y0: top, x1: left + width * pixel, y1: top + height * pixel };
  const spec: Omit<HeatSpec, "outcome"> = {
    ...{ design, plan, sheet: { seen, pixel }, held: null },
    texts: {
      ...{ lang: "en", name: (_kind, id) => `Body ${id}`, substance: () => "Stone, 1 kg" },
      watts: value => `${value.toFixed(2)} W`,
      surroundings: celsius => `Surroundings: ${celsius} °C`,
    },
  };
  const run = new DesignRun<ThermalReport>(new ThermalEngine(), design, "implicit-euler", 1);
  const { report, values } = run.step(60);
  const shown = layOutHeat({ ...spec, outcome: report });
  return { design, seen, report, values, shown, hidden: layOutHeat({ ...spec, outcome: null }) };
}

const seeds = Array.from({ length: 40 }, (_, seed) => seed);
const drawings = seeds.flatMap(seed =>
  [[1000, 560] as const, [340, 360] as const].map(([width, height]) => ({
    name: `${seed} at ${width}`,
    ...drawing(anyNetwork(seed), width, height),
  })),
);

test("arrows, numbers and heaters bring a body the heat that warms it", () => {
  let complete = 0;
  for (const { design, name, shown, values } of drawings) {
    const flows = new Map(
      shown.flows.map(({ id, lines }) => [id, Number.parseFloat(lines[0]!.text)]),
    );
    for (const { id } of design.bodies) {
      const here = design.links.filter(({ a, b }) => a === id || b === id);
      const gains = here.map(link => {
        const { line, arrow } = shown.links.find(path => path.id === link.id)!;
        if (!arrow) return 0;
        const atB = arrow.head[0] === line.points.at(-1);
        // a number without room is left out
        return (atB === (link.b === id) ? 1 : -1) * (flows.get(link.id) ?? Number.NaN);
      });
      if (here.length === 0 || gains.some(Number.isNaN)) continue;
      complete++;
      const heat = id === "b0" ? 50 : 0;
      const sum = gains.reduce((total, gain) => total + gain, heat);
      expect(Math.abs(sum - values[`net_heat:${id}`]!), `${name}: ${id}`).toBeLessThan(0.05);
    }
  }
  expect(complete).toBeGreaterThan(60);
});

test("a number is nearest to its own path, and covers no body, no text and no wall of the room", () => {
  for (const { name, seen, shown } of drawings) {
    const boxes = shown.flows.map(({ lines }) => boxOfText(lines[0]!));
    const others = shown.bodies.map(({ box }) => box);
    shown.flows.forEach(({ id, lines: [text] }, i) => {
      const box = boxes[i]!;
      const size = (box.x1 - box.x0) * (box.y1 - box.y0);
      const where = `${name}: ${text!.text}`;
      expect(overlap(box, seen), where).toBeGreaterThan(0.99 * size);
      const covered = [...others, ...boxes.slice(i + 1)].map(other => overlap(box, other));
      expect(Math.max(...covered), where).toBeLessThan(0.1 * size);
      const letters = Array.from({ length: 9 }, (_, letter): Point => {
        return [box.x0 + ((box.x1 - box.x0) * letter) / 8, (box.y0 + box.y1) / 2];
      });
      const gaps = shown.links.map(({ id, line: { points } }) => {
        const pieces = points.slice(1).map((end, k) => [points[k]!, end] as const);
        const all = letters.flatMap(at => pieces.map(piece => distanceToSegment(at, ...piece)));
        return { id, gap: Math.min(...all) };
      });
      expect(gaps.reduce((a, b) => (b.gap < a.gap ? b : a)).id, where).toBe(id);
    });
  }
});

test("a passed mark has an arrow in the way in which the temperature went", () => {
  const arrows = drawings.flatMap(({ report, shown, name }) =>
    shown.sensors.map(({ passed }) => {
      const now = report.temperatures.b1!;
      if (report.reached.probe! < 0) expect(passed, name).toBeUndefined();
      else expect(passed, name).toBe(now > 40 ? "↑" : "↓");
      return passed;
    }),
  );
  expect(new Set(arrows)).toEqual(new Set(["↑", "↓", undefined]));
});

test("colours say the temperatures, and a class that still guesses sees none of them", () => {
  for (const { report, shown, hidden } of drawings) {
    for (const { id, colour, texts } of shown.bodies) {
      const temperature = report.temperatures[id]!;
      expect(colour).toEqual(rampColour(temperature, ...report.scale));
      const told = texts.find(({ cls }) => cls.includes("answer"))!;
      expect(Math.abs(Number.parseFloat(told.text) - temperature)).toBeLessThan(0.051);
    }
    const told = [
      ...hidden.links.filter(({ arrow }) => arrow),
      ...hidden.bodies.filter(({ colour }) => colour),
      ...hidden.bodies.flatMap(({ texts }) => texts.filter(({ cls }) => cls.includes("answer"))),
      ...hidden.sensors.filter(({ isRead, passed }) => isRead || passed),
      ...hidden.flows,
    ];
    expect([told, hidden.scale, hidden.air?.colour]).toEqual([[], undefined, undefined]);
  }
});
