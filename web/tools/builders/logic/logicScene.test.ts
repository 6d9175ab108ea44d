import { expect, it } from "vitest";
import { logicOffer, logicPaletteTypes } from "../../../../core/src/builders/logic/offer.ts";
import type { LogicBuilderTask, LogicDesign } from "../../../../core/src/lesson/builderTasks.ts";
import { logicScene } from "./logicScene.ts";

const task: LogicBuilderTask = {
  board: { width: 24, height: 14 },
  palette: [
    { id: "not", type: "not", max: 2 },
    { id: "ff", type: "dff", max: 1 },
  ],
};
const features = Object.values(logicPaletteTypes).map(({ feature }) => feature);
const design: LogicDesign = {
  version: 1,
  parts: [
    { id: "n1", item: "not", x: 4, y: 4, rot: 90 },
    { id: "ff1", item: "ff", x: 12, y: 8, rot: 0 },
  ],
  wires: [{ id: "w1", from: { part: "n1", port: "y" }, to: { part: "ff1", port: "d" } }],
};

it("builds each part from pieces of its own, turned with it, which show its signals", () => {
  const { visuals, materials } = logicScene(design, task, logicOffer(task, features));
  const ids = visuals.map(({ id }) => id);
  expect(new Set(ids).size).toBe(ids.length);
  // the clock pin gives way to the light that shows the clock
  expect(ids.filter(id => id.startsWith("v_ff1_clk"))).toEqual(["v_ff1_clk", "v_ff1_clk_2"]);

  const find = (id: string) => visuals.find(visual => visual.id === id)!;
  expect(find("v_n1").local?.rotation).toEqual({ eulerDeg: [0, -90, 0] });
  // turned by a quarter, its output points down the board, which lies along z
  const [x, , z] = find("v_n1_y").local!.position!;
  expect([x, z]).toEqual([expect.closeTo(-0.8), expect.closeTo(-0.15)]);
  expect(find("v_w1_0").logic).toEqual({ signal: "n1.y", on: "wire_on" });

  const known = new Set(materials.map(({ id }) => id));
  const used = visuals.flatMap(({ material, logic }) => [material!, ...(logic ? [logic.on] : [])]);
  expect(used.filter(id => !known.has(id))).toEqual([]);
});
