import { expect, test } from "vitest";
import { loadPack } from "../../../core/src/packs/loadPack.ts";
import { explanationTexts } from "../../../core/src/run/expressions.ts";
import type { StudioDraft } from "./draft.ts";
import { designDraft } from "./testing/designDrafts.ts";
import { logicDraft } from "./testing/logicDrafts.ts";
import { exportDraft, openDraft } from "./testing/roundTrip.ts";

test.each<[string, StudioDraft, text: string, values: Record<string, number>, told: string]>([
  ["a lamp", logicDraft(), "The lamp shows {value_lamp1}", { value_lamp1: 1 }, "The lamp shows 1"],
  ["a board", designDraft("pcb"), "{unrouted_nets} left", { unrouted_nets: 3 }, "3 left"],
])("a text tells %s without needless zeros", (_, draft, text, values, told) => {
  draft.notes = [{ id: "n1", when: "finished", text: { en: text, ru: text } }];
  const bytes = exportDraft(draft);
  expect(openDraft(bytes).draft.notes).toEqual(draft.notes);
  const { lesson, locales } = loadPack(bytes);
  const context = { params: values, measures: values };
  const textOf = (key: string) => locales.get("en")!.get(key)!;
  expect(explanationTexts(lesson!, "finished", context, textOf)).toEqual([told]);
});
