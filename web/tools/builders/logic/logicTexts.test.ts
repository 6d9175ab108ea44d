import { fileURLToPath } from "node:url";
import { expect, test } from "vitest";
import { logicOffer } from "../../../../core/src/builders/logic/offer.ts";
import { previewLogicDesign } from "../../../../core/src/builders/logic/preview.ts";
import { logicFeatures } from "../../../../core/src/engines/digital-logic/engine.ts";
import type { LogicDesign } from "../../../../core/src/lesson/builderTasks.ts";
import { buildLesson } from "../../../../core/src/node/library.ts";
import { loadPack } from "../../../../core/src/packs/loadPack.ts";
import { createEngineRegistry } from "../../../../core/src/run/engines.ts";
import { LogicEditModel } from "./logicEditModel.ts";
import { LogicTexts } from "./logicTexts.ts";

const registry = createEngineRegistry();
const library = fileURLToPath(new URL("../../../../lessons", import.meta.url));
const pack = loadPack(buildLesson(library, "logic", "logic-adder", registry).bytes);
const task = pack.lesson!.logicBuilder!;
const offer = logicOffer(task, logicFeatures);
const model = new LogicEditModel(task, offer, undefined);
const texts = new LogicTexts(pack, { lang: () => "en" }, model);

const whyOff = (design: LogicDesign) => {
  model.load(design);
  const { previewDoc, preview } = previewLogicDesign({ pack, registry }, design, task, offer);
  return texts.whyOff(previewDoc!, preview).map(entry => texts.whyLine(entry));
};

test("an input A that is 0 isn't mistaken for a switch A that leads elsewhere", () => {
  const solution = task.challenges![0]!.solution!;
  expect(whyOff(solution)[0]).toContain("needs 1 at every input, but A, B are 0.");
  const crossed = structuredClone(solution);
  crossed.parts.find(({ id }) => id === "a")!.initial = 1;
  for (const { from, to } of crossed.wires) {
    if (to.part === "h") to.port = from.part === "a" ? "b" : "a";
  }
  expect(whyOff(crossed)).toEqual([
    "Why is Twos 0? Twos shows its input, and that is 0. " +
      "AND (AND) needs 1 at every input, but AND · A is 0. B is 0.",
  ]);
});
