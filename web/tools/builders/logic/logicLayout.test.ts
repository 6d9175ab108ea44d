import { expect, test } from "vitest";
import { logicHalfExtents } from "../../../../core/src/builders/logic/geometry.ts";
import { logicLabPack } from "../../../../core/src/builders/logic/labPack.ts";
import { logicOffer, logicPaletteTypes } from "../../../../core/src/builders/logic/offer.ts";
import { previewLogicDesign } from "../../../../core/src/builders/logic/preview.ts";
import type {
  LogicBuilderTask,
  LogicDesign,
  LogicPart,
  LogicPortRef,
} from "../../../../core/src/lesson/builderTasks.ts";
import { createEngineRegistry } from "../../../../core/src/run/engines.ts";
import { RunSession } from "../../../../core/src/run/session.ts";
import { seededRandom } from "../../../../core/src/testing/designRuns.ts";
import { samplePack } from "../../../../core/src/testing/loadedPack.ts";
import { boxAround, gapBetween } from "../../boards/boxes.ts";
import { LogicEditModel } from "./logicEditModel.ts";
import { type DrawnPart, LogicLayout } from "./logicLayout.ts";
import { logicScene } from "./logicScene.ts";
import { readSignals, ShownSignals } from "./shownSignals.ts";

// What is drawn says the same as what was computed.

const gates = { and: Math.min, or: Math.max, xor: (a: number, b: number) => a ^ b } as const;
const task: LogicBuilderTask = {
  board: { width: 30, height: 16 },
  palette: [
    { id: "switch", type: "switch", max: 3 },
    { id: "and", type: "and", max: 9 },
    { id: "or", type: "or", max: 9 },
    { id: "xor", type: "xor", max: 9 },
    { id: "lamp", type: "lamp", max: 3 },
  ],
};
const features = Object.values(logicPaletteTypes).map(({ feature }) => feature);
const offer = logicOffer(task, features);
const determinism = { engine: "vornalis.digital-logic", integrator: "discrete" } as const;
const context = { pack: samplePack({ determinism }), registry: createEngineRegistry() };

/** Three switches, three columns of gates and three lamps; each input is fed by any part before it. */
function anyCircuit(seed: number): LogicDesign {
  const random = seededRandom(seed);
  const below = (end: number) => Math.floor(random() * end);
  const columns = [0, 1, 2, 3, 4].map(column =>
    [0, 1, 2].map((row): LogicPart => {
      const gate = (["and", "or", "xor"] as const)[below(3)]!;
      const item = column === 0 ? "switch" : column === 4 ? "lamp" : gate;
      const place = { x: 3 + 6 * column, y: 3 + 4 * row, rot: 0 as const };
      const own = item === "switch" ? { initial: below(2) as 0 | 1 } : {};
      return { id: `${item}${3 * column + row}`, item, ...place, ...own };
    }),
  );
  const wires = columns.flatMap((parts, column) =>
    parts.flatMap(({ id, item }) => {
      const ports = column === 0 ? [] : item === "lamp" ? ["a"] : ["a", "b"];
      return ports.map(port => {
        const source = columns[below(Math.min(column, 4))]![below(3)]!.id;
        return {
          id: `w${id}${port}`,
          from: { part: source, port: "y" } as LogicPortRef,
          to: { part: id, port } as LogicPortRef,
        };
      });
    }),
  );
  return { version: 1, parts: columns.flat(), wires };
}

test("wires, gates and lamps show what the switches make of them, on the board and in 3D", () => {
  for (let seed = 1; seed <= 15; seed++) {
    const design = anyCircuit(seed);
    const model = new LogicEditModel(task, offer, design);
    expect(model.restoreRejected).toBe(false);
    const { compiled } = previewLogicDesign(context, design, task, offer);
    const session = new RunSession(logicLabPack(context.pack, compiled, task), context.registry);
    session.start();
    for (let step = 0; step < 9; step++) session.step();
    const first = design.parts[0]!;
    const set = new Map(design.parts.map(({ id, initial }) => [id, initial]));
    const shown = () =>
      new ShownSignals(
        model,
        readSignals(session.pack.logic!, session.logicState(), session.pending, new Set()),
      );
    const bit = (id: string): number => {
      const { item } = model.part(id)!;
      const inputs = design.wires.filter(({ to }) => to.part === id).map(w => bit(w.from.part));
      if (item === "switch") return set.get(id)!;
      return item === "lamp"
        ? inputs[0]!
        : gates[item as keyof typeof gates](inputs[0]!, inputs[1]!);
    };

    const signals = shown();
    const parts = new LogicLayout(model, { label: () => "", carried: () => null }).parts();
    for (const drawn of parts) expect(signals.atPart(drawn)).toBe(bit(drawn.part.id));
    for (const wire of design.wires) {
      expect(signals.inWire(wire)).toBe(bit(wire.from.part));
      expect(signals.atPort(wire.to)).toBe(bit(wire.from.part));
    }
    const { visuals } = logicScene(design, task, offer);
    const lit = (id: string) => {
      const found = visuals.filter(visual => visual.id.startsWith(`v_${id}_`) && visual.logic);
      return [...new Set(found.map(({ logic }) => signals.reader!.value(logic!.signal)))];
    };
    for (const { id, from } of design.wires) expect(lit(id)).toEqual([bit(from.part)]);
    for (const { id } of design.parts) expect(lit(id)).toEqual([bit(id)]);

    // worked while the run is paused, a switch shows its new value, and so do its wires
    const now = (1 - set.get(first.id)!) as 0 | 1;
    session.setInput(first.id, now);
    for (const { from, to } of design.wires.filter(wire => wire.from.part === first.id)) {
      const worked = shown();
      expect([worked.inWire({ id: "", from, to }), worked.atPort(to)]).toEqual([now, now]);
    }
  }
});

test("a part's name is nearest to the part", () => {
  for (let seed = 1; seed <= 15; seed++) {
    const model = new LogicEditModel(task, offer, anyCircuit(seed));
    const label = ({ id, item }: LogicPart) =>
      item === "lamp" || item === "switch" ? "Lamp of Ben" : id.toUpperCase();
    for (const size of [0.45, 0.85]) {
      const layout = new LogicLayout(model, { label, carried: () => null });
      const labels = layout.labelsAt(size);
      expect(labels.size).toBe(15);
      for (const [id, { box }] of labels) {
        const gap = ({ part, type }: DrawnPart) => {
          const { x, y } = logicHalfExtents(type, part);
          return gapBetween(box, boxAround([part.x, part.y], x, y));
        };
        const nearest = layout.parts().sort((a, b) => gap(a) - gap(b))[0]!;
        expect(nearest.part.id).toBe(id);
      }
    }
  }
});
